#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_PERSONALIZED_DECODER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_PERSONALIZED_DECODER_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result-interface.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/decoder/proto/decoder-stats.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/lm-score-request.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/make-personalized-decoder.h"

namespace keyboard {
namespace decoder {

class TouchPointRange;

// The decoder of one language: a loaded model, the user's own language models beside it, and the
// words of the user that the model lacks. It decodes touches, predicts next words and answers what
// its models know of a word.
//
// Every operation may be called from any thread. What a decode or prediction hands back belongs to
// the decoder: it lasts until the next one or until model, layout, user models or adaptation
// change, so its reader has to keep those away.
class PersonalizedDecoder {
 public:
  // What a decode is told beside the touches.
  struct DecodeOptions {
    bool is_active = true;         // the language that the user writes in
    bool without_phrases = false;  // complete and predict single words only
    int32_t text_length = 0;       // of the text typed so far, in characters
    bool want_result = true;       // without one, the touches only count for the next decode
  };

  // For text that has no touches, or none at all yet.
  struct LiteralOptions {
    bool is_active = true;
    bool without_phrases = false;
    int32_t num_predictions = 0;  // the least number of next words wanted
  };

  virtual ~PersonalizedDecoder() = default;

  // Loads a model from a directory or a single file; `cache_dir` is where files derived from it are
  // kept. The overrides, which may be null, are merged over the parameters of the model. After a
  // failure there is no model.
  virtual bool LoadModel(const std::string& path, const std::string& cache_dir,
                         const fst::FstModelParams* overrides) = 0;
  virtual void SetKeyboardLayout(const KeyboardLayout& layout) = 0;
  virtual void SetExperimentParams(const DecoderExperimentParams& params) = 0;
  virtual void UpdateAdaptationParams(const DecoderAdaptationParams& params) = 0;

  // The language code that the decoder was made for.
  virtual std::string GetLocale() const = 0;

  // In `context`, the text before the touches, "<S>" marks a sentence start. Null without a model,
  // a layout or touches, and when no result is wanted.
  virtual fst::FstDecoderResultInterface* Decode(const TouchPointRange& range,
                                                 std::string_view context,
                                                 const DecodeOptions& options) = 0;
  virtual fst::FstDecoderResultInterface* DecodeTouchData(const TouchData& touch_data,
                                                          std::string_view context,
                                                          const DecodeOptions& options) = 0;
  // Decodes the text as if its keys had been tapped in the middle. For an empty text, predicts the
  // next words.
  virtual fst::FstDecoderResultInterface* DecodeLiteral(std::string_view literal,
                                                        std::string_view context,
                                                        const LiteralOptions& options) = 0;
  // The last of these results, null when it is gone. For more suggestions after a decode.
  virtual fst::FstDecoderResultInterface* GetLastResult() = 0;

  // The number of frames that the touches of the last decode made.
  virtual int32_t GetSpatialLabelCount() const = 0;
  // The number of frames that part a gesture from the letter or the space right before it.
  virtual int32_t NumFramesBeforeGesture(bool after_letter) const = 0;

  // Opens one of the user's own models; `create` makes a new one when there is no file. The others
  // know it by its path afterwards.
  virtual bool LoadDynamicLm(const LanguageModelDescriptor& descriptor, bool create) = 0;
  // Closes it, unwritten.
  virtual bool UnloadDynamicLm(std::string_view lm_path) = 0;
  // Whether its file is up to date now; nothing when it is not open.
  virtual std::optional<bool> FlushDynamicLm(std::string_view lm_path) = 0;

  // Counts a term after the words of the context, or with a negative `delta` forgets as much. The
  // n-grams that this one ends with are not counted along. The time is in seconds since 1970. What
  // Decode has begun to read goes on without a new term, until RefreshDynamicWords.
  virtual void IncrementTerm(std::string_view lm_path, std::string_view term,
                             std::string_view context, int32_t delta, int64_t time) = 0;
  virtual int32_t GetTermCount(std::string_view lm_path, std::string_view term,
                               std::string_view context) const = 0;
  virtual bool RemoveTerm(std::string_view lm_path, std::string_view term) = 0;
  // Makes words of the user's models that still wait for it decodable, within a time limit.
  virtual void RefreshDynamicWords() = 0;

  // Whether the words, in lower case, hold a phrase that the model never offers. Words from the
  // user's personal dictionary are in none, nor, with `allow_user_words`, those from contacts and
  // history.
  //
  // `is_known`, one flag for each word or null, tells which words some language accepts: a word
  // known to another language is in no phrase here; the words known here are added, and those of a
  // phrase taken away.
  virtual bool ContainsBadPhrase(const std::vector<std::string>& words, bool allow_user_words,
                                 std::vector<bool>* is_known) const = 0;

  virtual bool IsWordInMainLm(std::string_view word) const = 0;
  // Whether the main model or one of the user's knows the word.
  virtual bool IsWordInVocabulary(std::string_view word) const = 0;
  // By the user; `lm::kInDictionary` and `lm::kInOtherList` for what he keeps in a list.
  virtual int32_t TimesTyped(std::string_view word) const = 0;
  // Appends the paths of the models that know the term. With `only_when_decoding` none, before the
  // first decode.
  virtual void GetLanguageModelsContainingTerm(std::string_view term, bool only_when_decoding,
                                               std::vector<std::string>* names) = 0;
  // What the word costs in the model; nothing when the model cannot express it.
  virtual std::optional<float> SegmentWord(std::string_view word) = 0;
  virtual LmScores ScoreWithLm(std::string_view context,
                               const std::vector<LmScoreRequest>& requests) = 0;
  // Whether some piece of the word is in no word of the language: it is mistyped rather than new.
  virtual bool GetWordFeatures(std::string_view word) = 0;
  // Whether the text ends with a punctuation mark that may be predicted.
  virtual bool PredictPunctuation(std::string_view text) = 0;

  // Those of the model, defaults without one. They stay until another model is loaded.
  virtual const fst::FstModelParams& GetFstModelParams() const = 0;
  // The values that adaptation starts from.
  virtual DecoderAdaptationParams GetAdaptationParams() const = 0;
  // The costs of touches and of typed text together: what a touch point counts in a literal.
  virtual float GetTotalWeight() const = 0;
  virtual std::string GetSpatialModelVersion() const = 0;
  virtual bool IsMixedSpatialModel() const = 0;
  virtual DecoderDebugStatePerLocale GetDebugState() const = 0;
  virtual FstDecoderPerfStats GetPerfStats() const = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_PERSONALIZED_DECODER_H_
