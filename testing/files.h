#ifndef TESTING_FILES_H_
#define TESTING_FILES_H_

#include <fstream>
#include <iterator>
#include <string>

namespace fixtures {

// The bytes of a file; empty when there is none.
inline std::string ReadFile(const std::string& path) {
  std::ifstream stream(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

}  // namespace fixtures

#endif  // TESTING_FILES_H_
