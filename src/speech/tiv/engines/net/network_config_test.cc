/*
 * Checks the network format against stored files and hand-made bytes: reading and writing back,
 * the exact layout, the error lines, the conversion of old versions and the handling of damaged
 * input. The helpers at the top write a record to a string or read one from it, and take the
 * reason for a failure from the captured log. Expected error texts are those of the last line
 * logged, so a change in the order of messages shows up here too.
 */
#include "speech/tiv/engines/net/network_config.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>
#include <string>
#include <string_view>

#include "platform/android-log.h"
#include "speech/micro/data/local_io_stream.h"
#include "speech/tiv/engines/net/network_config_loader.h"
#include "speech/tiv/engines/net/network_config_updater.h"
#include "testing/files.h"

namespace tiv {
namespace {

std::string NetworkPath(const std::string& name) { return TEST_DATA "/networks/" + name + ".net"; }

// What a record says when it is written at an offset of a larger file.
std::string Write(Record* record, const std::string& before = "") {
  // Without `ate` the record would overwrite `before` instead of following it.
  std::ostringstream out(before, std::ios::ate);
  speech_data::StdOutputStream stream(&out);
  EXPECT_TRUE(record->Write(&stream));
  return out.str().substr(before.size());
}

std::string LastError() {
  std::string text;
  for (const auto& entry : platform::TakeLogEntries()) {
    // Later entries replace earlier ones. As an inner record logs before the one around it, the
    // outermost message is what remains.
    if (entry.tag == "MicroData") text = entry.text;
  }
  return text;
}

// The last line of the format's log when the bytes are no such record; empty when they are.
template <typename T>
std::string ReadError(const std::string& bytes) {
  std::istringstream in(bytes);
  speech_data::StdInputStream stream(&in);
  // Drops what earlier reads have logged, so that `LastError` can't return a line of theirs.
  platform::TakeLogEntries();
  return T().Read(&stream) ? "" : LastError();
}

TEST(NetworkConfigTest, WritesWhatItHasRead) {
  int networks = 0;
  for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA "/networks")) {
    if (entry.path().extension() != ".net") continue;
    const std::string bytes = fixtures::ReadFile(entry.path());
    // Eight bytes in front are half of the 16 to which arrays are aligned. Padding counted from
    // the start of the file, not of the record, would therefore come out wrong.
    std::istringstream in("12345678" + bytes);
    in.seekg(8);
    speech_data::StdInputStream stream(&in);
    NeuralNetworkConfig network;
    ASSERT_TRUE(network.Read(&stream)) << entry.path() << LastError();
    // The position counts from where the stream was wrapped, not from the start of the string, and
    // nothing may be left over.
    EXPECT_EQ(stream.Tell(), static_cast<int64_t>(bytes.size())) << entry.path();
    EXPECT_EQ(Write(&network), bytes) << entry.path();
    EXPECT_EQ(Write(&network, "12345678"), bytes) << entry.path();
    ++networks;
  }
  // Keeps the test from passing on an empty directory. A network added to or removed from it
  // changes this number.
  EXPECT_EQ(networks, 38);
}

TEST(NetworkConfigTest, KeepsToTheFormat) {
  NeuralNetworkConfig network;
  network.n_outputs = 5;
  // Four fields: version (id 4) is 3, `n_outputs` (id 2) is 5, `layers_size` (id 252, 0xFC) is 0,
  // and `layers` (id 3) has nothing after its id. `n_inputs` is 0 and so is left out.
  EXPECT_EQ(Write(&network),
            std::string("\x04\x04\x03\x00\x02\x05\x00\xFC\x00\x00\x00\x00\x03", 13));
  Connection connection;
  // Both ids still have the value that stands for unset, so only the field count, 0, is written.
  EXPECT_EQ(Write(&connection), std::string(1, '\0'));
  connection.id = 3;
  EXPECT_EQ(Write(&connection), std::string("\x01\x01\x03\x00", 4));

  TivMatrix matrix;
  matrix.shape = {2, 2};
  matrix.values.assign(16, 7);
  matrix.range_min = -1;
  std::ostringstream out;
  speech_data::StdOutputStream stream(&out);
  ASSERT_TRUE(matrix.WriteSerialized(&stream));
  // The id of the array, 2, is the byte at offset 6. Nine zero bytes then fill offsets 7 to 15,
  // and the values begin at 16.
  EXPECT_EQ(out.str(), std::string("\x04\xFD\x10\0\0\0\x02\0\0\0\0\0\0\0\0\0", 16) +
                           std::string(16, '\x07') +
                           std::string("\x03\0\0\0\0\x04\0\0\x80\xBF", 10));
}

