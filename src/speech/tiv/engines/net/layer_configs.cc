/*
 * Hands a RecordFields the fields of every layer record: a number, a name, the member's address
 * and, where needed, a default, a length or a shape. Lengths and shapes are worked out from the
 * record's own members at the moment of the call, so a count, type or flag has to be listed before
 * the arrays and matrices that depend on it. Old weights get their length through the version and
 * the weight type, matrices from the layer's sizes and its number of connections. A record that
 * holds a dense layer passes it on as a nested record.
 */
#include "speech/tiv/engines/net/layer_configs.h"

namespace tiv {
namespace {

// How many weights an old record keeps as floats, and how many as bytes.
template <typename Config>
int64_t OldFloats(const Config& config, int64_t size) {
  // Both conditions must hold. For a size of 12, a version 1 record of TYPE_FLOAT gives 12, while
  // version 2 or another type gives 0. The members are read here and now, so version and
  // weight_type must already have their final values.
  return config.version <= 1 && config.weight_type == TYPE_FLOAT ? size : 0;
}
// The twin of OldFloats for bytes. One weight type cannot match both, so at most one of the two
// arrays of old weights has a length, and with a third type neither has.
template <typename Config>
int64_t OldBytes(const Config& config, int64_t size) {
  return config.version <= 1 && config.weight_type == TYPE_UINT8 ? size : 0;
}

}  // namespace

// Expands to two arguments, the member's name as a string and its address. Renaming a member
// therefore changes the name that is passed on. The names in braces at the end of the calls are
// plain strings that the macro does not reach, so they have to be changed by hand.
#define FIELD(name) #name, &name

// The calls do not follow the field numbers: 17 and 7 come before 4, because the version and the
// weight type decide how long the old weights are. Keep that order when adding a field, and give
// the new field a number that this record does not use yet.
void DnnLayerConfig::VisitFields(RecordFields* f) {
  f->Always(1, FIELD(n_inputs), 0);
  f->Always(2, FIELD(n_outputs), 0);
  f->IfSet(3, FIELD(activation), 1);
  // The 1 here differs from the member's initial value of 2. With 1 the old arrays below can have
  // a length, with 2 their length is 0.
  f->Version(17, &version, 1);
  // A type of 0 still counts as present when there are old weights, since the type decides which
  // of the next two arrays has a length. Without old weights a 0 carries no news.
  f->When(weight_type != 0 || !OBSOLETE_weights.empty() || !OBSOLETE_weights_uint8.empty(), 7,
          FIELD(weight_type), 0);
  // Old weights are a single block for the whole layer; n_input_connections plays no part in their
  // length.
  f->Array(4, FIELD(OBSOLETE_weights), OldFloats(*this, Size(n_outputs, n_inputs)),
           {"weight_type", "n_outputs", "n_inputs"});
  f->Array(6, FIELD(OBSOLETE_weights_uint8), OldBytes(*this, Size(n_outputs, n_inputs)),
           {"weight_type", "n_outputs", "n_inputs"});
  f->IfSet(8, FIELD(OBSOLETE_weights_range_min), 0);
  f->IfSet(9, FIELD(OBSOLETE_weights_range_max), 0);
  f->IfSet(10, FIELD(OBSOLETE_weight_dot_input_min), 1);
  f->IfSet(11, FIELD(OBSOLETE_weight_dot_input_max), 0);
  // One bias for each output, in old and new records alike, so this length does not go through
  // OldFloats.
  f->Array(5, FIELD(biases), n_outputs, {"n_outputs"});
  f->Always(12, FIELD(n_input_connections), 0);
  f->Array(13, FIELD(input_connection_ids), n_input_connections, {"n_input_connections"});
  // One matrix for each connection, with n_inputs as the first dimension. The old weights above
  // name n_outputs first, and the LSTM matrices put n_cells first, so do not copy a shape from one
  // record to another unchecked.
  VisitMatrices(f, 14, FIELD(weight_matrices), {n_inputs, n_outputs}, n_input_connections,
                {"n_input_connections", "n_inputs", "n_outputs"});
  // These two have one bound for each connection, where the old pair above had one for the whole
  // layer.
  f->OptionalArray(15, FIELD(weight_dot_input_min), n_input_connections, {"n_input_connections"});
  f->OptionalArray(16, FIELD(weight_dot_input_max), n_input_connections, {"n_input_connections"});
}

// The nested dense layer has its own n_outputs, version and weight_type, separate from the fields
// of the same name here. This record has no arrays of old weights, so its version changes no
// length in this list.
void DnnWithAuxInputLayerConfig::VisitFields(RecordFields* f) {
  f->Nested(1, FIELD(base_dnn));
  f->Always(2, FIELD(n_outputs), 0);
  f->Always(3, FIELD(n_auxiliary), 0);
  f->Version(4, &version, 1);
  f->IfSet(5, FIELD(weight_type), 0);
  // The second input has its own width, n_auxiliary, but feeds the same n_outputs. There is a
  // single matrix because n_input_connections belongs to the nested layer and does not count this
  // input.
  VisitMatrix(f, 6, FIELD(auxiliary_weight_matrix), {n_auxiliary, n_outputs},
              {"n_auxiliary", "n_outputs"});
}

// Weights, biases and connections all sit in base_config; this list adds just the settings for
// sparse input.
void EmbeddingLayerConfig::VisitFields(RecordFields* f) {
  f->Nested(1, FIELD(base_config));
  f->IfSet(2, FIELD(n_sparse_inputs), 0);
  f->Version(3, &version, 1);
  f->IfSet(4, FIELD(west_input), false);
}

// As with the embedding layer, the weights are those of base_config, and the version here is
// separate from the one inside it.
void SparseOutputDnnLayerConfig::VisitFields(RecordFields* f) {
  f->Nested(1, FIELD(base_config));
  f->IfSet(2, FIELD(n_sparse_outputs), 0);
  f->Version(3, &version, 1);
}

// Tells whether any array of old weights, float or byte, holds something. VisitFields uses it to
// decide if a weight_type of 0 must still count as present. An old array left out of these lists
// would not keep the type alive, so the lists have to match the OBSOLETE_ vectors of the class.
bool LstmLayerConfig::HasOldWeights() const {
  for (const auto* floats :
       {&OBSOLETE_input_to_input_weights, &OBSOLETE_input_to_forget_weights,
        &OBSOLETE_input_to_cell_weights, &OBSOLETE_input_to_output_weights,
        &OBSOLETE_recurrent_to_input_weights, &OBSOLETE_recurrent_to_forget_weights,
        &OBSOLETE_recurrent_to_cell_weights, &OBSOLETE_recurrent_to_output_weights,
        &OBSOLETE_output_weights, &OBSOLETE_input_gate_weights, &OBSOLETE_forget_gate_weights,
        &OBSOLETE_output_gate_weights}) {
    if (!floats->empty()) return true;
  }
  // Bytes need a loop of their own, since one braced list cannot mix pointers to vectors of
  // different element types.
  for (const auto* bytes :
       {&OBSOLETE_input_to_input_weights_uint8, &OBSOLETE_input_to_forget_weights_uint8,
        &OBSOLETE_input_to_cell_weights_uint8, &OBSOLETE_input_to_output_weights_uint8,
        &OBSOLETE_recurrent_to_input_weights_uint8, &OBSOLETE_recurrent_to_forget_weights_uint8,
        &OBSOLETE_recurrent_to_cell_weights_uint8, &OBSOLETE_recurrent_to_output_weights_uint8,
        &OBSOLETE_output_weights_uint8, &OBSOLETE_input_gate_weights_uint8,
        &OBSOLETE_forget_gate_weights_uint8, &OBSOLETE_output_gate_weights_uint8}) {
    if (!bytes->empty()) return true;
  }
  return false;
}

// The sizes, the projection flag, the connection count, the version and the weight type come
// first, because the lengths further down are computed from them. After that the fields go gate by
// gate: weights from the input, weights from the layer's last output, scales, projection, biases,
// and weights from the cells.
void LstmLayerConfig::VisitFields(RecordFields* f) {
  f->Always(1, FIELD(n_inputs), 0);
  f->Always(2, FIELD(n_outputs), 0);
  f->Always(3, FIELD(n_cells), 0);
  f->IfSet(4, FIELD(cell_limit), 0);
  // A false flag still counts as present when there are old output weights, because the lengths of
  // those arrays depend on it.
  f->When(has_projection_matrix || !OBSOLETE_output_weights.empty() ||
              !OBSOLETE_output_weights_uint8.empty(),
          5, FIELD(has_projection_matrix), false);
  f->Always(81, FIELD(n_input_connections), 0);
  f->Array(82, FIELD(input_connection_ids), n_input_connections, {"n_input_connections"});
  f->Version(95, &version, 1);
  // The type governs twelve pairs of old arrays here, so the test for old weights is a method
  // rather than a condition written out as in the dense layer.
  f->When(weight_type != 0 || HasOldWeights(), 20, FIELD(weight_type), 0);
  // One weight for each pair of cell and input. As in the dense layer, the old form has one block,
  // while the matrices for the same gate below come one for each connection.
  f->Array(6, FIELD(OBSOLETE_input_to_input_weights), OldFloats(*this, Size(n_cells, n_inputs)),
           {"weight_type", "n_cells", "n_inputs"});
  f->Array(14, FIELD(OBSOLETE_input_to_input_weights_uint8),
           OldBytes(*this, Size(n_cells, n_inputs)), {"weight_type", "n_cells", "n_inputs"});
  f->IfSet(21, FIELD(OBSOLETE_input_to_input_weights_range_min), 0);
  f->IfSet(22, FIELD(OBSOLETE_input_to_input_weights_range_max), 0);
  f->IfSet(57, FIELD(OBSOLETE_input_to_input_dot_input_min), 1);
  f->IfSet(58, FIELD(OBSOLETE_input_to_input_dot_input_max), 0);
  // Cells are the first dimension and inputs the second. With 3 connections, 8 cells and 5 inputs
  // this is 3 matrices of 8 by 5.
  VisitMatrices(f, 83, FIELD(input_to_input_weight_matrices), {n_cells, n_inputs},
                n_input_connections, {"n_input_connections", "n_cells", "n_inputs"});
  f->OptionalArray(84, FIELD(input_to_input_dot_input_min), n_input_connections,
                   {"n_input_connections"});
  f->OptionalArray(85, FIELD(input_to_input_dot_input_max), n_input_connections,
                   {"n_input_connections"});
  // The length of the old forget weights does not look at couple_input_forget_gates, which is
  // listed only after them.
  f->Array(33, FIELD(OBSOLETE_input_to_forget_weights), OldFloats(*this, Size(n_cells, n_inputs)),
           {"weight_type", "n_cells", "n_inputs"});
  f->Array(34, FIELD(OBSOLETE_input_to_forget_weights_uint8),
           OldBytes(*this, Size(n_cells, n_inputs)), {"weight_type", "n_cells", "n_inputs"});
  f->IfSet(35, FIELD(OBSOLETE_input_to_forget_weights_range_min), 0);
  f->IfSet(36, FIELD(OBSOLETE_input_to_forget_weights_range_max), 0);
  f->IfSet(59, FIELD(OBSOLETE_input_to_forget_dot_input_min), 1);
  f->IfSet(60, FIELD(OBSOLETE_input_to_forget_dot_input_max), 0);
  // Has to come before the forget matrices and before input_biases, because both take their count
  // from it.
  f->Always(104, FIELD(couple_input_forget_gates), false);
  f->IfSet(105, FIELD(use_peephole_connections), true);
  // Coupled gates need no forget weights of their own, so the count falls to 0. With 2 connections
  // it is 2 matrices when the gates are separate and 0 when they are coupled.
  VisitMatrices(f, 86, FIELD(input_to_forget_weight_matrices), {n_cells, n_inputs},
                couple_input_forget_gates ? 0 : n_input_connections,
                {"n_input_connections", "n_cells", "n_inputs"});
  // Follows the count of the forget matrices, so that bounds and matrices stay in step. Change the
  // two conditions together.
  f->OptionalArray(87, FIELD(input_to_forget_dot_input_min),
                   couple_input_forget_gates ? 0 : n_input_connections, {"n_input_connections"});
  f->OptionalArray(88, FIELD(input_to_forget_dot_input_max),
                   couple_input_forget_gates ? 0 : n_input_connections, {"n_input_connections"});
  f->Array(37, FIELD(OBSOLETE_input_to_cell_weights), OldFloats(*this, Size(n_cells, n_inputs)),
           {"weight_type", "n_cells", "n_inputs"});
  f->Array(38, FIELD(OBSOLETE_input_to_cell_weights_uint8),
           OldBytes(*this, Size(n_cells, n_inputs)), {"weight_type", "n_cells", "n_inputs"});
  f->IfSet(39, FIELD(OBSOLETE_input_to_cell_weights_range_min), 0);
  f->IfSet(40, FIELD(OBSOLETE_input_to_cell_weights_range_max), 0);
  f->IfSet(61, FIELD(OBSOLETE_input_to_cell_dot_input_min), 1);
  f->IfSet(62, FIELD(OBSOLETE_input_to_cell_dot_input_max), 0);
  VisitMatrices(f, 89, FIELD(input_to_cell_weight_matrices), {n_cells, n_inputs},
                n_input_connections, {"n_input_connections", "n_cells", "n_inputs"});
  f->OptionalArray(90, FIELD(input_to_cell_dot_input_min), n_input_connections,
                   {"n_input_connections"});
  f->OptionalArray(91, FIELD(input_to_cell_dot_input_max), n_input_connections,
                   {"n_input_connections"});
  f->Array(41, FIELD(OBSOLETE_input_to_output_weights), OldFloats(*this, Size(n_cells, n_inputs)),
           {"weight_type", "n_cells", "n_inputs"});
  f->Array(42, FIELD(OBSOLETE_input_to_output_weights_uint8),
           OldBytes(*this, Size(n_cells, n_inputs)), {"weight_type", "n_cells", "n_inputs"});
  f->IfSet(43, FIELD(OBSOLETE_input_to_output_weights_range_min), 0);
  f->IfSet(44, FIELD(OBSOLETE_input_to_output_weights_range_max), 0);
  f->IfSet(63, FIELD(OBSOLETE_input_to_output_dot_input_min), 1);
  f->IfSet(64, FIELD(OBSOLETE_input_to_output_dot_input_max), 0);
  VisitMatrices(f, 92, FIELD(input_to_output_weight_matrices), {n_cells, n_inputs},
                n_input_connections, {"n_input_connections", "n_cells", "n_inputs"});
  f->OptionalArray(93, FIELD(input_to_output_dot_input_min), n_input_connections,
                   {"n_input_connections"});
  f->OptionalArray(94, FIELD(input_to_output_dot_input_max), n_input_connections,
                   {"n_input_connections"});
  // What comes back is the layer's output, so the width is n_outputs and not n_cells; the two may
  // differ when there is a projection. There is one such source however many connections the layer
  // has, hence a single matrix below and no list.
  f->Array(7, FIELD(OBSOLETE_recurrent_to_input_weights),
           OldFloats(*this, Size(n_cells, n_outputs)), {"weight_type", "n_cells", "n_outputs"});
  f->Array(15, FIELD(OBSOLETE_recurrent_to_input_weights_uint8),
           OldBytes(*this, Size(n_cells, n_outputs)), {"weight_type", "n_cells", "n_outputs"});
  f->IfSet(23, FIELD(OBSOLETE_recurrent_to_input_weights_range_min), 0);
  f->IfSet(24, FIELD(OBSOLETE_recurrent_to_input_weights_range_max), 0);
  VisitMatrix(f, 96, FIELD(recurrent_to_input_weights_matrix), {n_cells, n_outputs},
              {"n_cells", "n_outputs"});
  // Used by old and new records alike: there is one recurrent matrix in either form, so one pair
  // of bounds is enough and no array takes its place.
  f->IfSet(65, FIELD(recurrent_to_input_dot_input_min), 1);
  f->IfSet(66, FIELD(recurrent_to_input_dot_input_max), 0);
  f->Array(45, FIELD(OBSOLETE_recurrent_to_forget_weights),
           OldFloats(*this, Size(n_cells, n_outputs)), {"weight_type", "n_cells", "n_outputs"});
  f->Array(46, FIELD(OBSOLETE_recurrent_to_forget_weights_uint8),
           OldBytes(*this, Size(n_cells, n_outputs)), {"weight_type", "n_cells", "n_outputs"});
  f->IfSet(47, FIELD(OBSOLETE_recurrent_to_forget_weights_range_min), 0);
  f->IfSet(48, FIELD(OBSOLETE_recurrent_to_forget_weights_range_max), 0);
  VisitMatrix(f, 97, FIELD(recurrent_to_forget_weights_matrix), {n_cells, n_outputs},
              {"n_cells", "n_outputs"});
  f->IfSet(67, FIELD(recurrent_to_forget_dot_input_min), 1);
  f->IfSet(68, FIELD(recurrent_to_forget_dot_input_max), 0);
  f->Array(49, FIELD(OBSOLETE_recurrent_to_cell_weights),
           OldFloats(*this, Size(n_cells, n_outputs)), {"weight_type", "n_cells", "n_outputs"});
  f->Array(50, FIELD(OBSOLETE_recurrent_to_cell_weights_uint8),
           OldBytes(*this, Size(n_cells, n_outputs)), {"weight_type", "n_cells", "n_outputs"});
  f->IfSet(51, FIELD(OBSOLETE_recurrent_to_cell_weights_range_min), 0);
  f->IfSet(52, FIELD(OBSOLETE_recurrent_to_cell_weights_range_max), 0);
  VisitMatrix(f, 98, FIELD(recurrent_to_cell_weights_matrix), {n_cells, n_outputs},
              {"n_cells", "n_outputs"});
  f->IfSet(69, FIELD(recurrent_to_cell_dot_input_min), 1);
  f->IfSet(70, FIELD(recurrent_to_cell_dot_input_max), 0);
  f->Array(53, FIELD(OBSOLETE_recurrent_to_output_weights),
           OldFloats(*this, Size(n_cells, n_outputs)), {"weight_type", "n_cells", "n_outputs"});
  f->Array(54, FIELD(OBSOLETE_recurrent_to_output_weights_uint8),
           OldBytes(*this, Size(n_cells, n_outputs)), {"weight_type", "n_cells", "n_outputs"});
  f->IfSet(55, FIELD(OBSOLETE_recurrent_to_output_weights_range_min), 0);
  f->IfSet(56, FIELD(OBSOLETE_recurrent_to_output_weights_range_max), 0);
  VisitMatrix(f, 99, FIELD(recurrent_to_output_weights_matrix), {n_cells, n_outputs},
              {"n_cells", "n_outputs"});
  f->IfSet(71, FIELD(recurrent_to_output_dot_input_min), 1);
  f->IfSet(72, FIELD(recurrent_to_output_dot_input_max), 0);
  // One scale for each cell, held as a matrix with a single column. The same shape serves the next
  // three, and field 113 is listed before 112.
  VisitMatrix(f, 110, FIELD(input_gate_ln_scale_weights_matrix), {n_cells, 1}, {"n_cells"});
  VisitMatrix(f, 111, FIELD(forget_gate_ln_scale_weights_matrix), {n_cells, 1}, {"n_cells"});
  VisitMatrix(f, 113, FIELD(cell_ln_scale_weights_matrix), {n_cells, 1}, {"n_cells"});
  VisitMatrix(f, 112, FIELD(output_gate_ln_scale_weights_matrix), {n_cells, 1}, {"n_cells"});
  // The projection turns n_cells values into n_outputs, so outputs come first in its shape.
  // Without the flag the length is 0 whatever the version and type say.
  f->Array(8, FIELD(OBSOLETE_output_weights),
           has_projection_matrix ? OldFloats(*this, Size(n_outputs, n_cells)) : 0,
           {"has_projection_matrix", "weight_type", "n_cells", "n_outputs"});
  f->Array(16, FIELD(OBSOLETE_output_weights_uint8),
           has_projection_matrix ? OldBytes(*this, Size(n_outputs, n_cells)) : 0,
           {"has_projection_matrix", "weight_type", "n_cells", "n_outputs"});
  f->IfSet(25, FIELD(OBSOLETE_output_weights_range_min), 0);
  f->IfSet(26, FIELD(OBSOLETE_output_weights_range_max), 0);
  VisitMatrix(f, 100, FIELD(output_weights_matrix), {n_outputs, n_cells}, {"n_cells", "n_outputs"});
  f->IfSet(79, FIELD(output_weights_dot_block_output_min), 1);
  f->IfSet(80, FIELD(output_weights_dot_block_output_max), 0);
  // One block of n_cells biases for each of the four input sums, or three when the coupled forget
  // gate drops out. With 5 cells that is 20 biases or 15.
  f->Array(9, FIELD(input_biases), Size(couple_input_forget_gates ? 3 : 4, n_cells), {"n_cells"});
  f->Array(10, FIELD(output_biases), n_outputs, {"n_outputs"});
  // These weights tie a gate to the cells one to one, so there are n_cells of them and not a
  // square of that. The flag use_peephole_connections does not enter into the length.
  f->Array(11, FIELD(OBSOLETE_input_gate_weights), OldFloats(*this, n_cells),
           {"weight_type", "n_cells"});
  f->Array(17, FIELD(OBSOLETE_input_gate_weights_uint8), OldBytes(*this, n_cells),
           {"weight_type", "n_cells"});
  f->IfSet(27, FIELD(OBSOLETE_input_gate_weights_range_min), 0);
  f->IfSet(28, FIELD(OBSOLETE_input_gate_weights_range_max), 0);
  // The new form of the same weights is a column, n_cells by 1, as for the scales above.
  VisitMatrix(f, 101, FIELD(input_gate_weights_matrix), {n_cells, 1}, {"n_cells"});
  f->IfSet(73, FIELD(input_gate_dot_cell_min), 1);
  f->IfSet(74, FIELD(input_gate_dot_cell_max), 0);
  f->Array(12, FIELD(OBSOLETE_forget_gate_weights), OldFloats(*this, n_cells),
           {"weight_type", "n_cells"});
  f->Array(18, FIELD(OBSOLETE_forget_gate_weights_uint8), OldBytes(*this, n_cells),
           {"weight_type", "n_cells"});
  f->IfSet(29, FIELD(OBSOLETE_forget_gate_weights_range_min), 0);
  f->IfSet(30, FIELD(OBSOLETE_forget_gate_weights_range_max), 0);
  VisitMatrix(f, 102, FIELD(forget_gate_weights_matrix), {n_cells, 1}, {"n_cells"});
  f->IfSet(75, FIELD(forget_gate_dot_cell_min), 1);
  f->IfSet(76, FIELD(forget_gate_dot_cell_max), 0);
  f->Array(13, FIELD(OBSOLETE_output_gate_weights), OldFloats(*this, n_cells),
           {"weight_type", "n_cells"});
  f->Array(19, FIELD(OBSOLETE_output_gate_weights_uint8), OldBytes(*this, n_cells),
           {"weight_type", "n_cells"});
  f->IfSet(31, FIELD(OBSOLETE_output_gate_weights_range_min), 0);
  f->IfSet(32, FIELD(OBSOLETE_output_gate_weights_range_max), 0);
  VisitMatrix(f, 103, FIELD(output_gate_weights_matrix), {n_cells, 1}, {"n_cells"});
  f->IfSet(77, FIELD(output_gate_dot_cell_min), 1);
  f->IfSet(78, FIELD(output_gate_dot_cell_max), 0);
}

// The same fields as a dense layer plus weights for the layer's own last output, but under other
// numbers: the version is 23 here and 17 there. Numbers have a meaning only within one record.
void RecurrentLayerConfig::VisitFields(RecordFields* f) {
  f->Always(1, FIELD(n_inputs), 0);
  f->Always(2, FIELD(n_outputs), 0);
  f->IfSet(3, FIELD(activation), 1);
  f->Version(23, &version, 1);
  // Listed without a condition, unlike in the dense layer, so no test for old weights is needed
  // here.
  f->Always(9, FIELD(weight_type), 0);
  f->Array(4, FIELD(OBSOLETE_weights), OldFloats(*this, Size(n_outputs, n_inputs)),
           {"weight_type", "n_outputs", "n_inputs"});
  f->Array(7, FIELD(OBSOLETE_weights_uint8), OldBytes(*this, Size(n_outputs, n_inputs)),
           {"weight_type", "n_outputs", "n_inputs"});
  f->IfSet(10, FIELD(OBSOLETE_weights_range_min), 0);
  f->IfSet(11, FIELD(OBSOLETE_weights_range_max), 0);
  f->IfSet(14, FIELD(OBSOLETE_weight_dot_input_min), 1);
  f->IfSet(15, FIELD(OBSOLETE_weight_dot_input_max), 0);
  f->Array(5, FIELD(biases), n_outputs, {"n_outputs"});
  // Uses RequiredArray, unlike the other old weights. The length is still worked out in the same
  // way, so it is 0 for both arrays once the version is above 1. The block is square, since each
  // output reads all the last outputs.
  f->RequiredArray(6, FIELD(OBSOLETE_recurrent_weights),
                   OldFloats(*this, Size(n_outputs, n_outputs)), {"weight_type", "n_outputs"});
  f->RequiredArray(8, FIELD(OBSOLETE_recurrent_weights_uint8),
                   OldBytes(*this, Size(n_outputs, n_outputs)), {"weight_type", "n_outputs"});
  f->IfSet(12, FIELD(OBSOLETE_recurrent_weights_range_min), 0);
  f->IfSet(13, FIELD(OBSOLETE_recurrent_weights_range_max), 0);
  f->IfSet(16, FIELD(recurrent_dot_hidden_min), 1);
  f->IfSet(17, FIELD(recurrent_dot_hidden_max), 0);
  f->Always(18, FIELD(n_input_connections), 0);
  f->Array(19, FIELD(input_connection_ids), n_input_connections, {"n_input_connections"});
  VisitMatrices(f, 20, FIELD(weight_matrices), {n_inputs, n_outputs}, n_input_connections,
                {"n_input_connections", "n_inputs", "n_outputs"});
  f->OptionalArray(21, FIELD(weight_dot_input_min), n_input_connections, {"n_input_connections"});
  f->OptionalArray(22, FIELD(weight_dot_input_max), n_input_connections, {"n_input_connections"});
  // Square and single, apart from the matrices of the connections above: the recurrent input is
  // not counted in n_input_connections.
  VisitMatrix(f, 24, FIELD(recurrent_weight_matrix), {n_outputs, n_outputs}, {"n_outputs"});
}

// Weights and biases are sized by n_filters and filter_dimension, so those two are listed without
// a condition, while n_inputs and n_outputs, which size nothing here, use IfSet.
void ConvolutionLayerConfig::VisitFields(RecordFields* f) {
  f->IfSet(1, FIELD(n_inputs), 0);
  f->IfSet(2, FIELD(n_outputs), 0);
  f->IfSet(19, FIELD(activation), 1);
  f->Version(17, &version, 1);
  f->Always(3, FIELD(filter_dimension), 0);
  f->Always(4, FIELD(n_filters), 0);
  f->IfSet(5, FIELD(n_convolutions), 0);
  f->IfSet(6, FIELD(pooling_dimension), 0);
  f->When(weight_type != 0 || !OBSOLETE_filters.empty() || !OBSOLETE_filters_uint8.empty(), 10,
          FIELD(weight_type), 0);
  f->Array(7, FIELD(OBSOLETE_filters), OldFloats(*this, Size(n_filters, filter_dimension)),
           {"weight_type", "n_filters", "filter_dimension"});
  f->Array(9, FIELD(OBSOLETE_filters_uint8), OldBytes(*this, Size(n_filters, filter_dimension)),
           {"weight_type", "n_filters", "filter_dimension"});
  f->IfSet(11, FIELD(OBSOLETE_filters_range_min), 0);
  f->IfSet(12, FIELD(OBSOLETE_filters_range_max), 0);
  // One matrix for the whole layer, a row for each filter, however many connections there are.
  VisitMatrix(f, 18, FIELD(filter_matrix), {n_filters, filter_dimension},
              {"n_filters", "filter_dimension"});
  f->IfSet(13, FIELD(filters_dot_input_min), 1);
  f->IfSet(14, FIELD(filters_dot_input_max), 0);
  // One bias for each filter and not for each output, as the filter is shared by the positions it
  // slides over.
  f->Array(8, FIELD(biases), n_filters, {"n_filters"});
  // A count of 0 still counts as present when there are ids, because the length of the next array
  // is taken from it.
  f->When(n_input_connections != 0 || !input_connection_ids.empty(), 15, FIELD(n_input_connections),
          0);
  f->Array(16, FIELD(input_connection_ids), n_input_connections, {"n_input_connections"});
}

// The part that both Svdf records have in common. It stops before the matrices, since the record
// with channels has to list channel_num before the shape of the feature matrices can be worked
// out. Numbers 11 and 12 are left for the matrices, so do not use them here.
void SvdfLayerConfig::VisitFieldsBeforeMatrices(RecordFields* f) {
  f->Always(1, FIELD(n_inputs), 0);
  f->Always(2, FIELD(n_outputs), 0);
  f->Version(3, &version, 1);
  f->IfSet(4, FIELD(activation), 1);
  f->Always(5, FIELD(rank), 0);
  f->Always(6, FIELD(memory_size), 0);
  f->Array(7, FIELD(biases), n_outputs, {"n_outputs"});
  f->Always(8, FIELD(n_input_connections), 0);
  f->Array(9, FIELD(input_connection_ids), n_input_connections, {"n_input_connections"});
  f->IfSet(10, FIELD(weight_type), 0);
}

void SvdfLayerConfig::VisitFields(RecordFields* f) {
  VisitFieldsBeforeMatrices(f);
  // Each output has rank filters, and each filter is a row. With 64 outputs and a rank of 2 the
  // matrix for each connection has 128 rows, n_inputs wide.
  VisitMatrices(f, 11, FIELD(feature_weight_matrices), {Size(n_outputs, rank), n_inputs},
                n_input_connections, {"n_input_connections", "n_inputs", "n_outputs", "rank"});
  // The same rows as the feature matrices, with one column for each remembered step. It works on
  // what the filters give, so there is one for the layer and not one for each connection.
  VisitMatrix(f, 12, FIELD(time_weight_matrix), {Size(n_outputs, rank), memory_size},
              {"n_outputs", "rank", "memory_size"});
}

void Svdf3DLayerConfig::VisitFields(RecordFields* f) {
  VisitFieldsBeforeMatrices(f);
  // Field 13 comes before 11 because the width of the feature matrices is divided by it.
  f->Always(13, FIELD(channel_num), 1);
  // A filter covers the inputs of one channel: 120 inputs in 3 channels give a width of 40. The
  // division drops a remainder, so 121 inputs give 40 too. A channel_num below 1 gives -1, which
  // avoids dividing by 0 and is a width that no matrix can have.
  VisitMatrices(f, 11, FIELD(feature_weight_matrices),
                {Size(n_outputs, rank), channel_num < 1 ? -1 : n_inputs / channel_num},
                n_input_connections,
                {"n_input_connections", "n_inputs", "n_outputs", "rank", "channel_num"});
  VisitMatrix(f, 12, FIELD(time_weight_matrix), {Size(n_outputs, rank), memory_size},
              {"n_outputs", "rank", "memory_size", "channel_num"});
}

#undef FIELD

}  // namespace tiv
