// The hardware estimates the phase at each sample as a ratio: the difference between the two half-pupil images over the
// picture's gradient. This stage sorts the estimates of a tile into 14 bins by sign and size, takes a least-squares
// phase in each bin, and averages the bins by their weight. Where the bins lean to one side, that side counts more,
// because noise pulls large phases towards zero. Flat samples instead compare phase pixels with whole ones; stray light
// upsets that ratio, so its distribution measures flare.

#ifdef __ARM_NEON
#include <arm_neon.h>
#endif

#include <cmath>
#include <cstdlib>
#include <type_traits>

#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/PDAF/PixelEngine/Stages.h"

namespace PDAF::PixelEngine {
namespace {

constexpr int kClasses = kPhaseBins / 2, kLastNearClass = 5;
constexpr int kBinWeights[kPhaseBins] = {4, 4, 3, 2, 1, 1, 1, 1, 1, 1, 2, 3, 4, 4};
// How much of a bin counts for the negative side; the rest counts for the positive one. The bins
// run from the most negative phase to the most positive, as in a BinSummary, not as in a tile's
// record. Of 80 samples in bin 8, 20 count as negative and 60 as positive.
constexpr float kNegativeShare[kPhaseBins] = {1, 1, 1, 1, 1, 1, 0.75, 0.5, 0.25, 0.125, 0, 0, 0, 0};

// What one sample adds: its count, magnitude and phase to a bin, or its whole and half pixel's value to its kind's slot
// if it only takes part in the gain's sums. The last word, the whole pixel's value, is summed over all slots. One
// vector addition adds all.
struct alignas(8) Share {
  std::uint16_t count, magnitude, phase, whole;
};
using SlotSums [[gnu::vector_size(16)]] = std::uint32_t;
constexpr int kKindSlots = kPhaseBins, kNoSlot = kKindSlots + kKinds, kSlots = kNoSlot + 1;

// What is added to a tile's record. The narrow sums hold this many samples.
struct Sums {
  // A share's words are below 2^16, so this many sum to at most 65536 * 65535, which still fits 32
  // bits.
  static constexpr std::uint32_t kSamplesMax = 1 << 16;

  void AddTo(TileStatistics& tile) const {
    for (int i = 0; i < kPhaseBins; ++i) {
      tile.bins[i].count += slots[i][0];
      tile.bins[i].magnitude += slots[i][1];
      tile.bins[i].phase += slots[i][2];
    }
    for (int i = 0; i < kKinds; ++i) {
      tile.kinds[i].count += slots[kKindSlots + i][0];
      tile.kinds[i].whole += slots[kKindSlots + i][1];
      tile.kinds[i].half += slots[kKindSlots + i][2];
    }
    for (const SlotSums& slot : slots) tile.sum += slot[3];
    tile.count += count;
    tile.squares += squares;
  }

  SlotSums slots[kSlots];
  std::uint32_t count;
  std::uint64_t squares;
};

// Eight samples at a time, in one vector register.
constexpr int kLanes = 8;
using Words [[gnu::vector_size(2 * kLanes)]] = std::uint16_t;
using SignedWords [[gnu::vector_size(2 * kLanes)]] = std::int16_t;
using WideWords [[gnu::vector_size(4 * kLanes)]] = std::uint32_t;

[[gnu::always_inline]] inline Words All(std::uint16_t value) { return value + Words{}; }

// The product of two fractions below one, where 2^15 is one.
[[gnu::always_inline]] inline Words Product(Words a, Words b) {
#ifdef __ARM_NEON  // has an instruction for it
  // Doubles the product and keeps its upper half, which equals the shift by 15 below: 16384 times
  // 16384 gives 8192. Both operands must be below 2^15, as the instruction reads them as signed.
  return reinterpret_cast<Words>(vqdmulhq_s16(reinterpret_cast<int16x8_t>(a), reinterpret_cast<int16x8_t>(b)));
#else
  return __builtin_convertvector(__builtin_convertvector(a, WideWords) * __builtin_convertvector(b, WideWords) >> 15,
                                 Words);
#endif
}

[[gnu::always_inline]] inline Words Size(SignedWords value) {
  return reinterpret_cast<Words>(value < 0 ? -value : value);
}

// Multiplies by a power of two, which may be below 1, and limits the result to 15 bits.
class BinShift {
 public:
  explicit BinShift(int shift)
      : largest_(kUnity >> Clamp(shift, 0, 15)), up_(Clamp(shift, 0, 15)), down_(Clamp(-shift, 0, 15)) {}

