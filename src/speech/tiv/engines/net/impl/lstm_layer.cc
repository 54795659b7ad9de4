/*
 * Computes an LSTM step in two stages. The first sums the weighted inputs and last outputs for the
 * gates and updates the cells; the second projects the cell outputs, if the record says so, and
 * stores them as the step's outputs and as recurrent input for the next step. Threads split the
 * rows but must meet in between, since the first stage reads last outputs that the second
 * overwrites. Slots that are not in use keep their cells and last outputs.
 */
#include "speech/tiv/engines/net/impl/lstm_layer.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"

namespace tiv {
namespace {

// Places of the gates in `gates_`.
constexpr int kOutput = 0;
constexpr int kCell = 1;
// Only there when the gates are not coupled; otherwise this place holds the input gate, which
// comes last in both cases.
constexpr int kForget = 2;

// State comes in pieces of 16 bytes.
int64_t PieceSize(int64_t floats) { return (floats + 3) & ~3; }

MatrixBlock Column(float* data, int32_t size) { return MatrixBlock::Whole(data, size, 1); }

}  // namespace

// State sizes are rounded up to four floats: 2 slots of 5 cells take 12. The order in which gates
// are added must match the order of the biases in the record, because `MakeGate` takes a gate's
// block number from the size of `gates_` so far.
LstmLayer::LstmLayer(const LstmLayerConfig& config, const LayerSetup& setup)
    : Layer({config.n_inputs, config.n_outputs}, config.input_connection_ids, setup),
      config_(config),
      cell_size_(PieceSize(static_cast<int64_t>(setup.max_batch_size) * config.n_cells)),
      output_size_(PieceSize(static_cast<int64_t>(setup.max_batch_size) * config.n_outputs)),
      sum_(config.weight_type, setup.build) {
  const LstmLayerConfig& c = config;
  gates_.push_back(
      MakeGate(c.input_to_output_weight_matrices, c.recurrent_to_output_weights_matrix.get(),
               c.output_gate_weights_matrix.get(), c.output_gate_ln_scale_weights_matrix.get()));
  gates_.push_back(MakeGate(c.input_to_cell_weight_matrices,
                            c.recurrent_to_cell_weights_matrix.get(), nullptr,
                            c.cell_ln_scale_weights_matrix.get()));
  if (!c.couple_input_forget_gates) {
    gates_.push_back(
        MakeGate(c.input_to_forget_weight_matrices, c.recurrent_to_forget_weights_matrix.get(),
                 c.forget_gate_weights_matrix.get(), c.forget_gate_ln_scale_weights_matrix.get()));
  }
  gates_.push_back(
      MakeGate(c.input_to_input_weight_matrices, c.recurrent_to_input_weights_matrix.get(),
               c.input_gate_weights_matrix.get(), c.input_gate_ln_scale_weights_matrix.get()));
  use_layer_norm_ = LstmUsesLayerNorm(config);
  const size_t cells = static_cast<size_t>(setup.max_batch_size) * config.n_cells;
  sums_.resize(cells * gates_.size());
  cell_output_.resize(cells);
  projected_.resize(static_cast<size_t>(setup.max_batch_size) * config.n_outputs);
}

// An empty `peephole` or `scale` stands for none. The recurrent matrix stays in the record and is
// only pointed to.
LstmLayer::Gate LstmLayer::MakeGate(const std::vector<TivMatrix>& inputs,
                                    const TivMatrix* recurrent, const TivMatrix* peephole,
                                    const TivMatrix* scale) {
  Gate gate;
  gate.inputs = MakeInputWeights(config_.input_connection_ids, inputs);
  gate.recurrent = recurrent;
  if (config_.use_peephole_connections && peephole != nullptr) gate.peephole = ToFloats(*peephole);
  if (scale != nullptr) gate.scale = ToFloats(*scale);
  gate.block = gates_.size();
  return gate;
}

// A slot's column holds the sums of its gates one below the other: with 100 cells, row 25 of block
// 2 is row 225.
MatrixBlock LstmLayer::Sums(const Gate& gate, const Range& rows, int32_t num_batches) {
  const int32_t all_rows = gates_.size() * config_.n_cells;
  return Rows(sums_.data(), all_rows, {gate.block * config_.n_cells + rows.start, rows.count},
              num_batches);
}

void LstmLayer::ClearSlot(int32_t batch) {
  std::fill_n(cells(batch), config_.n_cells, 0.0f);
  std::fill_n(last_output(batch), config_.n_outputs, 0.0f);
}

void LstmLayer::Compute(int32_t stage, const StepTask& task) {
  stage == 0 ? ComputeCells(task) : ComputeOutput(task);
}

void LstmLayer::ComputeCells(const StepTask& task) {
  const Range rows = sum_.RowsFor(task, config_.n_cells);
  if (rows.count == 0) return;
  // Normalisation needs all cells of a gate, but a thread sees just its own rows.
  if (use_layer_norm_ && task.num_shards != 1) {
    LOG(FATAL) << "Sharding (n_shards = " << task.num_shards
               << ") is not supported for models with LayerNorm.";
  }
  for (const Gate& gate : gates_) {
    const MatrixBlock sums = Sums(gate, rows, task.num_batches);
    ZeroMatrixBlock(sums);
    if (use_layer_norm_) continue;  // biases come after it
    const int32_t first = gate.block * config_.n_cells + rows.start;
    for (int32_t b = 0; b < task.num_batches; ++b) {
      std::copy_n(config_.input_biases.begin() + first, rows.count, sums.column(b));
    }
  }
  AddWeightedInputs(rows, task);
  for (int32_t b = 0; b < task.num_batches; ++b) {
    // Sums are made for idle slots as well, but their cells must not change.
    if (task.IsActive(b)) UpdateCells(rows, b);
  }
}

void LstmLayer::AddWeightedInputs(const Range& rows, const StepTask& task) {
  for (const auto& [id, input] : inputs()) {
    // Prepared once for all gates, with the output gate's matrix as the example; the factory has
    // checked that the others have the same storage type.
    const auto vectors = sum_.Prepare(StepInput(input, task), config_.n_inputs, task,
                                      *gates_[kOutput].inputs.at(id));
    for (const Gate& gate : gates_) {
      sum_.AddProduct(*gate.inputs.at(id), config_.n_cells, rows, vectors,
                      Sums(gate, rows, task.num_batches));
    }
  }
  const auto last =
      sum_.Prepare(last_output(0), config_.n_outputs, task, *gates_[kOutput].recurrent);
  for (const Gate& gate : gates_) {
    sum_.AddProduct(*gate.recurrent, config_.n_cells, rows, last,
                    Sums(gate, rows, task.num_batches));
  }
}

// Biases follow the normalisation, which would otherwise take their mean out again: a normalised
// 0.5 with scale 2 and bias 0.1 becomes 1.1. `scale` and `biases` are read without `rows.start`,
// which relies on there being a single shard.
void LstmLayer::FinishSums(const Gate& gate, const Range& rows, int32_t batch,
                           const MatrixBlock& sums) {
  if (!gate.peephole.empty()) {
    const float* const c = cells(batch);
    for (int32_t i = 0; i < rows.count; ++i) {
      sums.data[i] += gate.peephole[rows.start + i] * c[rows.start + i];
    }
  }
  if (!use_layer_norm_) return;
  MeanStddevNormalizationMatrixBlock(sums, sums);
  const float* const biases = config_.input_biases.data() + gate.block * config_.n_cells;
  for (int32_t i = 0; i < rows.count; ++i) sums.data[i] = sums.data[i] * gate.scale[i] + biases[i];
}

void LstmLayer::UpdateCells(const Range& rows, int32_t batch) {
  // `Sums` must span `batch + 1` columns to include this one. Made into a matrix of its own, its
  // `data` starts at this thread's first row, as `FinishSums` expects.
  const auto column = [&](const Gate& gate) {
    return Column(Sums(gate, rows, batch + 1).column(batch), rows.count);
  };
  const MatrixBlock c = Column(cells(batch) + rows.start, rows.count);
  // The input and forget gates have to be finished before the cells change, as their peepholes
  // look at the old ones.
  const Gate& input_gate = gates_.back();
  const MatrixBlock input = column(input_gate);
  FinishSums(input_gate, rows, batch, input);
  SigmoidMatrixBlock(input, input);

  // Memory behind `forget` when the gates are coupled, so it must live as long as that is in use.
  // An input gate of 0.3 then gives a forget gate of 0.7.
  std::vector<float> rest;
  MatrixBlock forget;
  if (config_.couple_input_forget_gates) {
    rest.resize(rows.count);
    forget = Column(rest.data(), rows.count);
    OneMinusMatrixBlock(input, forget);
  } else {
    forget = column(gates_[kForget]);
    FinishSums(gates_[kForget], rows, batch, forget);
    SigmoidMatrixBlock(forget, forget);
  }

  const MatrixBlock candidate = column(gates_[kCell]);
  FinishSums(gates_[kCell], rows, batch, candidate);
  TanhMatrixBlock(candidate, candidate);
  // The new cell is forget * old + input * candidate, written over the state: 0.5 * 2 + 0.25 * 0.8
  // = 1.2.
  MultiplyMatrixBlocks(input, candidate, candidate);
  MultiplyMatrixBlocks(forget, c, c);
  AddMatrixBlocks(c, candidate, c);
  // A limit of zero or less means none. Clipping comes before the output gate, so that its
  // peepholes and the tanh see the clipped cells.
  if (config_.cell_limit > 0) {
    MinScalarMatrixBlock(c, c, config_.cell_limit);
    MaxScalarMatrixBlock(c, c, -config_.cell_limit);
  }

  const MatrixBlock output = column(gates_[kOutput]);
  FinishSums(gates_[kOutput], rows, batch, output);  // sees the new cells
  SigmoidMatrixBlock(output, output);
  const MatrixBlock result = Column(
      cell_output_.data() + static_cast<int64_t>(batch) * config_.n_cells + rows.start, rows.count);
  TanhMatrixBlock(c, result);
  MultiplyMatrixBlocks(output, result, result);
}

void LstmLayer::ComputeOutput(const StepTask& task) {
  const Range rows = sum_.RowsFor(task, config_.n_outputs);
  if (rows.count == 0) return;
  // Without a projection this is the result already, as there are as many cells as outputs. With
  // one, each output needs the cells of all threads, which is why it waits for the second stage.
  MatrixBlock result = Rows(cell_output_.data(), config_.n_cells, rows, task.num_batches);
  if (config_.has_projection_matrix) {
    result = Rows(projected_.data(), config_.n_outputs, rows, task.num_batches);
    ZeroMatrixBlock(result);
    const auto vectors =
        sum_.Prepare(cell_output_.data(), config_.n_cells, task, *config_.output_weights_matrix);
    sum_.AddProduct(*config_.output_weights_matrix, config_.n_outputs, rows, vectors, result);
    for (int32_t b = 0; b < task.num_batches; ++b) {
      for (int32_t i = 0; i < rows.count; ++i) {
        result.column(b)[i] += config_.output_biases[rows.start + i];
      }
    }
  }
  const MatrixBlock out = StepOutput(task, rows);
  for (int32_t b = 0; b < task.num_batches; ++b) {
    if (!task.IsActive(b)) continue;
    std::copy_n(result.column(b), rows.count, last_output(b) + rows.start);
    std::copy_n(result.column(b), rows.count, out.column(b));
  }
}

// Takes the full set: 3 scales with coupled gates, 4 without. Another count, such as 2, turns
// normalisation off and is not an error.
bool LstmUsesLayerNorm(const LstmLayerConfig& config) {
  int scales = 0;
  for (const auto* scale :
       {&config.input_gate_ln_scale_weights_matrix, &config.forget_gate_ln_scale_weights_matrix,
        &config.cell_ln_scale_weights_matrix, &config.output_gate_ln_scale_weights_matrix}) {
    scales += *scale != nullptr;
  }
  return scales == (config.couple_input_forget_gates ? 3 : 4);
}

}  // namespace tiv
