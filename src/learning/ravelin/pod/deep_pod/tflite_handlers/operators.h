#ifndef LEARNING_RAVELIN_POD_DEEP_POD_TFLITE_HANDLERS_OPERATORS_H_
#define LEARNING_RAVELIN_POD_DEEP_POD_TFLITE_HANDLERS_OPERATORS_H_

#include "speech/tiv/tflite/tflite_model.h"

// The operators of our own that language identification models use.
namespace ravelin::predictondevice {

// Cuts a text into words or characters and gives each a row of features: hash bits as -1, 0 and 1.
// `sequence_string_projection.cc` lists its options.
//
//   text: string  ->  features: float32 or uint8, [1, tokens, features]
tiv::TfliteCustomOp SequenceStringProjection();

// Attention pooling: for each column, the mean of its values, weighted by the softmax of its
// logits.
//
//   logits, values: uint8, [1, rows, columns]  ->  means: uint8, [1, columns]
tiv::TfliteCustomOp ExpectedValue();

// Shifts and stretches each row to one mean (`offset`) and one deviation (`scale`).
//
//   input: uint8, [..., row]; scale, offset: uint8, [1]  ->  output: uint8, as the input
tiv::TfliteCustomOp LayerNorm();

}  // namespace ravelin::predictondevice

#endif  // LEARNING_RAVELIN_POD_DEEP_POD_TFLITE_HANDLERS_OPERATORS_H_