  [[gnu::always_inline]] Words operator()(Words value) const {
    // Values are limited before the shift, so that no bits are lost at the top. For a shift of 3
    // the limit is 4096: 1000 gives 8000, but 5000 becomes 4096, then 32768, and at last 32767. A
    // shift of -2 turns 1000 into 250.
    const Words shifted = (value < largest_ ? value : All(largest_)) << up_ >> down_;
    return shifted < kUnity ? shifted : All(kUnity - 1);
  }

 private:
  static constexpr std::uint16_t kUnity = 1 << 15;

  const std::uint16_t largest_, up_, down_;
};

// Evaluates a tile's samples: eight at a time, without a branch, and in 16 bits wherever the values fit. Only the
// shares are then added one by one.
template <bool kHasFpc>
class TileSampler {
 public:
  TileSampler(BinShift shift, TileStatistics& tile) : shift_(shift), tile_(tile) {}
  // The last sums reach the tile only here, so its record is complete once the sampler is gone.
  ~TileSampler() { sums_.AddTo(tile_); }

  void Add(const PhasePlanes::Run& run, int first, int end) {
    // Empties the narrow sums before a run that would overfill them. One run alone fits, since a
    // row has at most 32767 cells of two samples.
    if (sums_.count + (end - first) > Sums::kSamplesMax) {
      sums_.AddTo(tile_);
      sums_ = {};
    }
    sums_.count += end - first;

    const BinShift shift = shift_;
    const int firstKind = run.KindAt(first);
    int next = first;
    for (; next + kLanes <= end; next += kLanes) {
      SharesFind(run, next, firstKind, shift);
      SharesAdd(0);
    }
    if (next >= end) return;
    // The rest is evaluated once more with the samples before it, or else as a padded copy.
    const int known = kLanes - (end - next);
    // For a run of 13 samples the last group is 5 to 12, whose first three lanes have been added
    // already. A run of 5 is copied to lanes 3 to 7 instead, since the words before it may lie
    // outside the plane.
    if (end - first >= kLanes) {
      SharesFind(run, end - kLanes, run.KindAt(end - kLanes), shift);
    } else {
      std::uint16_t afe[PhasePlanes::AfeWords(false) * kLanes] = {};
      FpcRecord fpc[kLanes] = {};
      constexpr int kWords = PhasePlanes::AfeWords(kHasFpc);
      std::copy_n(run.afe + kWords * next, kWords * (end - next), afe + kWords * known);
      if (kHasFpc) std::copy_n(run.fpc + next, end - next, fpc + known);
      // The kind belongs to the index that lane 0 would have. That index may be negative, but its
      // lowest bit is still the right one.
      SharesFind({afe, fpc, 0, run.kindMask}, 0, run.KindAt(next - known), shift);
    }
    // The sum of squares runs over all lanes, so the known ones must add 0 there; the shares
    // simply start after them.
    for (int i = 0; i < known; ++i) wholes_[i] = 0;
    SharesAdd(known);
  }

 private:
  struct Samples {
    SignedWords phase, magnitude;  // as the hardware packs them
    Words weight, half, whole, kind;
  };

  [[gnu::always_inline]] static Samples Load(const PhasePlanes::Run& run, int first, std::uint16_t firstKind) {
    const std::uint16_t kindMask = run.kindMask;
    const std::uint16_t* const afe = run.afe + PhasePlanes::AfeWords(kHasFpc) * first;
    const FpcRecord* const fpc = kHasFpc ? run.fpc + first : nullptr;
    Samples samples;
#pragma GCC ivdep  // The planes lie elsewhere.
    for (int i = 0; i < kLanes; ++i) {
      const Sample sample = PhasePlanes::Run::SampleOf<kHasFpc>(afe, fpc, i, firstKind ^ (i & kindMask));
      samples.phase[i] = sample.afe.phase;
      samples.magnitude[i] = sample.afe.magnitude;
      samples.weight[i] = sample.afe.weight;
      samples.half[i] = sample.values.half >> (kHasFpc ? 4 : 0);
      samples.whole[i] = sample.values.whole >> (kHasFpc ? 4 : 0);
      samples.kind[i] = sample.kind;
    }
    return samples;
  }

