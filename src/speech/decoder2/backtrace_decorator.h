#ifndef SPEECH_DECODER2_BACKTRACE_DECORATOR_H_
#define SPEECH_DECODER2_BACKTRACE_DECORATOR_H_

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "speech/decoder2/backtrace.h"

namespace speech_decoder {

// Passes everything on to another backtrace, which it owns. Its own lattice beam stays wide, so the
// collections of the search prune no lattice.
class BacktraceDecorator : public Backtrace {
 public:
  explicit BacktraceDecorator(std::unique_ptr<Backtrace> inner) : inner_(std::move(inner)) {}

  void Initialize(const FstSearchParams& params) override { inner_->Initialize(params); }
  void SetLatticeBeam(float beam) override { inner_->SetLatticeBeam(beam); }
  Trace* StartTrace(int32_t state) override { return inner_->StartTrace(state); }
  Trace* Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel, float arc_weight,
                float cost, int32_t frame) override {
    return inner_->Extend(prev, existing, ilabel, olabel, arc_weight, cost, frame);
  }
  void EndFrame() override { inner_->EndFrame(); }
  bool CreateLattice(const std::vector<Trace*>& finals,
                     fst::MutableFst<fst::StdLatticeArc>* lattice) override {
    return inner_->CreateLattice(finals, lattice);
  }
  void MarkActive(Trace* trace) override { inner_->MarkActive(trace); }
  void Sweep(float beam) override { inner_->Sweep(beam); }
  void Clear() override { inner_->Clear(); }
  int32_t NumTraces() const override { return inner_->NumTraces(); }

 private:
  const std::unique_ptr<Backtrace> inner_;
};

// Shows a callback every lattice that was made.
class LatticeNotifyBacktrace : public BacktraceDecorator {
 public:
  using Callback = std::function<void(const fst::Fst<fst::StdLatticeArc>*)>;

  LatticeNotifyBacktrace(std::unique_ptr<Backtrace> inner, Callback callback)
      : BacktraceDecorator(std::move(inner)), callback_(std::move(callback)) {}

  bool CreateLattice(const std::vector<Trace*>& finals,
                     fst::MutableFst<fst::StdLatticeArc>* lattice) override {
    if (!BacktraceDecorator::CreateLattice(finals, lattice)) return false;
    callback_(lattice);
    return true;
  }

 private:
  const Callback callback_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_BACKTRACE_DECORATOR_H_
