/*
 * Lets a loader of streams take a path, through a 1024-byte buffer.
 */
#include "speech/micro/data/data_loader.h"

#include "speech/micro/data/local_io_stream.h"

namespace speech_data {

int DataLoader::Load(const std::string& path) {
  LocalInputStream stream(path, 1024);
  return Load(&stream);
}

}  // namespace speech_data