  [[gnu::always_inline]] void SharesFind(const PhasePlanes::Run& run, int first, int firstKind, BinShift shift) {
    const Samples in = Load(run, first, firstKind);
    const Words rawPhase = reinterpret_cast<Words>(in.phase);
    const Words magnitudeClass = reinterpret_cast<Words>(in.magnitude) & 7;
    const auto far = magnitudeClass > All(kLastNearClass);
    // Sizes are cut to 12 bits and multiplied by 8, so that they stay below 2^15 as Product
    // requires; a size of 4096 becomes 0. Comparisons give -1 in a true lane, so the next line
    // halves the magnitude of far samples.
    const Words phase = (Size(in.phase >> 3) & 0xFFF) * 8;
    const Words magnitude = (Size(in.magnitude >> 3) & 0xFFF) * 8 >> reinterpret_cast<Words>(-far);
    const Words count = (in.weight & 15) + 1;
    // The weight already holds the magnitude once. The sums below are therefore of weight times
    // magnitude squared and of weight times magnitude times phase, and their quotient is the
    // least-squares phase. The first factor is at most 8 * 4095 = 32760. An estimate from a single
    // sample has a factor of 0 and adds no more than its count to its bin.
    const Words weight = shift(Product((count >> 1) * (in.weight >> 4), magnitude));
    // Opposite signs give bins 0 to 6, equal signs 7 to 13. Eight classes share seven bins, as the
    // far ones move down by one: class 7 with equal signs lands in 7 - 1 + 7 = 13, and classes 5
    // and 6 meet in one bin.
    const Words bin =
        magnitudeClass + reinterpret_cast<Words>(far) + ((in.magnitude ^ in.phase) < 0 ? Words{} : All(kClasses));

    constexpr std::uint16_t kNearToo = AfeRecord::kSumsOnly | AfeRecord::kSumsOnlyIfNear;
    const auto sumsOnly = (rawPhase & (far ? All(AfeRecord::kSumsOnly) : All(kNearToo))) != 0;
    const auto totalsOnly = (rawPhase & All(AfeRecord::kTotalsOnly)) != 0;
    wholes_ = in.whole;
    // A sample marked for the totals goes to the spare slot even if it is also marked for the
    // gain's sums. Of that slot, AddTo reads just the last word.
    slots_ = (totalsOnly ? All(kNoSlot) : sumsOnly ? All(kKindSlots) + in.kind : bin) * All(sizeof(SlotSums));
    const Words counts = sumsOnly ? All(1) : count;
    const Words magnitudes = sumsOnly ? in.whole : Product(weight, magnitude);
    const Words phases = sumsOnly ? in.half : Product(weight, phase);
    for (int i = 0; i < kLanes; ++i) shares_[i] = {counts[i], magnitudes[i], phases[i], in.whole[i]};
  }

  [[gnu::always_inline]] void SharesAdd(int first) {
    // With an FPC plane the values have 12 bits.
    std::conditional_t<kHasFpc, std::uint32_t, std::uint64_t> squares = 0;
    for (int i = 0; i < kLanes; ++i) squares += std::uint32_t{wholes_[i]} * wholes_[i];
    sums_.squares += squares;
#pragma GCC unroll 8
    for (int i = first; i < kLanes; ++i) {
      const Share& share = shares_[i];
      Slot(slots_[i]) += SlotSums{share.count, share.magnitude, share.phase, share.whole};
    }
  }

  SlotSums& Slot(std::uint16_t offset) {
    return *reinterpret_cast<SlotSums*>(reinterpret_cast<std::uint8_t*>(sums_.slots) + offset);
  }

