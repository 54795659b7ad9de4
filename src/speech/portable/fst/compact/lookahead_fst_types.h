/*
 * Ties a stored form of an inner FST and a form of reachability data to the type name that their
 * files carry. OLabelLookAheadFst takes the three as template arguments, so an alias below
 * describes one file format in full: with another part in it, files of that name no longer match.
 * CompressedFst is the common base of the inner FSTs with packed elements. There the compactor
 * decides what an element holds, and the store decides how the elements lie in memory.
 */
#ifndef SPEECH_PORTABLE_FST_COMPACT_LOOKAHEAD_FST_TYPES_H_
#define SPEECH_PORTABLE_FST_COMPACT_LOOKAHEAD_FST_TYPES_H_

#include <fst/cache.h>
#include <fst/compact-fst.h>
#include <fst/const-fst.h>

#include <cstdint>

#include "speech/portable/fst/compact/compact_label_reachable.h"
#include "speech/portable/fst/compact/compressed_label_reachable.h"
#include "speech/portable/fst/compact/compressed_store.h"
#include "speech/portable/fst/compact/low_order_compactor.h"
#include "speech/portable/fst/compact/shrunk_array_fst_data.h"
#include "speech/portable/fst/compact/unweighted_unsigned_compactor.h"
#include "speech/portable/fst/compact_olabel_lookahead_fst.h"

namespace speech {

// The lookahead FSTs of lexicons, by the names that their files have. They differ in how arcs and
// reachability data are stored. Only compact_olabel_lookahead can be built from an FST; the others
// come from files.

inline constexpr char kStdCompactConstOLabelLookAheadFstType[] = "compact_const_olabel_lookahead";
// `inline` gives the array one address in the whole program. The array is a template argument
// below, so each source file that includes this header gets the same FST type.
inline constexpr char kStdConstOLabelLookAheadFstType[] = "const_olabel_lookahead";
// The first word is the inner FST, a StdConstFst, and the second is the data,
// CompactLabelReachableData.
inline constexpr char kStdConstCompactOLabelLookAheadFstType[] = "const_compact_olabel_lookahead";
// Here the inner FST is a StdCompactUnweightedFst; the data are as in
// const_compact_olabel_lookahead.
inline constexpr char kStdCompactConstCompactOLabelLookAheadFstType[] =
    "compact_const_compact_olabel_lookahead";
// The digits are the field sizes of LowOrder2122Compactor in bytes: input label 2, output label 1,
// weight 2, state 2.
inline constexpr char kStdLowOrder2122ConstCompactOLabelLookAheadFstType[] =
    "low_order_2122_const_compact_olabel_lookahead";
// The name does not tell the element type: it is that of LowOrder2224Compactor, with 32-bit
// states.
inline constexpr char kShortMonotoneShrunkCompressedOLabelLookAheadFstType[] =
    "monotone_shrunk_compressed_olabel_lookahead";
// Only this string begins with "short_"; the other constants with Short in their names leave it
// out of the string. In spite of "const", the data are CompactLabelReachableData.
inline constexpr char kShortUnweightedShrunkConstOLabelLookAheadFstType[] =
    "short_unweighted_shrunk_const_olabel_lookahead";
// Shares its inner FST type with the next name; the two differ only in the reachability data,
// which are CompressedLabelReachableData here.
inline constexpr char kShortUnweightedMonotoneShrunkCompressedOLabelLookAheadFstType[] =
    "unweighted_monotone_shrunk_compressed_olabel_lookahead";
// "const" means CompactLabelReachableData here too, not ConstLabelReachableData.
inline constexpr char kShortUnweightedMonotoneShrunkConstOLabelLookAheadFstType[] =
    "unweighted_monotone_shrunk_const_olabel_lookahead";

// An FST whose elements are packed. Decoding takes time: expanded states are cached by hash.
template <typename ArcCompactor, template <typename> typename Store = CompressedStore>
using CompressedFst =
    fst::CompactArcFst<fst::StdArc, ArcCompactor, uint32_t, Store<typename ArcCompactor::Element>,
                       fst::GCCacheStore<fst::FirstCacheStore<fst::HashCacheStore<
                           fst::CacheState<fst::StdArc, fst::PoolAllocator<fst::StdArc>>>>>>;

using LowOrder2122Fst = fst::CompactArcFst<fst::StdArc, fst::LowOrder2122Compactor, uint32_t>;
using LowOrder2224CompressedFst = CompressedFst<fst::LowOrder2224Compactor>;
using LowOrder4424CompressedFst = CompressedFst<fst::LowOrder4424Compactor>;
using UnweightedCompressedFst = CompressedFst<UnweightedUnsignedCompactor>;
using UnweightedShrunkFst = CompressedFst<UnweightedUnsignedCompactor, fst::ShrunkArrayFstData>;

using StdCompactConstOLabelLookAheadFst =
    OLabelLookAheadFst<fst::StdCompactUnweightedFst, ConstLabelReachableData,
                       kStdCompactConstOLabelLookAheadFstType>;
using StdConstOLabelLookAheadFst =
    OLabelLookAheadFst<fst::StdConstFst, ConstLabelReachableData, kStdConstOLabelLookAheadFstType>;
using StdConstCompactOLabelLookAheadFst =
    OLabelLookAheadFst<fst::StdConstFst, CompactLabelReachableData,
                       kStdConstCompactOLabelLookAheadFstType>;
using StdCompactConstCompactOLabelLookAheadFst =
    OLabelLookAheadFst<fst::StdCompactUnweightedFst, CompactLabelReachableData,
                       kStdCompactConstCompactOLabelLookAheadFstType>;
using StdLowOrder2122ConstCompactOLabelLookAheadFst =
    OLabelLookAheadFst<LowOrder2122Fst, CompactLabelReachableData,
                       kStdLowOrder2122ConstCompactOLabelLookAheadFstType>;
using ShortMonotoneShrunkCompressedOLabelLookAheadFst =
    OLabelLookAheadFst<LowOrder2224CompressedFst, CompressedLabelReachableData,
                       kShortMonotoneShrunkCompressedOLabelLookAheadFstType>;
using ShortUnweightedShrunkConstOLabelLookAheadFst =
    OLabelLookAheadFst<UnweightedShrunkFst, CompactLabelReachableData,
                       kShortUnweightedShrunkConstOLabelLookAheadFstType>;
using ShortUnweightedMonotoneShrunkCompressedOLabelLookAheadFst =
    OLabelLookAheadFst<UnweightedCompressedFst, CompressedLabelReachableData,
                       kShortUnweightedMonotoneShrunkCompressedOLabelLookAheadFstType>;
using ShortUnweightedMonotoneShrunkConstOLabelLookAheadFst =
    OLabelLookAheadFst<UnweightedCompressedFst, CompactLabelReachableData,
                       kShortUnweightedMonotoneShrunkConstOLabelLookAheadFstType>;

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_LOOKAHEAD_FST_TYPES_H_
