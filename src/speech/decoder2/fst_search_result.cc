/*
 * Turns backtraces into segments, lattices and alignments. A trace holds running totals and a link
 * to its predecessor, so CollectSegments walks from the newest trace to the root, takes
 * differences, and reverses the list into time order. Alignments and the intermediate results'
 * paths are built on it, while lattices are left to the backtrace itself.
 */
#include "speech/decoder2/fst_search_result.h"

#include <algorithm>

#include "base/logging.h"

namespace speech_decoder {

// The root trace gives no segment of its own, so a lone root yields an empty list and true. On a
// circle the result is false and the segments gathered until then are kept. The list should come
// in empty, as the reversal covers all of it.
bool CollectSegments(const Trace* trace, std::vector<Segment>* segments) {
  const Trace* half_way = trace;  // met again only in a circle
  bool complete = true;
  for (int steps = 1; complete && trace->prev != nullptr; ++steps) {
    const Trace& prev = *trace->prev;
    const float graph_cost = trace->graph_cost - prev.graph_cost;
    // Going from cost 10 to 16 and graph cost 4 to 6 gives a segment with graph cost 2 and input
    // cost 4.
    segments->push_back({trace->ilabel, trace->olabel, prev.frame, trace->frame,
                         (trace->cost - prev.cost) - graph_cost, graph_cost});
    trace = &prev;
    // half_way moves one link for every two of trace, so on a proper chain it stays behind. If A
    // and B point at each other, both stand on B after the third step and the loop ends.
    if (steps % 2 == 0) half_way = half_way->prev;
    complete = trace != half_way;
  }
  std::reverse(segments->begin(), segments->end());
  return complete;
}

bool FstSearchResult::CreateLattice(fst::MutableFst<fst::StdLatticeArc>* lattice) const {
  CHECK(backtrace_ != nullptr);
  return backtrace_->CreateLattice(tokens_.finals, lattice);
}

bool FstSearchResult::CreateAlignment(speech::Alignment* alignment) const {
  // Without final tokens the alignment is left untouched.
  if (finals().empty()) return false;
  std::vector<Segment> segments;
  // A circle is logged but does not stop the work; the partial path is still used.
  if (!CollectSegments(finals().front(), &segments)) LOG(ERROR) << "cyclic backtrace detected";
  for (const Segment& segment : segments) {
    speech::AlignmentEntry entry;
    entry.start_frame = segment.start_frame;
    entry.end_frame = segment.end_frame;
    entry.input_cost = segment.input_cost;
    entry.graph_cost = segment.graph_cost;
    entry.total_cost = segment.input_cost + segment.graph_cost;
    entry.ilabel = segment.ilabel;
    entry.olabel = segment.olabel;
    alignment->entries.push_back(entry);
    // Totals and entries are added to what the alignment already holds, so it must start empty for
    // the totals to match this path.
    alignment->total_cost += entry.total_cost;
    alignment->input_cost += entry.input_cost;
    alignment->graph_cost += entry.graph_cost;
  }
  return true;
}

std::vector<Segment> FstSearchIntermediateResultIterator::GetSegments() const {
  std::vector<Segment> segments;
  if (!CollectSegments(trace(), &segments)) LOG(ERROR) << "cyclic backtrace detected";
  return segments;
}

std::vector<int32_t> FstSearchIntermediateResultIterator::GetPath(bool input_labels) const {
  std::vector<int32_t> path;
  for (const Segment& segment : GetSegments()) {
    const int32_t label = input_labels ? segment.ilabel : segment.olabel;
    // Label 0 stands for no label, so the path can be shorter than the list of segments.
    if (label != 0) path.push_back(label);
  }
  return path;
}

}  // namespace speech_decoder