  Sums sums_ = {};
  Words wholes_, slots_;  // the slots as offsets in bytes, which saves an instruction for each sample
  alignas(16) Share shares_[kLanes];
  const BinShift shift_;
  TileStatistics& tile_;
};

struct Range {
  int first, end;
};

// Adds the samples of a rectangle of cells, which lie in one tile.
template <bool kHasFpc>
void TileAdd(const PhasePlanes& planes, int window, Range columns, Range rows, BinShift shift, TileStatistics& tile) {
  const PatternRows& pattern = planes.Pattern();
  // A tile outside this window can have a reversed column range, whose negative length would spoil
  // the count.
  if (columns.first >= columns.end) return;
  TileSampler<kHasFpc> sampler(shift, tile);
  for (int row = rows.first; row < rows.end; ++row)
    for (int patternRow = 0; patternRow < pattern.count; ++patternRow) {
      const int perCell = pattern.rows[patternRow].samplesPerCell;
      sampler.Add(planes.RunAt(window, row, patternRow), columns.first * perCell, columns.end * perCell);
    }
}

// A tile with strong phases needs less variance to count as textured.
bool IsTextured(const StatisticsTuning& tuning, const TileStatistics& tile, const BinSummary& summary) {
  constexpr int kNoLimit = -1;
  if (tile.count == 0 || tile.sum == 0) return false;
  std::int64_t count = 0, weight = 0;
  for (int bin = 0; bin < kPhaseBins; ++bin) {
    count += summary.count[bin];
    weight += std::int64_t{kBinWeights[bin]} * summary.magnitude[bin];
  }
  const std::int64_t spread = 16 * weight / std::max<std::int64_t>(count, 1);
  const auto* level = tuning.texture;
  while (level < std::end(tuning.texture) - 1 && level->spreadLimit != kNoLimit && spread >= level->spreadLimit)
    ++level;
  const double sumSquared = static_cast<double>(tile.sum) * tile.sum;
  // Compares the variance over the squared mean, in ten-thousandths. Samples of 90 and 110 have a
  // sum of 200 and squares of 20200, which gives (20200 * 2 - 40000) * 10000 / 40000 = 100.
  // Doubles hold products that could pass 64 bits.
  return Saturate<std::int64_t>((static_cast<double>(tile.squares) * tile.count - sumSquared) * 10000 / sumSquared) >
         level->variance;
}

// Brings the bins to one scale, and refers their phases to the sensor's phase offset.
void Summarise(const Context& context, const TileStatistics& tile, BinSummary& summary, GainRecord& gains) {
  constexpr struct {
    int scale, phase;
  } kExponents[kClasses] = {{6, 2}, {6, 2}, {6, 2}, {4, 3}, {2, 4}, {0, 5}, {0, 5}};
  const std::int64_t offset = Saturate<std::int32_t>(context.phaseOffset * 4096);
  summary = {};
  for (int bin = 0; bin < kPhaseBins; ++bin) {
    const bool positive = bin >= kClasses;
    // In the tile's record both signs count up from class 0. Here the negative half is turned
    // round, so that bin 0 takes class 6 and bin 6 takes class 0, and the phases rise from one end
    // to the other.
    const int magnitudeClass = positive ? bin - kClasses : kClasses - 1 - bin;
    const auto& sums = tile.bins[positive ? bin : magnitudeClass];
    const auto [scale, phaseScale] = kExponents[magnitudeClass];
    const std::int64_t rawMagnitude = sums.magnitude, rawPhase = sums.phase << phaseScale;
    const std::int64_t magnitude = rawMagnitude << scale;
    // Subtracting the offset times the magnitude lowers the quotient by the offset. The offset has
    // 12 fraction bits: 0.25 is 1024, and a magnitude of 4096 takes (4096 * 1024 + 2048) >> 12 =
    // 1024 from the phase. The scale applies to both sums, so it cancels in the quotient and only
    // makes the bins' magnitudes comparable.
    const std::int64_t phase = ((positive ? rawPhase : -rawPhase) - ((rawMagnitude * offset + 2048) >> 12)) << scale;
    summary.magnitude[bin] = Saturate<std::uint32_t>(Quotient<float>(magnitude, context.statistics.magnitudeDivisor));
    if (summary.magnitude[bin] == 0) continue;
    summary.count[bin] = sums.count;
    // The quotient is taken with 8 fraction bits: a phase of 300 over a magnitude of 1200 gives
    // 64, and with a gain of 40 a defocus of 10.
    summary.defocus[bin] = RoundAway(context.DefocusGain() * (phase * 256 / magnitude) / 256);
  }
  // Has to follow the loop, as the test reads the counts and magnitudes found there.
  summary.textured = IsTextured(context.statistics, tile, summary);
  for (int kind = 0; kind < kKinds; ++kind) {
    gains.count[kind] = tile.kinds[kind].count;
    gains.whole[kind] = tile.kinds[kind].whole;
    gains.half[kind] = tile.kinds[kind].half;
  }
}

// A rectangle of tiles that share one result.
struct Block {
  int first, across, down, stride;

