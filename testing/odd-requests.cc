/*
 * Sends an engine a run of keyboard requests, many with odd field values, while a client keeps
 * track of the session. `Vandal` picks a kind of request at random, fills it in, lets `Scrambler`
 * change it and applies the reply to its client, so that later requests build on earlier answers.
 * `Scrambler` works on serialized bytes and owns the one random generator, from which `Vandal`
 * draws too; an extra draw anywhere changes all that follows for a given seed.
 */
#include "testing/odd-requests.h"

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <google/protobuf/wire_format_lite.h>

#include <cmath>
#include <limits>
#include <random>
#include <string>
#include <type_traits>

#include "inputmethod/keyboard/decoder/crank/dispatcher-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/keyboard-client.h"
#include "testing/typing.h"

namespace fixtures {

using namespace keyboard::decoder;  // NOLINT: nothing else is named here
using google::protobuf::internal::WireFormatLite;

namespace {

// Changes some fields of a message, however deep, to values that are odd but fit the field's type.
// Works on the bytes: these messages cannot tell what fields they have.
class Scrambler {
 public:
  explicit Scrambler(uint32_t seed) : random_(seed) {}

  // From 0 to `limit` - 1; the limit must not be 0.
  int Below(int limit) { return random_() % limit; }

  void Scramble(google::protobuf::MessageLite* message) {
    std::string scrambled;
    const std::string bytes = message->SerializeAsString();
    // If the walk breaks off, the message stays as it was and the half-written bytes are dropped.
    if (Scramble(bytes, &scrambled)) message->ParseFromString(scrambled);
  }

 private:
  static constexpr int kRarity = 20;  // one field in so many is changed

  // False when this is no message.
  bool Scramble(const std::string& bytes, std::string* result) {
    google::protobuf::io::CodedInputStream in(reinterpret_cast<const uint8_t*>(bytes.data()),
                                              bytes.size());
    google::protobuf::io::StringOutputStream stream(result);
    // Flushes its buffer when it is destroyed, so `result` is complete only after the return.
    google::protobuf::io::CodedOutputStream out(&stream);
    while (const uint32_t tag = in.ReadTag()) {
      const bool is_odd = Below(kRarity) == 0;
      if (is_odd && Below(3) == 0) {  // the field is missing
        if (!WireFormatLite::SkipField(&in, tag)) return false;
        continue;
      }
      // Of the odd fields a third are dropped above, and a third of the rest, two in nine, are
      // written twice. The wire format allows that: a repeated field gains an entry, a single one
      // is merged or takes the last value.
      const int times = is_odd && Below(3) == 0 ? 2 : 1;
      std::string field;
      if (!ReadField(tag, is_odd, &in, &field)) return false;
      for (int i = 0; i < times; ++i) {
        out.WriteTag(tag);
        // Writes the bytes as they are; `ReadField` has already put a length in front where the
        // type needs one.
        out.WriteString(field);
      }
    }
    // `ReadTag` gives 0 at the end of the input but also for a bad tag. This tells the two apart.
    return in.ConsumedEntireMessage();
  }

  bool ReadField(uint32_t tag, bool is_odd, google::protobuf::io::CodedInputStream* in,
                 std::string* field) {
    constexpr int64_t kInts[] = {-1, 0, 1, 2, 3, 5, 8, 32, 100, INT32_MIN, INT32_MAX};
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    constexpr float kFloats[] = {-1, 0, 1, 50, 1e30, kInfinity, -kInfinity, NAN};
    // Two of these are not valid UTF-8: a lone byte, and a letter followed by the first byte of a
    // pair that is cut off.
    const std::string kTexts[] = {"",       " ",         "hello", "gello wrold",  ".",
                                  "I",      "1-",        "\xff",  "\xc3\xa9\xcc", "\u200b",
                                  "\u4f60", "\U0001f600"};
    google::protobuf::io::StringOutputStream stream(field);
    google::protobuf::io::CodedOutputStream out(&stream);
    switch (WireFormatLite::GetTagWireType(tag)) {
      case WireFormatLite::WIRETYPE_VARINT: {
        uint64_t value;
        // The old value is read even if it is replaced, since `in` has to move past it.
        if (!in->ReadVarint64(&value)) return false;
        // -1 becomes 64 set bits, which is also how protobuf writes a negative int32.
        out.WriteVarint64(is_odd ? kInts[Below(std::size(kInts))] : value);
        return true;
      }
      case WireFormatLite::WIRETYPE_FIXED32: {
        uint32_t value;
        if (!in->ReadLittleEndian32(&value)) return false;
        if (is_odd) value = WireFormatLite::EncodeFloat(kFloats[Below(std::size(kFloats))]);
        out.WriteLittleEndian32(value);
        return true;
      }
      case WireFormatLite::WIRETYPE_LENGTH_DELIMITED: {
        uint32_t size;
        std::string content, scrambled;
        if (!in->ReadVarint32(&size) || !in->ReadString(&content, size)) return false;
        // The bytes do not tell a nested message from a text, so they are tried as a message
        // first. Text that happens to parse is treated as one; an empty text does and stays empty.
        if (Scramble(content, &scrambled)) {
          content = scrambled;
        } else if (is_odd) {
          content = kTexts[Below(std::size(kTexts))];
        }
        // The content may have grown or shrunk, so its size is written anew. Outer fields get
        // theirs later, once everything inside them is done.
        out.WriteVarint32(content.size());
        out.WriteString(content);
        return true;
      }
      // Fixed 64-bit fields and groups end the walk, so a message that holds one counts as none.
      // Inside another field its bytes are then kept, or replaced by a text if that field is odd.
      default:
        return false;
    }
  }

