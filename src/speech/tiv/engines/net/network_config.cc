/*
 * Describes the records of a network field by field, in one `VisitFields` per record that serves
 * reading, counting and writing alike. A network holds layers; a layer holds its connections and
 * one config record, whose class `config_type` picks from a table. The order of the calls is the
 * order in a written file, so a field that another one needs, such as a count or the type, is
 * visited first.
 */
#include "speech/tiv/engines/net/network_config.h"

#include <algorithm>
#include <iterator>

namespace tiv {
namespace {

template <typename Config>
std::unique_ptr<Record> Make() {
  return std::make_unique<Config>();
}

// By `config_type`.
constexpr struct {
  const char* name;
  std::unique_ptr<Record> (*make)();
} kLayerRecords[] = {
    {"lstm", Make<LstmLayerConfig>},
    {"dnn", Make<DnnLayerConfig>},
    {"recurrent", Make<RecurrentLayerConfig>},
    {"convolution", Make<ConvolutionLayerConfig>},
    {"dnn_with_aux_input", Make<DnnWithAuxInputLayerConfig>},
    {"embedding", Make<EmbeddingLayerConfig>},
    {"sparse_output_dnn", Make<SparseOutputDnnLayerConfig>},
    {"svdf", Make<SvdfLayerConfig>},
    {"svdf3d", Make<Svdf3DLayerConfig>},
};

}  // namespace

#define FIELD(name) #name, &name

void Connection::VisitFields(RecordFields* f) {
  f->IfSet(1, FIELD(id), 0xFFFF);
  f->IfSet(2, FIELD(to), 0xFFFF);
}

std::string_view LayerConfig::Name() const {
  // The inner `max` keeps an empty `name` from wrapping around: 0 bytes give length 0, 5 bytes
  // give 4.
  return {reinterpret_cast<const char*>(name.data()), std::max<size_t>(name.size(), 1) - 1};
}

void LayerConfig::VisitConfig(RecordFields* f) {
  if (!f->Begin(true, 1, "config", {"config_type"})) {
    if (f->IsAbsent(1)) f->FailNotImplemented();
    return;
  }
  // The type serves as an index below. Nine entries allow 0 to 8, and their order has to match
  // `LayerType`.
  if (config_type < 0 || config_type >= static_cast<int>(std::size(kLayerRecords))) {
    LogRecordError("%d is not a valid union id for %s", config_type, "config");
    f->Fail("config");
    return;
  }
  const auto& kind = kLayerRecords[config_type];
  // Only reading makes a new record; writing uses the one that is there.
  if (f->reading()) config = kind.make();
  if (f->reading() ? config->Read(f->input()) : config->Write(f->output())) return;
  LogRecordError("Failed to %s %s.%s", f->reading() ? "read" : "write", "config", kind.name);
  f->Abort();
}

void LayerConfig::VisitFields(RecordFields* f) {
  f->Required(2, FIELD(config_type));
  VisitConfig(f);
  f->IfSet(6, FIELD(layer_mode), 0);
  f->IfSet(3, FIELD(id), 0xFFFF);
  // The count is written when either it or the list says that there is something.
  f->When(n_connections != 0 || !connections.empty(), 4, FIELD(n_connections), 0);
  f->Records(!connections.empty(), 5, FIELD(connections), n_connections, {"n_connections"});
  f->When(name_length != 0 || !name.empty(), 8, FIELD(name_length), 0);
  f->Array(7, FIELD(name), name_length, {"name_length"});
}

void NeuralNetworkConfig::VisitFields(RecordFields* f) {
  // A file without this field is read as version 2, although a new record starts out as
  // `kVersion`.
  f->Version(4, &version, 2);
  f->IfSet(1, FIELD(n_inputs), 0);
  f->IfSet(2, FIELD(n_outputs), 0);
  f->Required(252, FIELD(layers_size));
  if (f->IsAbsent(3)) f->FailAbsent("layers");
  f->Records(true, 3, FIELD(layers), layers_size, {"layers_size"});
}

#undef FIELD

}  // namespace tiv
