/*
 * Holds the settings and weights of each kind of layer as plain public members, which the layer's
 * private VisitFields lists for the Record base class. Sizes, counts and types are separate
 * members beside the vectors and matrices they describe, and nothing here keeps them in step, so
 * code that changes one has to change the other. New records start at version 2, with empty
 * vectors and null matrix pointers. The embedding, sparse output and auxiliary input records hold
 * a dense layer as a member, while the record with channels derives from the plain Svdf one.
 */
#ifndef SPEECH_TIV_ENGINES_NET_LAYER_CONFIGS_H_
#define SPEECH_TIV_ENGINES_NET_LAYER_CONFIGS_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "speech/tiv/engines/net/record.h"
#include "speech/tiv/engines/net/tiv_matrix.h"

namespace tiv {

// One record for each kind of layer, as network files hold them.
//
// A layer has `n_input_connections` inputs, all `n_inputs` wide, and weights for each of them.
// Version 1 kept its weights in the OBSOLETE_ fields, by their type as floats or as bytes with a
// range; `NetworkConfigUpdater` moves them into matrices. Nobody reads the bounds of products, the
// fields with "_dot_", and files may leave them out.

// A dense layer.
class DnnLayerConfig : public Record {
 public:
  int32_t n_inputs = 0;
  int32_t n_outputs = 0;
  int32_t activation = 1;
  // Starts at 2, so a record made in code expects its weights in weight_matrices. At 1 or below
  // the OBSOLETE_ arrays get a length instead.
  uint16_t version = 2;
  int32_t weight_type = 0;
  // Filled for one weight type, while OBSOLETE_weights_uint8 is for another; a record uses one of
  // the two at most.
  std::vector<float> OBSOLETE_weights;
  std::vector<uint8_t> OBSOLETE_weights_uint8;
  float OBSOLETE_weights_range_min = 0;
  float OBSOLETE_weights_range_max = 0;
  // The minimum starts above the maximum, 1 and 0, which no real range can have, so bounds that
  // were never set can be told from measured ones. The other "_dot_" pairs start in the same way.
  float OBSOLETE_weight_dot_input_min = 1;
  float OBSOLETE_weight_dot_input_max = 0;
  std::vector<float> biases;
  // Gives the length of input_connection_ids and of weight_matrices, and of the two vectors of
  // bounds where they are present.
  int16_t n_input_connections = 0;
  std::vector<int16_t> input_connection_ids;
  // In the order of the connections, each matrix with the dimensions n_inputs and n_outputs.
  std::vector<TivMatrix> weight_matrices;
  std::vector<float> weight_dot_input_min;
  std::vector<float> weight_dot_input_max;