  void ForTiles(auto visit) const {
    for (int y = 0; y < down; ++y)
      for (int x = 0; x < across; ++x) visit(first + y * stride + x);
  }
};

BinSummary Combined(const Context& context, const Block& block) {
  BinSummary total = {};
  std::int64_t moments[kPhaseBins] = {};
  block.ForTiles([&](int tile) {
    const BinSummary& summary = context.summaries[tile];
    if (!summary.textured) return;
    ++total.textured;
    for (int bin = 0; bin < kPhaseBins; ++bin) {
      total.count[bin] += summary.count[bin];
      total.magnitude[bin] = Saturate<std::uint32_t>(std::uint64_t{total.magnitude[bin]} + summary.magnitude[bin]);
      moments[bin] += std::int64_t{summary.magnitude[bin]} * summary.defocus[bin];
    }
  });
  for (int bin = 0; bin < kPhaseBins; ++bin) {
    const std::int64_t magnitude = total.magnitude[bin];
    // The mean is weighted by magnitude. Half the divisor is added with the sum's sign, so that
    // both signs round alike. A defocus of 4 at magnitude 10 and one of 8 at 30 give (280 + 20) /
    // 40 = 7.
    total.defocus[bin] = Quotient(moments[bin] + (moments[bin] < 0 ? -magnitude : magnitude) / 2, magnitude);
  }
  return total;
}

float BlockGainError(const Context& context, const Block& block) {
  GainRecord total = {};
  // The sums come first and the quotient last, so that tiles with too few samples for an error of
  // their own still count. Unlike in Combined, tiles without texture are included.
  block.ForTiles([&](int tile) {
    for (int kind = 0; kind < kKinds; ++kind) {
      total.count[kind] += context.gains[tile].count[kind];
      total.whole[kind] += context.gains[tile].whole[kind];
      total.half[kind] += context.gains[tile].half[kind];
    }
  });
  return GainError(context.geometry.pattern, total);
}

// Noise alone gives a weight that grows with the root of the count, and a phase near zero.
bool IsTooWeak(const Context& context, const StatisticsTuning::WeightTest& test, const Result& result) {
  constexpr CurvePoint kWeightPerRoot[] = {{8, 40}, {16, 20}, {32, 10}};
  if (!test.on) return false;
  const std::uint32_t count = result.count / std::max(test.countDivisor, 1u);
  const float perRoot =
      EstimateCurve(kWeightPerRoot, std::abs(result.defocus + context.phaseOffset * context.DefocusGain() / 2));
  // At 20 per root, a count of 400 gives a noise weight of 20 * 20 = 400. The test's scale has 8
  // fraction bits, so 128 rejects weights below 200.
  const std::uint64_t noise = Saturate<std::uint32_t>(perRoot * std::sqrt(static_cast<float>(count)) + 0.5f);
  return result.confidence < noise * test.weightScale >> 8 ||
         (result.confidence < test.weightEnough && count < test.countEnough);
}

Result ResultOf(const Context& context, int pass, const Block& block) {
  constexpr int kFarBeyond16 = -1024;
  const StatisticsTuning& tuning = context.statistics;
  const HistogramResult& histogram = context.output.histograms[pass][block.first];
  Result result = {
      histogram.count, histogram.weight, histogram.defocus16 / 16.0f, BlockGainError(context, block), 0, 0};
  const float target = result.defocus + context.output.lensPosition;
  const float gainErrorLimit = context.output.flare.level
                                   ? std::min(tuning.gainErrorLimit, tuning.gainErrorLimitWithFlare)
                                   : tuning.gainErrorLimit;
  if (tuning.textureTest && !histogram.textured) result.flags |= Result::kNoTexture;
  if (tuning.rangeTest &&
      (target >= tuning.highestTarget || (histogram.defocus16 >= kFarBeyond16 && target <= tuning.lowestTarget)))
    result.flags |= Result::kOutOfRange;
  if (IsTooWeak(context, tuning.weightTest[pass], result)) result.flags |= Result::kTooWeak;
  if (tuning.gainErrorTest && result.gainError >= gainErrorLimit) result.flags |= Result::kGainError;
  // Valid means that no test has failed, so this must come before the pass is marked.
  if (result.flags == 0) result.flags = Result::kValid;
  if (pass == 1) result.flags |= Result::kSecondPass;
  return result;
}

// Decides whether a tile keeps its result when a block offers another. Rejections for texture or
// gain stay unless the tuning lets blocks replace them; other invalid results give way. With an
// equal defocus, or a rule that is neither of the two named here, the held result stays.
bool Keeps(const StatisticsTuning& tuning, const Result& held, const Result& offered) {
  if (held.flags & (Result::kNoTexture | Result::kGainError) && !tuning.blocksReplaceRejected) return true;
  if (!held.IsValid()) return false;
  if (tuning.mergeRule == kKeepLarger) return held.defocus >= offered.defocus;
  return tuning.mergeRule != kKeepSmaller || held.defocus <= offered.defocus;
}

// Blocks of more than one tile overlap: there is one at every position.
void PassRun(Context& context, int pass) {
  const Geometry& geometry = context.geometry;
  const StatisticsTuning& tuning = context.statistics;
  const std::uint32_t size = tuning.blockSize[pass];
  // A size of 0, or one taller than the grid, turns the pass off. A grid that is merely too narrow
  // gets narrower blocks.
  if (size < 1 || size > geometry.tilesDown || geometry.tilesAcross == 0) return;
  Block block = {0, std::min<int>(size, geometry.tilesAcross), static_cast<int>(size), geometry.tilesAcross};
  for (int row = 0; row + block.down <= geometry.tilesDown; ++row) {
    for (int column = 0; column + block.across <= geometry.tilesAcross; ++column) {
      block.first = row * block.stride + column;
      context.output.histograms[pass][block.first] = EstimateTileDefocus(
          size == 1 ? context.summaries[block.first] : Combined(context, block), tuning.mixingStrength);
      const Result result = ResultOf(context, pass, block);
      // A single tile's result is stored with its flags even if it was rejected. A larger block's
      // is dropped here unless a gain error is its only fault. With blocks of 2 by 2, a tile
      // inside the grid gets up to four offers, which are merged one after the other.
      if (size > 1 && result.flags & (Result::kNoTexture | Result::kOutOfRange | Result::kTooWeak)) continue;
      block.ForTiles([&](int tile) {
        Result& held = context.output.tiles[tile].results[TileResult::kHistogram];
        if (size == 1 || !Keeps(tuning, held, result)) held = result;
      });
    }
  }
}

}  // namespace

void AccumulateStats(const PhasePlanes& planes, Context& context) {
  const Geometry& geometry = context.geometry;
  const int width = Saturate<std::int16_t>(geometry.tileWidth), height = Saturate<std::int16_t>(geometry.tileHeight);
  // Cleared before the early return, so that sums of an earlier frame are not evaluated again.
  std::fill_n(context.accumulators, geometry.Tiles(), TileStatistics{});
  if (width == 0 || height == 0) return;
  const auto tileAdd = planes.HasFpc() ? TileAdd<true> : TileAdd<false>;
  for (int window = 0; window < kInputWindows; ++window) {
    const int before = window ? planes.Columns(0) : 0;
    for (int tile = 0; tile < geometry.Tiles(); ++tile) {
      // Columns are relative to the window. With tiles 40 wide and 100 columns in the first
      // window, tile column 2 takes 80 to 99 there. In the second it starts at -20 and takes 0 to
      // 19, and both add to the same record.
      const int column = tile % geometry.tilesAcross * width - before, row = tile / geometry.tilesAcross * height;
      tileAdd(planes, window, {std::max(column, 0), std::min(column + width, planes.Columns(window))},
              {row, std::min(row + height, planes.Rows(window))}, BinShift(context.statistics.binShift),
              context.accumulators[tile]);
    }
  }
}

HistogramResult EstimateTileDefocus(const BinSummary& summary, float mixingStrength) {
  constexpr int kMixingFrom16 = 160, kMixingFull16 = 320;
  float negative = 0, positive = 0;
  for (int bin = 0; bin < kPhaseBins; ++bin) {
    negative += summary.count[bin] * kNegativeShare[bin];
    positive += summary.count[bin] * (1 - kNegativeShare[bin]);
  }
  // Lies between -1 and 1, and is 0 when the sides are equal: a negative side of 75 against 100
  // gives 0.25, and one of 100 against 40 gives -0.6.
  const float lean = negative > positive ? positive / negative - 1 : 1 - negative / (positive == 0 ? 1 : positive);
  // A lean of up to 0.2 has no effect, and from 0.6 on it has its full one. A mixing of 0.5 gives
  // each bin the same share. A lean of 0.4 at strength 1 gives (1 + 0.5) / 2 = 0.75, which favours
  // the positive bins.
  const float mixing = (1 + std::copysign(Clamp((std::abs(lean) - 0.2f) / 0.4f, 0, 1), lean) * mixingStrength) / 2;

  // The outermost bins hold what is out of the hardware's range.
  std::int64_t count = 0, weights = 0, moment = 0, mixedWeights = 0, mixedMoment = 0;
  for (int bin = 1; bin < kPhaseBins - 1; ++bin) {
    // Bins with few samples are damped: 256 samples give half the factor of 1024, beyond which it
    // stays at 1.
    const float weight =
        std::min(std::sqrt(summary.count[bin] / 1024.0f), 1.0f) * summary.magnitude[bin] * kBinWeights[bin];
    const float share = (1 - mixing) * kNegativeShare[bin] + mixing * (1 - kNegativeShare[bin]);
    const std::int64_t plain = Saturate<std::uint32_t>(weight), mixed = Saturate<std::uint32_t>(weight * share);
    count += summary.count[bin];
    weights += plain;
    moment += plain * summary.defocus[bin];
    mixedWeights += mixed;
    mixedMoment += mixed * summary.defocus[bin];
  }
  if (weights == 0) return {0, 0, 0, summary.textured};

  const std::int64_t plain = 16 * moment / weights, mixed = Quotient(16 * mixedMoment, mixedWeights);
  // A small defocus takes the plain mean and a large one the mixed mean, with a blend in between.
  // For a plain mean of 200 sixteenths and a mixed one of 240, the share is 1024 * 80 / 160 = 512
  // and the result 220.
  const std::int64_t share = Clamp(1024 * (std::abs(mixed) - kMixingFrom16) / (kMixingFull16 - kMixingFrom16), 0, 1024);
  return {Saturate<std::uint32_t>((count + 8) >> 4), Saturate<std::uint32_t>(weights),
          Saturate<std::int32_t>((share * mixed + (1024 - share) * plain) >> 10), summary.textured};
}

float GainError(std::uint32_t pattern, const GainRecord& record) {
  constexpr std::uint32_t kLeastCount = 65;
  constexpr unsigned kKindsUsed[kPixelPatterns] = {0b0011, 0b1111, 0b0001, 0b1111, 0b1010};
  float error = -1;
  // The pattern is checked before the mask is read, so an unknown one gives -1. Otherwise the
  // largest error among the usable kinds wins: a whole sum of 1100 over a half sum of 1000 is an
  // error of 0.1.
  for (int kind = 0; kind < kKinds && pattern < kPixelPatterns; ++kind) {
    if (!(kKindsUsed[pattern] >> kind & 1) || record.count[kind] < kLeastCount || !record.whole[kind] ||
        !record.half[kind])
      continue;
    error = std::max(error, std::abs(static_cast<float>(record.whole[kind]) / record.half[kind] - 1));
  }
  return error;
}

void FlareEvaluate(const FlareTuning& tuning, Output::Flare& flare) {
  // Sorting in place loses the errors' order by tile. A percentile's index is rounded and kept to
  // the last entry: 25 percent of 10 errors gives (250 + 50) / 100 = 3. Without errors the
  // percentiles are left as they are.
  std::sort(flare.gainErrors, flare.gainErrors + flare.count);
  for (int i = 0; i < kPercentiles && flare.count; ++i)
    flare.percentiles[i] =
        flare.gainErrors[std::min((tuning.percentages[i] * flare.count + 50) / 100, flare.count - 1)];
  const auto reached = [](float threshold, float percentile) { return threshold >= 0 && threshold <= percentile; };
  flare.level = 0;
  // The level is the number of leading levels whose thresholds are all reached. A negative
  // threshold counts as not reached, so it bars its own level and those after it.
  while (flare.level < kFlareLevels && std::ranges::equal(tuning.thresholds[flare.level], flare.percentiles, reached))
    ++flare.level;
}

void StatisticsEvaluate(Context& context) {
  Output& output = context.output;
  const int kinds = RowsOfPattern(context.geometry.pattern).kinds;
  // The tiles are all summarised before the passes, since a block reads several of them. The flare
  // also comes first, because its level decides which gain error limit a result has to meet.
  for (int tile = 0; tile < context.geometry.Tiles(); ++tile) {
    GainRecord& gains = context.gains[tile];
    Summarise(context, context.accumulators[tile], context.summaries[tile], gains);
    std::copy_n(gains.count, kinds, output.gains[tile].count);
    std::copy_n(gains.whole, kinds, output.gains[tile].whole);
    std::copy_n(gains.half, kinds, output.gains[tile].half);
    if (context.flare.on) output.flare.Append(GainError(context.geometry.pattern, gains));
  }
  std::ranges::copy(context.flare.percentages, output.flare.percentages);
  if (context.flare.on) FlareEvaluate(context.flare, output.flare);
  for (int pass = 0; pass < kPasses; ++pass) PassRun(context, pass);
}

// The histogram's defocus moves towards the correlation's, the more so the better they agree and the higher its score.
void ResultsCrossCheck(Context& context) {
  const CrossCheck& check = context.crossCheck;
  for (int tile = 0; tile < context.geometry.Tiles(); ++tile) {
    auto& [histogram, correlation] = context.output.tiles[tile].results;
    if (check.requireCorrelation && !correlation.IsValid())
      histogram.flags = (histogram.flags & ~Result::kValid) | Result::kUnconfirmed;
    const float own = std::abs(histogram.defocus), other = std::abs(correlation.defocus);
    // A rejected histogram result, one that differs in sign from the correlation, and a defocus of
    // at most 1 are left as they are.
    if (!histogram.IsValid() || histogram.defocus * correlation.defocus < 0 || own <= 1) continue;
    const float exponent = EstimateCurve(other <= own ? check.exponentSmaller : check.exponentLarger, own);
    // A correlation of 0 divides by 1 instead. For 10 against 20 the ratio is 2; with an exponent
    // of -1 and a score weight of 0.8 the weight is 0.4, and the defocus becomes 0.6 * 10 + 0.4 *
    // 20 = 14.
    const float ratio = std::max(own, other) / (other == 0 ? 1 : std::min(own, other));
    const float weight = EstimateCurve(check.scoreWeight, correlation.count) * std::pow(ratio, exponent);
    histogram.defocus = (1 - weight) * histogram.defocus + weight * correlation.defocus;
    histogram.crossCheckWeight = weight;
  }
}

}  // namespace PDAF::PixelEngine
