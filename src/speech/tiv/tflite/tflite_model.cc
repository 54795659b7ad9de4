/*
 * Loads TensorFlow Lite models and runs them through the library's C interface, turning away
 * damaged models and those that need operators outside a given list. The bytes are checked when a
 * model is made; operators and their tensors are checked when an interpreter is made, in a
 * delegate's callback that walks the execution plan. The same callback keeps the library's context
 * and the indexes of the variable tensors, through which the state of a recurrent network is later
 * saved and restored.
 */
#include "speech/tiv/tflite/tflite_model.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <utility>

#include "base/files.h"
#include "base/logging.h"
#include "flatbuffers/flatbuffers.h"
#include "speech/tiv/tflite/tflite_inference_engine.h"

// Exported by the library, but declared in none of its headers.
extern "C" {
// The signatures are written by hand and C linkage hides a mismatch from the linker, so they must
// follow the library exactly.
void TfLiteInterpreterOptionsAddCustomOp(TfLiteInterpreterOptions* options, const char* name,
                                         const TfLiteRegistration* registration,
                                         int32_t min_version, int32_t max_version);
TfLiteStatus TfLiteInterpreterResetVariableTensors(TfLiteInterpreter* interpreter);
}

namespace tiv {
namespace {

bool IsAllowed(const TfLiteRegistration& op, const TfliteOps& ops) {
  if (op.custom_name != nullptr) {
    // One that nobody registered has a stand-in that fails when it runs.
    return std::any_of(ops.customs.begin(), ops.customs.end(), [&op](const TfliteCustomOp& ours) {
      return std::strcmp(op.custom_name, ours.name) == 0 && op.invoke == ours.registration->invoke;
    });
  }
  // {16, 2, 3} admits versions 2 and 3 of code 16, but not version 1.
  return std::any_of(ops.builtins.begin(), ops.builtins.end(), [&op](const TfliteBuiltinOp& ours) {
    return op.builtin_code == ours.code && op.version >= ours.min_version &&
           op.version <= ours.max_version;
  });
}

// The library looks for these parts of a model without asking whether they are there.
bool HasAllParts(const std::string& bytes) {
  using flatbuffers::Table;
  using Graphs = flatbuffers::Vector<flatbuffers::Offset<Table>>;
  using Indexes = flatbuffers::Vector<int32_t>;
  // The tables are read without generated classes, so fields go by their place in the vtable:
  // field k, counted from 0, is at 4 + 2k, which makes 8 the third field.
  const auto* const model = flatbuffers::GetRoot<Table>(bytes.data());
  const auto* const graphs = model->GetPointer<const Graphs*>(8);
  const bool has_operators = model->CheckField(6);
  const bool has_buffers = model->CheckField(12);
  if (graphs == nullptr || !has_operators || !has_buffers) return false;
  for (const Table* graph : *graphs) {
    for (const flatbuffers::voffset_t field : {6, 8}) {  // its inputs and outputs
      const auto* const tensors = graph->GetPointer<const Indexes*>(field);
      // A list that is absent holds no -1, so it passes.
      if (tensors == nullptr) continue;
      // -1 is a tensor that is left out: operators may do so, a graph may not.
      if (std::find(tensors->begin(), tensors->end(), -1) != tensors->end()) return false;
    }
  }
  return true;
}

// Each operator of a good model reads tensors that there are, and writes some of its own. In a
// damaged one, the library would read and write elsewhere.
class TensorUse {
 public:
  explicit TensorUse(const TfLiteContext& context)
      : context_(context), is_written_(context.tensors_size) {}

  // Call it once per node, since it marks the outputs. If one node writes tensor 5, a later node
  // that also writes 5 is refused, as is a node that lists 5 twice.
  bool IsGood(const TfLiteNode& node) {
    const TfLiteIntArray& inputs = *node.inputs;
    const TfLiteIntArray& outputs = *node.outputs;
    return std::all_of(inputs.data, inputs.data + inputs.size,
                       [this](int tensor) { return tensor == -1 || IsOfModel(tensor); }) &&
           std::all_of(outputs.data, outputs.data + outputs.size,
                       [this](int tensor) { return IsOfModel(tensor) && Write(tensor); });
  }

 private:
  // Tensors that operators keep for themselves have no shape yet.
  bool IsOfModel(int tensor) const {
    // The range check comes first because it guards the lookup in `tensors`.
    return tensor >= 0 && static_cast<size_t>(tensor) < is_written_.size() &&
           context_.tensors[tensor].dims != nullptr;
  }
  bool Write(int tensor) {
    // Worked out before the mark is set, or a first write would look like a second.
    // `kTfLiteMmapRo` tensors are constants in the model's own bytes.
    const bool is_good =
        !is_written_[tensor] && context_.tensors[tensor].allocation_type != kTfLiteMmapRo;
    is_written_[tensor] = true;
    return is_good;
  }