 private:
  const char* RecordName() const override { return "DnnLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

// A dense layer with a second input that does not come from a layer.
class DnnWithAuxInputLayerConfig : public Record {
 public:
  // Held by value, so it lives and dies with this record and is there even before anything is read
  // into it.
  DnnLayerConfig base_dnn;
  // The second dimension of the auxiliary matrix. The dense layer inside has an n_outputs of its
  // own.
  int32_t n_outputs = 0;
  int32_t n_auxiliary = 0;
  uint16_t version = 2;
  int32_t weight_type = 0;
  // Owned by the record and null until it is set. Because of this pointer the record cannot be
  // copied, which also holds for the other records with such a member.
  std::unique_ptr<TivMatrix> auxiliary_weight_matrix;

 private:
  const char* RecordName() const override { return "DnnWithAuxInputLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

// A dense layer whose input is a list of the columns that are not 0.
class EmbeddingLayerConfig : public Record {
 public:
  // Supplies the weights, biases and connections; the members below add no arrays.
  DnnLayerConfig base_config;
  int32_t n_sparse_inputs = 0;
  uint16_t version = 2;
  bool west_input = false;

 private:
  const char* RecordName() const override { return "EmbeddingLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

// A dense layer that computes only the outputs it is asked for.
class SparseOutputDnnLayerConfig : public Record {
 public:
  // Keeps weights for its full n_outputs. The count below does not change the size of anything in
  // this record.
  DnnLayerConfig base_config;
  int32_t n_sparse_outputs = 0;
  uint16_t version = 2;

 private:
  const char* RecordName() const override { return "SparseOutputDnnLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

// A layer of long short-term memory.
class LstmLayerConfig : public Record {
 public:
  int32_t n_inputs = 0;
  int32_t n_outputs = 0;
  int32_t n_cells = 0;
  float cell_limit = 0;
  // Gives the old output weights their length; when it is false they have none. The projection
  // goes from n_cells to n_outputs.
  bool has_projection_matrix = false;
  int16_t n_input_connections = 0;
  std::vector<int16_t> input_connection_ids;
  uint16_t version = 2;
  int32_t weight_type = 0;
  std::vector<float> OBSOLETE_input_to_input_weights;
  std::vector<uint8_t> OBSOLETE_input_to_input_weights_uint8;
  float OBSOLETE_input_to_input_weights_range_min = 0;
  float OBSOLETE_input_to_input_weights_range_max = 0;
  float OBSOLETE_input_to_input_dot_input_min = 1;
  float OBSOLETE_input_to_input_dot_input_max = 0;
  // One matrix for each connection, n_cells by n_inputs. The lists for the cell and the output
  // gate have the same shape and count.
  std::vector<TivMatrix> input_to_input_weight_matrices;
  std::vector<float> input_to_input_dot_input_min;
  std::vector<float> input_to_input_dot_input_max;
  std::vector<float> OBSOLETE_input_to_forget_weights;
  std::vector<uint8_t> OBSOLETE_input_to_forget_weights_uint8;
  float OBSOLETE_input_to_forget_weights_range_min = 0;
  float OBSOLETE_input_to_forget_weights_range_max = 0;
  float OBSOLETE_input_to_forget_dot_input_min = 1;
  float OBSOLETE_input_to_forget_dot_input_max = 0;
  // When true, the layer has no forget matrices for its inputs, and input_biases has three blocks
  // in place of four.
  bool couple_input_forget_gates = false;
  // Starts as true, unlike the other flags, so a record that does not mention it has these
  // connections.
  bool use_peephole_connections = true;
  std::vector<TivMatrix> input_to_forget_weight_matrices;
  std::vector<float> input_to_forget_dot_input_min;
  std::vector<float> input_to_forget_dot_input_max;
  std::vector<float> OBSOLETE_input_to_cell_weights;
  std::vector<uint8_t> OBSOLETE_input_to_cell_weights_uint8;
  float OBSOLETE_input_to_cell_weights_range_min = 0;
  float OBSOLETE_input_to_cell_weights_range_max = 0;
  float OBSOLETE_input_to_cell_dot_input_min = 1;
  float OBSOLETE_input_to_cell_dot_input_max = 0;
  std::vector<TivMatrix> input_to_cell_weight_matrices;
  std::vector<float> input_to_cell_dot_input_min;
  std::vector<float> input_to_cell_dot_input_max;
  std::vector<float> OBSOLETE_input_to_output_weights;
  std::vector<uint8_t> OBSOLETE_input_to_output_weights_uint8;
  float OBSOLETE_input_to_output_weights_range_min = 0;
  float OBSOLETE_input_to_output_weights_range_max = 0;
  float OBSOLETE_input_to_output_dot_input_min = 1;
  float OBSOLETE_input_to_output_dot_input_max = 0;
  std::vector<TivMatrix> input_to_output_weight_matrices;
  std::vector<float> input_to_output_dot_input_min;
  std::vector<float> input_to_output_dot_input_max;
  std::vector<float> OBSOLETE_recurrent_to_input_weights;
  std::vector<uint8_t> OBSOLETE_recurrent_to_input_weights_uint8;
  float OBSOLETE_recurrent_to_input_weights_range_min = 0;
  float OBSOLETE_recurrent_to_input_weights_range_max = 0;
  // A single matrix, n_cells by n_outputs, since the layer has one last output however many
  // connections feed it.
  std::unique_ptr<TivMatrix> recurrent_to_input_weights_matrix;
  float recurrent_to_input_dot_input_min = 1;
  float recurrent_to_input_dot_input_max = 0;
  std::vector<float> OBSOLETE_recurrent_to_forget_weights;
  std::vector<uint8_t> OBSOLETE_recurrent_to_forget_weights_uint8;
  float OBSOLETE_recurrent_to_forget_weights_range_min = 0;
  float OBSOLETE_recurrent_to_forget_weights_range_max = 0;
  std::unique_ptr<TivMatrix> recurrent_to_forget_weights_matrix;
  float recurrent_to_forget_dot_input_min = 1;
  float recurrent_to_forget_dot_input_max = 0;
  std::vector<float> OBSOLETE_recurrent_to_cell_weights;
  std::vector<uint8_t> OBSOLETE_recurrent_to_cell_weights_uint8;
  float OBSOLETE_recurrent_to_cell_weights_range_min = 0;
  float OBSOLETE_recurrent_to_cell_weights_range_max = 0;
  std::unique_ptr<TivMatrix> recurrent_to_cell_weights_matrix;
  float recurrent_to_cell_dot_input_min = 1;
  float recurrent_to_cell_dot_input_max = 0;
  std::vector<float> OBSOLETE_recurrent_to_output_weights;
  std::vector<uint8_t> OBSOLETE_recurrent_to_output_weights_uint8;
  float OBSOLETE_recurrent_to_output_weights_range_min = 0;
  float OBSOLETE_recurrent_to_output_weights_range_max = 0;
  std::unique_ptr<TivMatrix> recurrent_to_output_weights_matrix;
  float recurrent_to_output_dot_input_min = 1;
  float recurrent_to_output_dot_input_max = 0;
  // This and the next three have one column and a row for each cell.
  std::unique_ptr<TivMatrix> input_gate_ln_scale_weights_matrix;
  std::unique_ptr<TivMatrix> forget_gate_ln_scale_weights_matrix;
  std::unique_ptr<TivMatrix> cell_ln_scale_weights_matrix;
  std::unique_ptr<TivMatrix> output_gate_ln_scale_weights_matrix;
  std::vector<float> OBSOLETE_output_weights;
  std::vector<uint8_t> OBSOLETE_output_weights_uint8;
  float OBSOLETE_output_weights_range_min = 0;
  float OBSOLETE_output_weights_range_max = 0;
  // Has n_outputs rows and n_cells columns, the reverse of the recurrent matrices.
  std::unique_ptr<TivMatrix> output_weights_matrix;
  float output_weights_dot_block_output_min = 1;
  float output_weights_dot_block_output_max = 0;
  // Blocks of n_cells values one after another in one vector, four of them, or three with coupled
  // gates. A reader needs couple_input_forget_gates to know how many there are.
  std::vector<float> input_biases;
  std::vector<float> output_biases;
  // One weight for each cell, since a gate looks just at its own cell. The same goes for the
  // forget and output gates below.
  std::vector<float> OBSOLETE_input_gate_weights;
  std::vector<uint8_t> OBSOLETE_input_gate_weights_uint8;
  float OBSOLETE_input_gate_weights_range_min = 0;
  float OBSOLETE_input_gate_weights_range_max = 0;
  std::unique_ptr<TivMatrix> input_gate_weights_matrix;
  float input_gate_dot_cell_min = 1;
  float input_gate_dot_cell_max = 0;
  std::vector<float> OBSOLETE_forget_gate_weights;
  std::vector<uint8_t> OBSOLETE_forget_gate_weights_uint8;
  float OBSOLETE_forget_gate_weights_range_min = 0;
  float OBSOLETE_forget_gate_weights_range_max = 0;
  std::unique_ptr<TivMatrix> forget_gate_weights_matrix;
  float forget_gate_dot_cell_min = 1;
  float forget_gate_dot_cell_max = 0;
  std::vector<float> OBSOLETE_output_gate_weights;
  std::vector<uint8_t> OBSOLETE_output_gate_weights_uint8;
  float OBSOLETE_output_gate_weights_range_min = 0;
  float OBSOLETE_output_gate_weights_range_max = 0;
  std::unique_ptr<TivMatrix> output_gate_weights_matrix;
  float output_gate_dot_cell_min = 1;
  float output_gate_dot_cell_max = 0;

 private:
  // True if one or more of the OBSOLETE_ weight vectors is not empty. It looks at the vectors
  // alone and not at the version, so it stays true until they have been emptied.
  bool HasOldWeights() const;
  const char* RecordName() const override { return "LstmLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

// A dense layer that also reads its own last output.
class RecurrentLayerConfig : public Record {
 public:
  int32_t n_inputs = 0;
  int32_t n_outputs = 0;
  int32_t activation = 1;
  uint16_t version = 2;
  int32_t weight_type = 0;
  std::vector<float> OBSOLETE_weights;
  std::vector<uint8_t> OBSOLETE_weights_uint8;
  float OBSOLETE_weights_range_min = 0;
  float OBSOLETE_weights_range_max = 0;
  float OBSOLETE_weight_dot_input_min = 1;
  float OBSOLETE_weight_dot_input_max = 0;
  std::vector<float> biases;
  // A square of n_outputs, kept apart from OBSOLETE_weights, which is n_outputs by n_inputs.
  std::vector<float> OBSOLETE_recurrent_weights;
  std::vector<uint8_t> OBSOLETE_recurrent_weights_uint8;
  float OBSOLETE_recurrent_weights_range_min = 0;
  float OBSOLETE_recurrent_weights_range_max = 0;
  float recurrent_dot_hidden_min = 1;
  float recurrent_dot_hidden_max = 0;
  int16_t n_input_connections = 0;
  std::vector<int16_t> input_connection_ids;
  std::vector<TivMatrix> weight_matrices;
  std::vector<float> weight_dot_input_min;
  std::vector<float> weight_dot_input_max;
  // Null until it is set, n_outputs by n_outputs, and separate from weight_matrices, which holds
  // the connections alone.
  std::unique_ptr<TivMatrix> recurrent_weight_matrix;

 private:
  const char* RecordName() const override { return "RecurrentLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

// Filters that slide over the input, and the best of neighbouring positions.
class ConvolutionLayerConfig : public Record {
 public:
  int32_t n_inputs = 0;
  int32_t n_outputs = 0;
  int32_t activation = 1;
  uint16_t version = 2;
  // The width of one filter and so of a row of filter_matrix. It is not derived from n_inputs.
  int32_t filter_dimension = 0;
  int32_t n_filters = 0;
  int32_t n_convolutions = 0;
  int32_t pooling_dimension = 0;
  int32_t weight_type = 0;
  std::vector<float> OBSOLETE_filters;
  std::vector<uint8_t> OBSOLETE_filters_uint8;
  float OBSOLETE_filters_range_min = 0;
  float OBSOLETE_filters_range_max = 0;
  std::unique_ptr<TivMatrix> filter_matrix;
  float filters_dot_input_min = 1;
  float filters_dot_input_max = 0;
  // As long as n_filters, not n_outputs.
  std::vector<float> biases;
  int16_t n_input_connections = 0;
  std::vector<int16_t> input_connection_ids;

 private:
  const char* RecordName() const override { return "ConvolutionLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

// Filters over features and over the last steps.
class SvdfLayerConfig : public Record {
 public:
  int32_t n_inputs = 0;
  int32_t n_outputs = 0;
  uint16_t version = 2;
  int32_t activation = 1;
  // The number of filters for each output. Multiplied by n_outputs it gives the rows of the
  // feature matrices and of the time matrix, so changing it means replacing both.
  int32_t rank = 0;
  // The number of steps the time matrix covers, which is its number of columns.
  int32_t memory_size = 0;
  std::vector<float> biases;
  int16_t n_input_connections = 0;
  std::vector<int16_t> input_connection_ids;
  int32_t weight_type = 0;
  std::vector<TivMatrix> feature_weight_matrices;
  std::unique_ptr<TivMatrix> time_weight_matrix;

 protected:
  // Protected so that the derived record can call it. VisitFields below is private: a derived
  // class may override it but cannot call it, which is why the common part has a method of its
  // own.
  void VisitFieldsBeforeMatrices(RecordFields* f);

 private:
  const char* RecordName() const override { return "SvdfLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

// Such a filter over several channels. Files may have it, though there is no such layer.
class Svdf3DLayerConfig : public SvdfLayerConfig {
 public:
  // Divides n_inputs, which counts the inputs of all channels together. At 1 the shapes are the
  // same as in the base class.
  int32_t channel_num = 1;

 private:
  const char* RecordName() const override { return "Svdf3DLayerConfig"; }
  void VisitFields(RecordFields* f) override;
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_LAYER_CONFIGS_H_
