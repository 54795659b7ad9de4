/*
 * Keeps the engines by type and runs them on their own threads for a caller that waits.
 * AddEngine() creates an engine with its worker and dependencies, GetEngineTypes() derives an
 * order from these, and RunInferenceEngines() hands one job to each worker and collects the
 * answers. One lock guards it all: running and asking share it, while adding, removing and setting
 * parameters take it alone and so wait until running engines are done.
 */
#include "inputmethod/keyboard/decoder/crank/runtime-engine-graph.h"

#include <algorithm>
#include <functional>
#include <set>
#include <utility>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/concurrent/promise.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"

namespace keyboard::decoder::crank {
namespace {

using concurrent::SingleThreadBackgroundWorker;
using Promise = concurrent::Deferred<EngineOperationResponse>;
using Future = concurrent::Future<EngineOperationResponse>;

}  // namespace

// Looks for the type twice: first under the shared lock, to save the cost of creating an engine in
// vain, and again under the exclusive one, since the lock is free in between.
void RuntimeEngineGraph::AddEngine(const EngineDefinition& definition) {
  const EngineType type = definition.type();
  VLOG(2) << "RuntimeEngineGraph::AddEngine(): Type " << EngineTypeName(type);
  {
    ReaderMutexLock lock(&mutex_);
    if (nodes_.count(type) > 0) {
      VLOG(2) << "RuntimeEngineGraph::AddEngine(): Type " << EngineTypeName(type)
              << " already exists";
      return;
    }
  }
  // Reads files, and typing need not wait for that.
  std::unique_ptr<Engine> engine = CreateEngine(definition);
  if (engine == nullptr) {
    VLOG(2) << "RuntimeEngineGraph::AddEngine(): No instance for type " << EngineTypeName(type);
    return;
  }
  MutexLock lock(&mutex_);
  if (nodes_.count(type) > 0) return;  // another thread was faster
  // Takes the parameters out of the waiting list, so they are used once, and before any other
  // thread can see the engine.
  if (const auto pending = pending_params_.extract(type)) {
    engine->SetRuntimeParams(pending.mapped());
  }
  Node& node = nodes_[type];
  node.engine = std::move(engine);
  // A dependency need not have been added yet; GetEngineTypes() lists it all the same.
  for (const int dependency : definition.dependencies()) {
    node.dependencies.push_back(static_cast<EngineType>(dependency));
  }
  // A key press waits for its engines, so they run like the thread that asks.
  node.worker = std::make_unique<SingleThreadBackgroundWorker>(
      SingleThreadBackgroundWorker::Priority::kNormal);
}

// Only the type of the definition counts. The exclusive lock waits for RunInferenceEngines(), so
// no caller still needs an answer from the engine that goes.
void RuntimeEngineGraph::RemoveEngine(const EngineDefinition& definition) {
  const EngineType type = definition.type();
  VLOG(2) << "RuntimeEngineGraph::RemoveEngine(): Type " << EngineTypeName(type);
  MutexLock lock(&mutex_);
  nodes_.erase(type);
  for (auto& [other, node] : nodes_) {
    // Otherwise GetEngineTypes() would go on listing the removed type as needed. Adding the engine
    // again doesn't put it back into these lists.
    std::vector<EngineType>& needed = node.dependencies;
    needed.erase(std::remove(needed.begin(), needed.end(), type), needed.end());
  }
}

void RuntimeEngineGraph::RemoveAllEngines() {
  VLOG(2) << "RuntimeEngineGraph::RemoveAllEngines()";
  MutexLock lock(&mutex_);
  nodes_.clear();
}

void RuntimeEngineGraph::SetEngineRuntimeParams(const EngineRuntimeParams& params) {
  const EngineType type = params.engine_type();
  MutexLock lock(&mutex_);
  if (const auto node = nodes_.find(type); node != nodes_.end()) {
    // Under the exclusive lock, so parameters don't change while an engine works on a request.
    node->second.engine->SetRuntimeParams(params);
    return;
  }
  VLOG(2) << "RuntimeEngineGraph::SetEngineRuntimeParams(): " << EngineTypeName(type)
          << " does not exist, put to pending";
  // Replaces parameters that already wait for this type; they are not merged.
  pending_params_[type] = params;
}

// Goes depth first and adds a type after everything it needs. If A needs B and B needs C, the
// result is C, B, A, wherever the walk starts.
std::vector<EngineType> RuntimeEngineGraph::GetEngineTypes() const {
  ReaderMutexLock lock(&mutex_);
  std::vector<EngineType> order;
  std::set<EngineType> visited;
  const std::function<void(EngineType)> visit = [&](EngineType type) REQUIRES_SHARED(mutex_) {
    // Marked before its dependencies are visited, so a circle ends: if A and B need each other, a
    // walk from A gives B, A.
    if (!visited.insert(type).second) return;  // also where engines need each other
    if (const auto node = nodes_.find(type); node != nodes_.end()) {
      for (const EngineType needed : node->second.dependencies) visit(needed);
    }
    // Outside the lookup, so that types which are needed but have no engine are listed too.
    order.push_back(type);
  };
  for (const auto& [type, node] : nodes_) visit(type);
  return order;
}

std::vector<EngineType> RuntimeEngineGraph::GetDependencies(EngineType type) const {
  ReaderMutexLock lock(&mutex_);
  const auto node = nodes_.find(type);
  return node == nodes_.end() ? std::vector<EngineType>() : node->second.dependencies;
}

// An engine that is missing or not ready is answered for here with a refusal; otherwise the engine
// decides.
EngineOperationDispatchCriteria RuntimeEngineGraph::ShouldHandle(
    EngineType type, const EngineShouldTriggerCriteria& criteria) const {
  ReaderMutexLock lock(&mutex_);
  const auto node = nodes_.find(type);
  if (node != nodes_.end() && node->second.engine->IsReady()) {
    return node->second.engine->GetShouldTriggerCriteria(criteria);
  }
  VLOG(2) << "RuntimeEngineGraph::ShouldHandle(): " << EngineTypeName(type) << " not ready";
  EngineOperationDispatchCriteria result;
  result.set_should_dispatch(false);
  return result;
}

void RuntimeEngineGraph::RunInferenceEngines(const std::vector<EngineType>& types,
                                             const EngineOperationContext& context,
                                             bad_word::BadWordServiceInterface* bad_words,
                                             std::vector<EngineOperationResponse>* responses) {
  auto* const metrics = metrics::MetricsManager::GetInstance();
  // Read on the calling thread and set again in each job, because the engines run on other
  // threads.
  const int64_t client_id = metrics->GetCurrentClientId();
  // Keeps the engines alive. The jobs must not take it again: they would wait behind a waiting
  // writer, which waits for this thread.
  ReaderMutexLock lock(&mutex_);
  std::vector<std::unique_ptr<Future>> answers;
  for (const EngineType type : types) {
    const auto node = nodes_.find(type);
    if (node == nodes_.end()) {  // removed since it was asked
      VLOG(2) << "RuntimeEngineGraph::RunInferenceEngine(): Invalid engine pointer for"
              << EngineTypeName(type);
      continue;
    }
    auto promise = std::make_shared<Promise>();
    // The future has to be taken before the promise moves into the job.
    answers.push_back(*promise->GetFuture());
    // When the worker refuses the job, the promise goes with it and is broken.
    node->second.worker->Enqueue([=, &context, engine = node->second.engine.get(),
                                  promise = std::move(promise)] {
      const crash::ScopedCrashMark mark;
      metrics->SetCurrentClientId(client_id);
      if (!promise->Fulfill(engine->Handle(bad_words, context)).ok()) {
        LOG(ERROR) << "RuntimeEngineGraph::RunInferenceEngine(): #Fulfill failed for " << engine;
      }
    });
  }
  // All jobs are queued before the first wait, so engines of different types overlap and the wait
  // is about that for the slowest. Waiting in the order of the queue keeps the answers in the
  // order of `types`, whichever is ready first.
  for (const std::unique_ptr<Future>& answer : answers) {
    EngineOperationResponse response;
    if (!answer->WaitFulfilled(&response)) {
      LOG(ERROR) << "RuntimeEngineGraph::RunInferenceEngines(): #WaitFulfilled failed";
    }
    // Also reached after a failed wait. The answers go behind what the caller's vector already
    // holds.
    responses->push_back(std::move(response));
  }
}

// The map is sorted, so the engines appear in the order of their type values, not in that of their
// addition.
std::string RuntimeEngineGraph::GetDump(bool flag) const {
  ReaderMutexLock lock(&mutex_);
  std::string dump = "[RuntimeEngineGraph]";
  for (const auto& [type, node] : nodes_) {
    absl::StrAppend(&dump, "\n[Type: ", EngineTypeName(type), "]\n", node.engine->GetDump(flag));
  }
  return dump;
}

}  // namespace keyboard::decoder::crank
