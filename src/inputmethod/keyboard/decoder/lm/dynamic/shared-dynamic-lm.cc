/*
 * Lets several users of one language model file work on a single copy in memory. Opening looks up
 * the true path in a process-wide registry, loads the model only when it is not there, and adds
 * the user to the model's list, whose last entry supplies the settings. Later calls reach the
 * model through an Access, which holds its lock. The registry's lock and the file's lock each come
 * before the model's.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/shared-dynamic-lm.h"

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "base/files.h"
#include "base/strings.h"

namespace keyboard::decoder::lm {

// The registry and the users share it, so it outlives its registry entry while a user is left.
// `users` changes only under the registry's lock.
struct SharedDynamicLm::Model {
  Mutex file_mutex ABSL_ACQUIRED_BEFORE(mutex);  // of who writes the file
  Mutex mutex;
  std::unique_ptr<DynamicLm> lm;
  std::vector<const SharedDynamicLm*> users;  // the settings of the last one hold
};

// Those that are open in this process, by their paths. Its lock comes before those of the models.
class SharedDynamicLm::Models {
 public:
  static Models* Get() {
    static Models* const models = new Models;
    return models;
  }

  // `make` answers the model unless somebody has it open. False when it answers none.
  template <typename Factory>
  bool Add(SharedDynamicLm* user, const Factory& make) {
    // Held while `make` runs too, so two users who open one path at once cannot both load the
    // file.
    MutexLock lock(&mutex_);
    std::shared_ptr<Model>& model = models_[user->true_path_];
    if (model == nullptr) {
      std::unique_ptr<DynamicLm> lm = make();
      if (lm == nullptr) {
        // The lookup above has already put in an empty entry, which must not stay.
        models_.erase(user->true_path_);
        return false;
      }
      model = std::make_shared<Model>();
      model->lm = std::move(lm);
    }
    auto& users = model->users;
    // Hosts go to the front, decoders to the end: host H, then decoders A and B give H, A, B. B's
    // settings hold, and A's again once B leaves.
    users.insert(user->user_ == User::kHost ? users.begin() : users.end(), user);
    user->model_ = model;
    if (users.back() == user) ApplySettings(*user);
    return true;
  }

  void Remove(const SharedDynamicLm* user) {
    MutexLock lock(&mutex_);
    auto& users = user->model_->users;
    const bool settings_held = users.back() == user;
    users.erase(std::find(users.begin(), users.end(), user));
    if (!users.empty()) {
      if (settings_held) ApplySettings(*users.back());
      return;
    }
    const auto entry = models_.find(user->true_path_);
    // After Leave() the path may belong to a newer model, which the end of an older one must not
    // remove.
    if (entry != models_.end() && entry->second == user->model_) models_.erase(entry);
  }

  void Leave() {
    MutexLock lock(&mutex_);
    models_.clear();
  }

 private:
  static void ApplySettings(const SharedDynamicLm& user) {
    user.Lock()->Configure(user.descriptor_, user.options_);
  }

  Mutex mutex_;
  StringMap<std::shared_ptr<Model>> models_ ABSL_GUARDED_BY(mutex_);
};

SharedDynamicLm::SharedDynamicLm(User user, const LanguageModelDescriptor& descriptor,
                                 const DynamicLm::Options& options)
    : user_(user),
      descriptor_(descriptor),
      true_path_(TruePath(descriptor.file_path())),
      options_(options) {}

SharedDynamicLm::~SharedDynamicLm() {
  if (model_ != nullptr) Models::Get()->Remove(this);
}

std::unique_ptr<SharedDynamicLm> SharedDynamicLm::Open(User user,
                                                       const LanguageModelDescriptor& descriptor,
                                                       const DynamicLm::Options& options,
                                                       bool create_if_missing) {
  std::unique_ptr<SharedDynamicLm> shared(new SharedDynamicLm(user, descriptor, options));
  const bool is_open = Models::Get()->Add(
      shared.get(), [&] { return DynamicLm::Open(descriptor, options, create_if_missing); });
  return is_open ? std::move(shared) : nullptr;
}

std::unique_ptr<SharedDynamicLm> SharedDynamicLm::OpenCleared(
    User user, const LanguageModelDescriptor& descriptor, const DynamicLm::Options& options) {
  std::unique_ptr<SharedDynamicLm> shared(new SharedDynamicLm(user, descriptor, options));
  Models::Get()->Add(shared.get(),
                     [&] { return std::make_unique<DynamicLm>(descriptor, options); });
  // The factory runs only if nobody had the model open. Otherwise the common one arrives with its
  // contents and is emptied here for all its users.
  shared->Clear();
  return shared;
}

void SharedDynamicLm::LeaveOpenModels() { Models::Get()->Leave(); }

bool SharedDynamicLm::Flush() const {
  MutexLock writing(&model_->file_mutex);
  return Lock()->Flush();
}

bool SharedDynamicLm::Save() const {
  MutexLock writing(&model_->file_mutex);
  // The model is locked for this line and again for EndSave; in between, write() runs under the
  // file lock alone. A null answer ends the save without EndSave.
  const std::function<bool()> write = Lock()->BeginSave(descriptor_.version_code());
  if (write == nullptr) return false;
  const bool is_written = write();
  Lock()->EndSave(is_written);
  return is_written;
}

void SharedDynamicLm::Clear() const {
  MutexLock writing(&model_->file_mutex);
  Lock()->Clear();
}

DynamicLm* SharedDynamicLm::model() const { return model_->lm.get(); }

SharedDynamicLm::Access::Access(const SharedDynamicLm& shared)
    : lock_(&shared.model_->mutex), model_(shared.model()) {}

}  // namespace keyboard::decoder::lm