TEST(NetworkConfigTest, SaysWhatIsWrongWithARecord) {
  // Takes numbers so that zero bytes and ids above 127 can be listed plainly.
  const auto bytes = [](std::initializer_list<int> list) {
    return std::string(list.begin(), list.end());
  };
  // Both `layers_size` and `layers` are missing here; the message has to name the first.
  EXPECT_EQ(ReadError<NeuralNetworkConfig>(bytes({0})), "layers_size has not been set yet.");
  // The dependency is checked as soon as the id is seen, before anything of the field itself is
  // read.
  EXPECT_EQ(ReadError<NeuralNetworkConfig>(bytes({1, 3})),
            "layers_size has not been set yet, but is a dependency for layers.");
  EXPECT_EQ(ReadError<NeuralNetworkConfig>(bytes({1, 5})),
            "Unknown field id 5 in NeuralNetworkConfig\n");
  // Field 1 comes twice, each time with the value 1.
  EXPECT_EQ(ReadError<NeuralNetworkConfig>(bytes({2, 1, 1, 0, 1, 1, 0})),
            "n_inputs has been set already.");
  // Two thousand million layers, of which none follows.
  EXPECT_EQ(ReadError<NeuralNetworkConfig>(bytes({2, 252, 0, 0, 0, 127, 3})),
            "Failed to read layers");
  // The type is given as 1 but field 1, the config itself, never comes.
  EXPECT_EQ(ReadError<LayerConfig>(bytes({1, 2, 1, 0, 0, 0})), "Not implemented yet");
  // 9 is the first number past the table of layer records.
  EXPECT_EQ(ReadError<LayerConfig>(bytes({2, 2, 9, 0, 0, 0, 1})), "Failed to read config");
  EXPECT_EQ(ReadError<EmbeddingLayerConfig>(bytes({0})), "Not implemented yet");
  EXPECT_EQ(ReadError<LstmLayerConfig>(bytes({1, 107})),
            "Unknown field id 107 in LstmLayerConfig\n");
  // A version that comes late: until then an array of version 1 is expected.
  EXPECT_EQ(ReadError<DnnLayerConfig>(bytes({4, 1, 1, 0, 0, 0, 2, 1, 0, 0, 0, 7, 0, 0, 0, 0, 4})),
            "Failed to read OBSOLETE_weights");
}

TEST(NetworkConfigTest, RefusesMatricesOfImpossibleSizes) {
  // 65,536 x 65,536 elements are no elements in 32 bits.
  DnnLayerConfig layer;
  layer.n_input_connections = 1;
  layer.input_connection_ids = {0};
  layer.weight_matrices.resize(1);
  std::string bytes = Write(&layer);
  // The unchanged bytes have to be readable, or the failure below would prove nothing.
  EXPECT_EQ(ReadError<DnnLayerConfig>(bytes), "");
  // The value takes the four bytes from offset 2, low byte first, so a 1 in the third of them
  // makes it 65,536.
  bytes[2 + 2] = 1;  // n_inputs
  bytes[7 + 2] = 1;  // n_outputs
  EXPECT_EQ(ReadError<DnnLayerConfig>(bytes), "Failed to read weight_matrices");
}

