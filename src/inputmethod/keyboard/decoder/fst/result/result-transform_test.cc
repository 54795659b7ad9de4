#include "inputmethod/keyboard/decoder/fst/result/result-transform.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"

namespace keyboard {
namespace decoder {
namespace {

using ::fst::StdArc;
using ::fst::StdLatticeArc;
using ::fst::StdLatticeWeight;
using Lattice = ::fst::VectorFst<StdLatticeArc>;

enum Label { kEpsilon, kHel, kLo, kA, kRho, kBegin, kEnd, kSingleton, kWordEnd, kWord };

class BiseResultTransformTest : public testing::Test {
 protected:
  BiseResultTransformTest() {
    int64_t label = 0;
    for (const char* symbol : {"<epsilon>", "B___hel", "E___lo", "S___a", "[[rho]]", "[[begin]]",
                               "[[end]]", "[[singleton]]", "</w>"}) {
      symbols_.AddSymbol(symbol, label++);
    }
    fst::FstModelParams params;
    params.set_word_terminator_symbol("</w>");
    bise_ = std::make_unique<fst::BiseSymbols>(&symbols_, params);
    symbols_.AddSymbol("word", kWord);  // behind the range of the segments

    // After the end of a word comes its end label. Arcs on purpose not in order.
    ::fst::StdVectorFst transform;
    transform.AddStates(3);
    transform.SetStart(0);
    transform.SetFinal(0);
    transform.AddArc(0, StdArc(kSingleton, kSingleton, 0, 2));
    transform.AddArc(0, StdArc(kBegin, kBegin, 0.5, 1));
    transform.AddArc(1, StdArc(kEnd, kEnd, 0, 2));
    transform.AddArc(2, StdArc(kEpsilon, kWordEnd, 0, 0));
    transform_ = std::make_unique<BiseResultTransform>(&symbols_, bise_.get(), transform, "</w>");
  }

  static Lattice MakePath(const std::vector<int32_t>& labels) {
    Lattice path;
    path.SetStart(path.AddState());
    for (const int32_t label : labels) {
      const int32_t state = path.AddState();
      path.AddArc(state - 1,
                  StdLatticeArc(label, label, StdLatticeWeight(1, 2, state, state + 1), state));
    }
    path.SetFinal(labels.size());
    return path;
  }

  static std::vector<int32_t> Labels(const Lattice& path) {
    std::vector<int32_t> labels;
    for (int32_t state = path.Start(); state >= 0 && path.NumArcs(state) == 1;) {
      const StdLatticeArc arc = ::fst::ArcIterator<Lattice>(path, state).Value();
      labels.push_back(arc.olabel);
      state = arc.nextstate;
    }
    return labels;
  }

  ::fst::SymbolTable symbols_;
  std::unique_ptr<fst::BiseSymbols> bise_;
  std::unique_ptr<BiseResultTransform> transform_;
};

TEST_F(BiseResultTransformTest, PassesLabelsThroughTheirCategories) {
  const struct {
    std::vector<int32_t> path, result;
  } kCases[] = {
      {{kHel, kLo, kA}, {kHel, kLo, kWordEnd, kA, kWordEnd}},
      {{kWord}, {kWord, kWordEnd}},
      {{kLo}, {}},  // no word begins with it
      {{kHel}, {}},
  };
  for (const auto& c : kCases) {
    Lattice out;
    transform_->TransformLattice(MakePath(c.path), &out);
    EXPECT_EQ(Labels(out), c.result);
  }
  Lattice out;
  transform_->TransformLattice(MakePath({kHel, kLo}), &out);
  const StdLatticeWeight weight = ::fst::ArcIterator<Lattice>(out, out.Start()).Value().weight;
  EXPECT_EQ(weight, StdLatticeWeight(1, 2.5));
  EXPECT_EQ(weight.start_frame, 1);
  EXPECT_EQ(weight.end_frame, 2);
}

TEST_F(BiseResultTransformTest, EndsTheWordsInsideAPath) {
  const struct {
    std::vector<int32_t> path, result;
  } kCases[] = {
      {{kHel, kLo}, {kHel, kLo}},
      {{kHel, kLo, kA, kHel}, {kHel, kLo, kWordEnd, kA, kWordEnd, kHel}},
      {{kWord, kA}, {kWord, kWordEnd, kA}},
      {{}, {}},
  };
  for (const auto& c : kCases) {
    Lattice out;
    transform_->TransformPath(MakePath(c.path), &out);
    EXPECT_EQ(Labels(out), c.result);
    EXPECT_EQ(out.Final(c.result.size()), StdLatticeWeight::One());
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