  std::mt19937 random_;
};

// Sends requests that were right once.
template <typename Engine>
class Vandal {
 public:
  Vandal(Engine* engine, uint32_t seed) : engine_(*engine), client_(engine), scrambler_(seed) {}

  void SendSomething() {
    // Cases that stand together make a request more frequent: a key press comes 3 times in 15, a
    // decode without touches twice.
    switch (scrambler_.Below(15)) {
      case 0: {
        ParseInputContextRequest request;
        request.set_text_before_selection(client_.field().text_before_cursor());
        *request.mutable_input_context() = client_.context();
        for (TextSpan& span : *request.mutable_input_context()->mutable_spans()) {
          if (Below(2) == 0) AddPartialCommit(&span);
        }
        Send(&request, &Engine::ParseInputContext);
        break;
      }
      case 1:
      case 2:
      case 3: {
        KeyPressRequest request;
        *request.mutable_touch_data() = Taps(std::string(1, "gelo a."[Below(7)]));
        Send(&request, &Engine::OnKeyPress);
        break;
      }
      case 4:
      case 5: {
        KeyboardDecoderRequest request;
        Send(&request, &Engine::Decode);
        break;
      }
      case 6: {
        KeyboardDecoderRequest request;
        *request.mutable_touch_data() = Gesture("hello");
        Send(&request, &Engine::Decode);
        break;
      }
      case 7: {
        SuggestionPressRequest request;
        request.set_action(SuggestionPressRequest::SELECT);
        // Without candidates the request still goes out, with no id set.
        if (!client_.candidates().empty()) {
          request.set_candidate_id(client_.candidates()[0].candidate_id());
        }
        Send(&request, &Engine::OnSuggestionPress);
        break;
      }
      case 8: {
        ScrubDeleteRequest request;
        request.set_text("lo");
        Send(&request, &Engine::OnScrubDelete);
        break;
      }
      case 9: {
        OverrideDecodedCandidatesRequest request;
        for (const DecodedCandidate& candidate : client_.candidates()) {
          *request.add_candidates() = candidate;
        }
        Send(&request, &Engine::OverrideDecodedCandidates);
        break;
      }
      case 10: {
        GetMoreSuggestionsRequest request;
        Send(&request, &Engine::GetMoreSuggestions);
        break;
      }
      case 11:
        // Goes through the client instead of `Send`, so nothing here is scrambled.
        client_.OpenField("hello ");
        client_.Type("gello wrold");
        break;
      case 12: {
        VoiceTranscriptionRequest request;
        request.mutable_data()->set_event(
            static_cast<VoiceTranscriptionData::Event>(scrambler_.Below(3)));
        Send(&request, &Engine::OnVoiceTranscription);
        break;
      }
      case 13: {
        KeyboardLayout layout = QwertyLayout();
        // Layouts and parameters carry no metadata and bring no reply, so `Send` does not fit
        // them. Each starts from a fresh copy, so changes do not pile up.
        scrambler_.Scramble(&layout);
        engine_.SetKeyboardLayout(layout);
        break;
      }
      case 14: {
        KeyboardRuntimeParams params = UsualRuntimeParams();
        scrambler_.Scramble(&params);
        engine_.SetRuntimeParams(params);
        break;
      }
    }
    // The results are dropped; the calls only have to get through in whatever state the step has
    // left.
    engine_.GetPredictionContext();
    engine_.GetTrainingContext();
  }

 private:
  int Below(int limit) { return scrambler_.Below(limit); }

  void AddPartialCommit(TextSpan* span) {
    PartialCommit* const commit = span->add_partial_commits();
    commit->set_kind(static_cast<PartialCommit::PartialCommitKind>(Below(3)));
    commit->mutable_candidate()->set_text("he");
    // The text has 2 letters, so lengths from 3 to 7 reach past its end.
    commit->mutable_candidate()->set_partial_selection_length(Below(8));
  }

  template <typename Request, typename Response>
  void Send(Request* request, Response (Engine::*operation)(const Request&)) {
    *request->mutable_request_metadata() = client_.NextRequest();
    // Comes after the metadata is set, so that this can be changed too. One request in three goes
    // out as it was filled in.
    if (Below(3) > 0) scrambler_.Scramble(request);
    const Response response = (engine_.*operation)(*request);
    // Leaves the call out at compile time for this one response type, which therefore needs no
    // `client_diff`.
    if constexpr (!std::is_same_v<Response, ParseInputContextResponse>) {
      client_.Apply(response.client_diff());
    }
  }

  Engine& engine_;
  BasicKeyboardClient<Engine> client_;
  Scrambler scrambler_;
};

template <typename Engine>
void Send(int count, uint32_t seed, Engine* engine) {
  // One `Vandal` serves the whole run, so the session carries on from request to request. A count
  // of 0 or less sends none.
  Vandal<Engine> vandal(engine, seed);
  for (; count > 0; --count) vandal.SendSomething();
}

}  // namespace

void SendOddRequests(int count, uint32_t seed, Decoders* engine) { Send(count, seed, engine); }

void SendOddRequests(int count, uint32_t seed, crank::DispatcherInterface* engine) {
  Send(count, seed, engine);
}

}  // namespace fixtures
