/*
 * Keeps a process-wide table of initializers by type and name, which the constructor fills under
 * the registry's mutex.
 */
#include "base/talvexinit.h"

#include <map>
#include <utility>

#include "base/logging.h"
#include "base/mutex.h"

namespace {

struct InitializerData {
  const Initializer* initializer_obj = nullptr;
  bool initializer_obj_constructed = false;
};

// Never destroyed, as are the other tables that threads may still use while the process exits.
struct Registry {
  Mutex mutex;
  std::map<std::pair<std::string, std::string>, InitializerData> initializers
      ABSL_GUARDED_BY(mutex);
};

Registry& GetRegistry() {
  // Made on first use, so static objects of other files can register in whatever order they are
  // constructed.
  static Registry* const registry = new Registry;
  return *registry;
}

}  // namespace

Initializer::Initializer(std::string type, std::string name, Function function)
    : type(std::move(type)), name(std::move(name)), function(function) {
  MutexLock lock(&GetRegistry().mutex);
  InitializerData* const idata = &GetRegistry().initializers[{this->type, this->name}];
  const Initializer* const init = this;
  // The first object takes the entry. Another object fails the next check; a second construction
  // at the same address passes it and fails the one after.
  if (idata->initializer_obj == nullptr) idata->initializer_obj = init;
  CHECK_EQ(idata->initializer_obj, init)
      << "There is more than one initializer with name '" << this->name << "'";
  CHECK(!idata->initializer_obj_constructed)
      << ": Multiple occurrences of initializer '" << this->name << "'";
  idata->initializer_obj_constructed = true;
}