TEST(NetworkConfigLoaderTest, BringsOldNetworksUpToDate) {
  for (const char* name : {"version_1_float", "version_1_uint8"}) {
    NeuralNetworkConfig network;
    ASSERT_EQ(CreateNetworkConfigLoader(&network)->Load(NetworkPath(name)), 2) << name;
    EXPECT_EQ(network.version, 3);
    ASSERT_EQ(network.layers.size(), 4);
    const uint32_t modes[] = {1, 0, 0, 2};
    for (int i = 0; i < 4; ++i) {
      EXPECT_EQ(network.layers[i].id, i);
      EXPECT_EQ(network.layers[i].layer_mode, modes[i]);
      // Each layer but the last has one connection, to the layer after it.
      ASSERT_EQ(network.layers[i].connections.size(), i < 3);
      if (i == 3) break;
      EXPECT_EQ(network.layers[i].connections[0].to, i + 1);
    }
    const auto* const dense = network.layers[3].As<DnnLayerConfig>();
    EXPECT_EQ(dense->input_connection_ids, std::vector<int16_t>{3});
    EXPECT_EQ(dense->weight_matrices[0].quantization_type, dense->weight_type);
    EXPECT_TRUE(dense->OBSOLETE_weights.empty());
    EXPECT_TRUE(dense->OBSOLETE_weights_uint8.empty());
    // Writing and reading again shows that the conversion left counts and lists in agreement.
    std::istringstream updated(Write(&network));
    speech_data::StdInputStream stream(&updated);
    EXPECT_TRUE(NeuralNetworkConfig().Read(&stream)) << name;
  }
  NeuralNetworkConfig single;
  ASSERT_EQ(CreateNetworkConfigLoader(&single)->Load(NetworkPath("version_1_one_layer")), 2);
  // A sole layer is both first and last, so it has both bits: 1 | 2 = 3.
  EXPECT_EQ(single.layers[0].layer_mode, 3);

  NeuralNetworkConfig old;
  auto loader = CreateNetworkConfigLoader(&old);
  loader->set_update(false);
  ASSERT_EQ(loader->Load(NetworkPath("version_1_float")), 2);
  EXPECT_EQ(old.version, 1);
  NeuralNetworkConfig none;
  EXPECT_EQ(CreateNetworkConfigLoader(&none)->Load(NetworkPath("no_such_file")), 1);
  // A well-formed file of version 4 with no layers: it can be read, but there is no step that
  // leads from 4 to 3.
  std::istringstream newer(std::string("\x03\x04\x04\x00\xFC\x00\x00\x00\x00\x03", 10));
  speech_data::StdInputStream stream(&newer);
  EXPECT_EQ(CreateNetworkConfigLoader(&none)->Load(&stream), 0);
}

TEST(NetworkConfigTest, SurvivesDamagedFiles) {
  for (const char* name : {"lstm_norm_int8", "version_1_uint8", "svdf_float"}) {
    const std::string bytes = fixtures::ReadFile(NetworkPath(name));
    for (size_t i = 0; i < bytes.size(); ++i) {
      // For each position, the file is once cut off before that byte and once has all bits of that
      // byte inverted.
      for (const std::string& damaged :
           {bytes.substr(0, i),
            bytes.substr(0, i) + static_cast<char>(~bytes[i]) + bytes.substr(i + 1)}) {
        std::istringstream in(damaged);
        speech_data::StdInputStream stream(&in);
        NeuralNetworkConfig network;
        const bool is_read = network.Read(&stream);
        // An inverted byte may still give a readable network, for example one with another weight,
        // but a shortened file must not.
        EXPECT_TRUE(!is_read || damaged.size() == bytes.size()) << name << i;
        // The result doesn't matter: the updater may refuse such a network, but has to get through
        // it without crashing.
        if (is_read) NetworkConfigUpdater().UpdateToVersion(&network, 3);
      }
    }
  }
}

}  // namespace
}  // namespace tiv