  const TfLiteContext& context_;
  std::vector<bool> is_written_;
};

}  // namespace

// `bytes_` is declared before `model_`, so it is filled before the library reads it and freed
// after the model is gone. The library points into these bytes and does not copy them.
TfliteModel::TfliteModel(std::string bytes)
    : bytes_(std::move(bytes)), model_(TfLiteModelCreate(bytes_.data(), bytes_.size())) {}

std::unique_ptr<TfliteModel> TfliteModel::FromBytes(std::string bytes) {
  std::unique_ptr<TfliteModel> model(new TfliteModel(std::move(bytes)));
  if (model->model_ == nullptr) return nullptr;
  // `HasAllParts` follows offsets without checking them, so it waits until the library has
  // accepted the bytes.
  if (HasAllParts(model->bytes_)) return model;
  LOG(ERROR) << "The model is not whole";
  return nullptr;
}

std::unique_ptr<TfliteModel> TfliteModel::FromFile(const std::string& path) {
  std::string bytes;
  return ReadWholeFile(path, &bytes) == FileReading::kDone ? FromBytes(std::move(bytes)) : nullptr;
}

// The library keeps a pointer to `delegate`, and `data_` points back here, so an observer must
// stay at one address and outlive the interpreter. The owner's member order sees to that:
// `interpreter_` is destroyed first.
struct TfliteInterpreter::Observer {
  Observer() {
    delegate.data_ = this;
    delegate.Prepare = &Look;
    delegate.flags = kTfLiteDelegateFlagsAllowDynamicTensors;
  }

  // Refuses a model with an operator that is not allowed; the library then makes no interpreter.
  static TfLiteStatus Look(TfLiteContext* context, TfLiteDelegate* delegate) {
    auto* const self = static_cast<Observer*>(delegate->data_);
    TfLiteIntArray* plan = nullptr;
    if (context->GetExecutionPlan(context, &plan) != kTfLiteOk) return kTfLiteError;
    TensorUse tensors(*context);
    for (int i = 0; i < plan->size; ++i) {
      TfLiteNode* node = nullptr;
      TfLiteRegistration* op = nullptr;
      if (context->GetNodeAndRegistration(context, plan->data[i], &node, &op) != kTfLiteOk ||
          !IsAllowed(*op, *self->ops) || !tensors.IsGood(*node)) {
        return kTfLiteError;
      }
    }
    self->context = context;
    for (size_t i = 0; i < context->tensors_size; ++i) {
      if (context->tensors[i].is_variable) self->variables.push_back(i);
    }
    // No operator was claimed, so they all stay with the kernels they had.
    return kTfLiteOk;
  }

  // The library may move its tensors, so they are looked up anew each time.
  TfLiteTensor& Variable(size_t i) const { return context->tensors[variables[i]]; }

  TfLiteDelegate delegate = TfLiteDelegateCreate();
  const TfliteOps* ops = nullptr;  // during `Look` only
  TfLiteContext* context = nullptr;
  std::vector<size_t> variables;
};

// Both are defined here because the header leaves `Observer` incomplete, and destroying it needs
// the full type.
TfliteInterpreter::TfliteInterpreter() : observer_(std::make_unique<Observer>()) {}
TfliteInterpreter::~TfliteInterpreter() = default;

std::unique_ptr<TfliteInterpreter> TfliteInterpreter::Create(const TfliteModel* model,
                                                             const TfliteOps& ops) {
  std::unique_ptr<TfliteInterpreter> result(new TfliteInterpreter);
  result->observer_->ops = &ops;
  const std::unique_ptr<TfLiteInterpreterOptions, void (*)(TfLiteInterpreterOptions*)> options(
      TfLiteInterpreterOptionsCreate(), &TfLiteInterpreterOptionsDelete);
  TfLiteInterpreterOptionsSetNumThreads(options.get(), 1);
  TfLiteInterpreterOptionsSetErrorReporter(
      options.get(),
      [](void*, const char* format, va_list args) {
        LoggingErrorReporter::GetInstance()->Report(format, args);
      },
      nullptr);
  for (const TfliteCustomOp& op : ops.customs) {
    TfLiteInterpreterOptionsAddCustomOp(options.get(), op.name, op.registration, 1, 1);
  }
  TfLiteInterpreterOptionsAddDelegate(options.get(), &result->observer_->delegate);
  // `Look` runs inside this call, which is why `ops` is set before it and cleared after: the
  // caller's list may be a temporary.
  result->interpreter_.reset(TfLiteInterpreterCreate(model->get(), options.get()));
  result->observer_->ops = nullptr;
  return result->interpreter_ == nullptr ? nullptr : std::move(result);
}

bool TfliteInterpreter::AllocateTensors() {
  return TfLiteInterpreterAllocateTensors(interpreter_.get()) == kTfLiteOk;
}

bool TfliteInterpreter::Invoke() {
  return TfLiteInterpreterInvoke(interpreter_.get()) == kTfLiteOk;
}

TfliteInterpreter::State TfliteInterpreter::SaveState() const {
  State state;
  for (size_t i = 0; i < observer_->variables.size(); ++i) {
    const TfLiteTensor& variable = observer_->Variable(i);
    // Pointer and length together keep zero bytes, which would end a C string.
    state.emplace_back(variable.data.raw, variable.bytes);
  }
  return state;
}

void TfliteInterpreter::RestoreState(const State& state) {
  CHECK_EQ(state.size(), observer_->variables.size());
  for (size_t i = 0; i < state.size(); ++i) {
    TfLiteTensor& variable = observer_->Variable(i);
    // `std::copy` takes its length from `state`, so a longer entry would run past the tensor.
    CHECK_EQ(state[i].size(), variable.bytes);
    std::copy(state[i].begin(), state[i].end(), variable.data.raw);
  }
}

bool TfliteInterpreter::ResetState() {
  return TfLiteInterpreterResetVariableTensors(interpreter_.get()) == kTfLiteOk;
}

}  // namespace tiv
