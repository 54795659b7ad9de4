/*
 * Wraps a search's backtrace so that a callback saves the lattices it is handed as FST files. A
 * file name joins the prefix flag, the host name and values read at the time of writing. A failed
 * write is only logged.
 */
#include <fst/flags.h>
#include <unistd.h>

#include <ctime>
#include <memory>
#include <string>
#include <utility>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "speech/decoder2/backtrace_decorator.h"
#include "speech/decoder2/inspector.h"

DEFINE_string(speech_fst_search_debug_write_lattice_path, "",
              "What the names of the lattice files begin with");

namespace speech_decoder {
namespace {

std::string HostName() {
  char name[1024] = "";
  // The last byte stays zero, so a name cut to fit is still terminated.
  gethostname(name, sizeof(name) - 1);
  return name;
}

// Writes every lattice of the search to a file of its own, for debugging.
class LatticeInspector : public Inspector {
 public:
  LatticeInspector() : host_(HostName()) {
    CHECK(!FLAGS_speech_fst_search_debug_write_lattice_path.empty());
  }

  std::unique_ptr<Backtrace> CreateBacktrace(std::unique_ptr<Backtrace> backtrace) override {
    // The callback holds `this`, so the inspector must outlive the backtrace.
    return std::make_unique<LatticeNotifyBacktrace>(
        std::move(backtrace),
        [this](const fst::Fst<fst::StdLatticeArc>* lattice) { Write(lattice); });
  }

 private:
  void Write(const fst::Fst<fst::StdLatticeArc>* lattice) const {
    CHECK_NOTNULL(lattice);
    // The ids tell processes and threads apart; processor time helps to separate lattices written
    // within the same second.
    const std::string name =
        absl::StrCat(FLAGS_speech_fst_search_debug_write_lattice_path, host_, "_", getpid(), "_",
                     gettid(), "_", time(nullptr), "_", clock(), "_lattice.fst");
    if (lattice->Write(name)) {
      LOG(INFO) << "Wrote lattice to " << name;
    } else {
      LOG(ERROR) << "Error writing to " << name;
    }
  }

  const std::string host_;
};

const bool kRegistered =
    InspectorRegistry::Get().RegisterClass<LatticeInspector>("LatticeInspector");

}  // namespace
}  // namespace speech_decoder
