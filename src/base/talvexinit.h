#ifndef BASE_TALVEXINIT_H_
#define BASE_TALVEXINIT_H_

#include <string>

// A named start-up function of some type, such as "module". A static object registers itself; two
// of one name and type end the process.
struct Initializer {
  using Function = void (*)();

  Initializer(std::string type, std::string name, Function function);
  Initializer(const Initializer&) = delete;
  Initializer& operator=(const Initializer&) = delete;

  const std::string type;
  const std::string name;
  const Function function;
};

#endif  // BASE_TALVEXINIT_H_
