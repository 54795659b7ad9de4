#ifndef SPEECH_MICRO_DATA_DATA_LOADER_H_
#define SPEECH_MICRO_DATA_DATA_LOADER_H_

#include <string>

#include "speech/micro/data/stream.h"

namespace speech_data {

// Reads one kind of network file. Both `Load` return the loader's own result code.
class DataLoader {
 public:
  virtual ~DataLoader() = default;

  // Whether files of an older version are brought up to date once read.
  virtual void set_update(bool update) { update_ = update; }
  virtual int Load(const std::string& path);
  virtual int Load(InputStream* stream) = 0;

 protected:
  bool update_ = true;
};

}  // namespace speech_data

#endif  // SPEECH_MICRO_DATA_DATA_LOADER_H_
