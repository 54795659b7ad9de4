#ifndef UTIL_FUNCTIONAL_CALLABLE_ONCE_H_
#define UTIL_FUNCTIONAL_CALLABLE_ONCE_H_

#include <atomic>
#include <memory>
#include <utility>

#include "base/logging.h"

namespace util::functional {
namespace internal {

template <typename Functor>
struct CalledState {
  explicit CalledState(Functor functor) : functor(std::move(functor)) {}

  std::atomic<bool> called{false};
  Functor functor;
};

}  // namespace internal

// Makes a functor copyable that owns what cannot be copied. All copies share it: it may be called
// once, through any of them, and goes with the last.
template <typename Functor>
class SharedCallWrapperAtMostOnce {
 public:
  explicit SharedCallWrapperAtMostOnce(Functor functor)
      : state_(std::make_shared<internal::CalledState<Functor>>(std::move(functor))) {}

  void operator()() const {
    const bool called = state_->called.exchange(true);
    CHECK(!called) << "Functor was already called";
    state_->functor();
  }

 private:
  std::shared_ptr<internal::CalledState<Functor>> state_;
};

}  // namespace util::functional

#endif  // UTIL_FUNCTIONAL_CALLABLE_ONCE_H_
