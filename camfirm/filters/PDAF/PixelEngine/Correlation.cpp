// Measures the displacement between the images that the two halves of the pupil make. Neighbouring lines are summed
// into bands against noise; each band is split into a left and a right image, upsampled, and correlated chunk by chunk
// over a range of shifts. A tile adds up the sums of the chunks around it, and a parabola through the highest
// normalised correlation gives the shift to a fraction of a sample.

#include <cmath>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/PDAF/PixelEngine/Stages.h"

namespace PDAF::PixelEngine {
namespace {

// The 12-bit images leave this value free, so it marks a sample that is saturated or outside the
// planes. Upsample passes it on to the samples interpolated from it, and SumPairs leaves out each
// pair that contains it.
constexpr std::uint16_t kInvalid = 0xFFFF;
constexpr int kBlock = 8;     // chunks are cut to a multiple of this many samples
constexpr int kZeroSlot = 8;  // of the default range of shifts

// Views of the shared scratch memory as rows of 16-bit samples. The offsets come from
// SetupBuffers. If that found no room they are all zero and the rows coincide, so IsUsable must
// hold before the rows are filled. Each band overwrites the rows of the one before.
struct Rows {
  explicit Rows(Context& context) {
    const auto at = [&](int buffer) {
      return reinterpret_cast<std::uint16_t*>(context.scratch + context.scratchLayout[buffer].offset);
    };
    left = at(ScratchBuffer::kLeft);
    right = at(ScratchBuffer::kRight);
    saturation = at(ScratchBuffer::kSaturation);
    upsampledLeft = at(ScratchBuffer::kUpsampledLeft);
    upsampledRight = at(ScratchBuffer::kUpsampledRight);
  }

  std::uint16_t *left, *right, *saturation, *upsampledLeft, *upsampledRight;
};

// The sums of a band's lines over a block of samples.
class BandSums {
 public:
  static constexpr int kSamples = 64;  // even, so that the kinds of each block begin alike

  // The tuned level is on the scale of the FPC records. Other values are taken as sixteen times
  // smaller, hence the shift by 4 here and the shifts of 6 and 2 in Add, which differ by the same
  // factor. The minimum keeps a level above 16 bits from wrapping to a small one.
  BandSums(const PhasePlanes& planes, const CorrelationTuning& tuning)
      : planes_(planes),
        level_(planes.HasFpc() ? std::min(tuning.saturationLevel, 0xFFFFu) : tuning.saturationLevel >> 4 & 0xFFFF) {}

  // Each of the lines is a row.
  void RowsAdd(int first, int samples, int firstLine, int count) {
    FpcRecord values[kSamples] = {};
    for (int line = firstLine; line < firstLine + count; ++line) {
      planes_.ValuesGet(false, line, first, first + samples, values);
      planes_.HasFpc() ? RowAdd<true>(values) : RowAdd<false>(values);
    }
  }

  // Each of the lines is a column, so that a row has a sample of each.
  void ColumnsAdd(int first, int samples, int firstLine, int count) {
    FpcRecord values[kSamples] = {};
    for (int i = 0; i < samples; ++i)
      for (int line = firstLine, end = firstLine + count; line < end; line += kSamples) {
        // The buffer holds 64 values, so a wider band is read in pieces, for example 100 columns
        // as 64 and 36. All pieces add to the same sample i.
        const int lines = std::min(end - line, kSamples);
        planes_.ValuesGet(true, first + i, line, line + lines, values);
        for (int column = 0; column < lines; ++column)
          planes_.HasFpc() ? Add<true>(values[column], i) : Add<false>(values[column], i);
      }
  }

  std::uint32_t halves[kSamples] = {}, wholes[kSamples] = {};
  std::uint16_t saturated[kSamples] = {};

 private:
  template <bool kHasFpc>
  void RowAdd(const FpcRecord (&values)[kSamples]) {
    // Runs over the full block even if fewer samples were asked for, which keeps the loop length
    // constant. BinRows doesn't read the sums past its own samples.
    for (int i = 0; i < kSamples; ++i) Add<kHasFpc>(values[i], i);
  }

  template <bool kHasFpc>
  void Add(const FpcRecord& value, int i) {
    constexpr int kShift = kHasFpc ? 6 : 2;
    halves[i] += value.half >> kShift;
    wholes[i] += value.whole >> kShift;
    // A line counts once, even when both its half and its whole are above the level.
    saturated[i] += (value.half > level_) | (value.whole > level_);
  }

  const PhasePlanes& planes_;
  const std::uint16_t level_;
};

// Gives the mean of `count` lines as 12-bit images. A pixel measures one half; the other is twice the whole less that.
// Works in blocks of samples, so that the planes are read row by row.
void BinRows(const PhasePlanes& planes, const CorrelationTuning& tuning, bool vertical, int firstLine, int count,
             int samples, const Rows& rows) {
  // The gain turns a sum into a mean with two more bits. Four lines of 1000 each sum to 4000;
  // times 128 / 4 = 32 and shifted right by 5, that gives 4000 on the 12-bit scale.
  const int gain = Quotient(128, count), parity = planes.FirstParity(vertical), lastLine = firstLine + count - 1;
  // With the test off, the limit is 65536, which a 16-bit count cannot reach. With the test on, a
  // sample becomes invalid as soon as this many of its lines are saturated, so a limit of 0 would
  // reject them all.
  const int saturationLimit = tuning.saturationTest ? tuning.saturatedRows : kInvalid + 1;
  const auto isHeld = [&](int i) {
    return vertical ? planes.Holds(firstLine, i) && planes.Holds(lastLine, i) : planes.Holds(i, lastLine);
  };
  for (int first = 0; first < samples; first += BandSums::kSamples) {
    const int blockSamples = std::min(samples - first, BandSums::kSamples);
    BandSums sums(planes, tuning);
    vertical ? sums.ColumnsAdd(first, blockSamples, firstLine, count)
             : sums.RowsAdd(first, blockSamples, firstLine, count);
    std::uint16_t *const saturation = rows.saturation + first, *const left = rows.left + first,
                         *const right = rows.right + first;
#pragma GCC ivdep  // The rows lie apart.
    for (int i = 0; i < blockSamples; ++i) {
      const int measured = sums.halves[i] * gain >> 5;
      // Shifting by 4 instead of 5 gives twice the whole, and the mask makes it even. The
      // subtraction is signed because noise can lift the half above twice the whole; the result
      // then stops at 0.
      const int other = std::max(0, static_cast<int>(sums.wholes[i] * gain >> 4 & ~1) - measured);
      // Left and right pixels alternate along a line. The index within the block is enough to tell
      // them apart, because each block starts at an even sample.
      const bool isLeft = (i + parity) % 2 == 0, invalid = sums.saturated[i] >= saturationLimit;
      saturation[i] = sums.saturated[i];
      left[i] = invalid ? kInvalid : isLeft ? measured : other;
      right[i] = invalid ? kInvalid : isLeft ? other : measured;
    }
    // The planes hold whatever lies between two samples that they hold.
    if (count == 0 || (isHeld(first) && isHeld(first + blockSamples - 1))) continue;
    for (int i = 0; i < blockSamples; ++i)
      if (!isHeld(first + i)) left[i] = right[i] = kInvalid;
  }
}

// The sums over the valid pairs of samples. A chunk of 32-bit sums only holds small samples.
template <typename Sum>
struct PairSums {
  Sum left, leftSquared, right, product, rightSquared;

  operator ChunkRecord::Sums() const {
    const auto real = [](Sum sum) { return static_cast<float>(sum); };
    return {real(left), real(leftSquared), real(right), real(product), real(rightSquared)};
  }
};

PairSums<std::uint64_t> SumPairs(const std::uint16_t* left, const std::uint16_t* right, int length) {
  PairSums<std::uint64_t> sums = {};
  for (int i = 0; i < length; ++i) {
    if (left[i] == kInvalid || right[i] == kInvalid) continue;
    // 32 bits are enough for one product: the largest valid sample, 65534, has the square
    // 4294705156, just below 2^32. Only the sums need 64 bits.
    const std::uint32_t a = left[i], b = right[i];
    sums.left += a;
    sums.leftSquared += a * a;
    sums.right += b;
    sums.product += a * b;
    sums.rightSquared += b * b;
  }
  return sums;
}

std::uint16_t Largest(const std::uint16_t* row, int count) {
  std::uint16_t largest = 0;
  for (int i = 0; i < count; ++i) largest = std::max(largest, row[i]);
  return largest;
}

// Eight shifts, beginning with that of `right`. When all samples are valid, and too small for 32-bit sums to overflow,
// only the products need a pass over the row for each shift: the left image's sums stay, and the right one's change by
// the samples that leave and enter.
void CorrelateBlock8(int length, const std::uint16_t* left, const std::uint16_t* right, ChunkRecord::Sums* slots) {
  // The last shift reads seven samples past the length, so they are checked too. For 12-bit
  // samples the fast path reaches up to 256 pairs: 4095 * 4095 * 256 = 4292870400 still fits into
  // 32 bits, one pair more does not. The 64-bit type keeps this test itself from overflowing.
  const std::uint64_t largest = std::max(Largest(left, length), Largest(right, length + kBlock - 1));
  if (length == 0 || largest == kInvalid || largest * largest * length > UINT32_MAX) {
    for (int shift = 0; shift < kBlock; ++shift) slots[shift] = SumPairs(left, right + shift, length);
    return;
  }

  PairSums<std::uint32_t> sums = {};
  std::uint32_t products[kBlock] = {};
  for (int i = 0; i < length; ++i) {
    const std::uint32_t a = left[i], b = right[i];
    sums.left += a;
    sums.leftSquared += a * a;
    sums.right += b;
    sums.rightSquared += b * b;
#pragma GCC unroll 8
    for (int shift = 0; shift < kBlock; ++shift) products[shift] += a * right[i + shift];
  }
  for (int shift = 0; shift < kBlock; ++shift) {
    sums.product = products[shift];
    slots[shift] = sums;
    // Sliding once more would read right[length + 7], which no shift uses and the check above did
    // not cover.
    if (shift + 1 == kBlock) break;
    const std::uint32_t leaves = right[shift], enters = right[shift + length];
    // The difference may wrap below zero, but unsigned arithmetic is modulo 2^32, so the sum comes
    // out right again.
    sums.right += enters - leaves;
    sums.rightSquared += enters * enters - leaves * leaves;
  }
}

// Fills one band's chunks from the binned rows. Each record is reset first, so slots that get no
// shift stay zero, and so does the verdict that ChunkEvaluate may leave unset.
void Correlate(const Context& context, const LineRecord& line, const Rows& rows, ChunkRecord* chunks) {
  const CorrelationTuning& tuning = context.correlation;
  Upsample(rows.left, line.samples, line.upsampling, rows.upsampledLeft);
  Upsample(rows.right, line.samples, line.upsampling, rows.upsampledRight);
  for (std::uint32_t i = 0; i < line.chunksPerRow; ++i) {
    const std::uint32_t first = line.firstSample + i * line.chunkLength;
    const std::uint32_t end = std::min(first + line.chunkLength, line.endSample);
    ChunkRecord& chunk = chunks[i] = {};
    // The end of the row can cut the last chunk short, and the rest is dropped down to a multiple
    // of eight: 100 remaining samples count as 96. A chunk that begins at or past the end gets 0
    // and therefore empty sums.
    chunk.count = first < end ? (end - first) / kBlock * kBlock : 0;
    const std::uint16_t *left = rows.upsampledLeft + first, *right = rows.upsampledRight + first;
    // This path ignores the tuned range and computes the shifts -8 to 7 in slots 0 to 15, leaving
    // slot 16 zero. It reads eight samples before the chunk, so firstSample must leave that much
    // room.
    if (context.implementation == NEON64) {
      CorrelateBlock8(chunk.count, left, right - kBlock, chunk.slots);
      CorrelateBlock8(chunk.count, left, right, chunk.slots + kBlock);
      continue;
    }
    // The first shift goes to slot 0, so the range may span at most kSlots shifts. Contrast
    // expects shift 0 in kZeroSlot, which is the case when the first shift is -8.
    for (int shift = tuning.firstShift; shift <= tuning.lastShift; ++shift)
      chunk.slots[shift - tuning.firstShift] = SumPairs(left, right + shift, chunk.count);
  }
}

// The variance of both images in units of their shot noise.
std::uint32_t Contrast(const ChunkRecord& chunk, float noiseGain, float scale) {
  const auto ofImage = [&](float sum, float squares) {
    const float noise = sum * noiseGain;
    // Squares less mean times sum is the summed squared deviation. Four samples of 100 and four of
    // 300 have the sum 1600 and the squares 400000, which leaves 400000 - 200 * 1600 = 80000; with
    // a noise gain of 1 the image yields 80000 / 1600 = 50. A black image divides by 1 instead of
    // 0.
    return (squares - Quotient<float>(sum, chunk.count) * sum) / (noise == 0 ? 1 : noise);
  };
  const ChunkRecord::Sums& sums = chunk.slots[kZeroSlot];
  return Saturate<std::uint32_t>((ofImage(sums.left, sums.leftSquared) + ofImage(sums.right, sums.rightSquared)) *
                                 scale);
}

// Judges a chunk on its own. A chunk with too little contrast returns early with passed still
// false from the reset in Correlate, so TileEvaluate skips it.
void ChunkEvaluate(const CorrelationTuning& tuning, ChunkRecord& chunk) {
  chunk.contrast = Contrast(chunk, tuning.noiseGain, 65536);
  if (chunk.contrast < tuning.chunkContrastLimit) return;  // Its peak doesn't matter.
  const Peak peak = FindPeak(tuning, chunk);
  chunk.confidence = peak.confidence;
  chunk.shift = peak.shift;
  chunk.passed = chunk.confidence >= tuning.chunkConfidenceLimit;
}

// Both the correlation and TileEvaluate ask this, so a tile doesn't read chunks that were not
// computed. It also rules out a zero divisor for the band heights, more chunks than the array
// holds (multiplied in 64 bits so that the product can't wrap), and a scratch layout without room.
bool IsUsable(const Context& context, const LineRecord& line) {
  return line.bandsPerTile && line.chunksPerRow &&
         std::uint64_t{line.bands} * line.chunksPerRow <= Context::kChunksMax &&
         context.scratchLayout[ScratchBuffer::kLeft].size;
}

void DirectionCorrelate(const PhasePlanes& planes, Context& context, bool vertical) {
  const LineRecord& line = context.lines[vertical];
  const std::uint32_t lines = vertical ? context.geometry.width : context.geometry.height;
  const Rows rows(context);
  for (std::uint32_t band = 0, first = 0; band < line.bands; ++band) {
    const std::uint32_t height = std::min(line.bandHeights[band % line.bandsPerTile], lines - first);
    ChunkRecord* chunks = context.chunks[vertical] + band * line.chunksPerRow;
    BinRows(planes, context.correlation, vertical, first, height, line.samples, rows);
    Correlate(context, line, rows, chunks);
    for (std::uint32_t i = 0; i < line.chunksPerRow && context.correlation.passedChunksOnly; ++i)
      ChunkEvaluate(context.correlation, chunks[i]);
    first += height;
  }
}

// Sums over separate samples simply add, so the total can be correlated like one long chunk.
void Add(ChunkRecord& total, const ChunkRecord& chunk) {
  for (int slot = 0; slot < ChunkRecord::kSlots; ++slot) {
    total.slots[slot].left += chunk.slots[slot].left;
    total.slots[slot].leftSquared += chunk.slots[slot].leftSquared;
    total.slots[slot].right += chunk.slots[slot].right;
    total.slots[slot].product += chunk.slots[slot].product;
    total.slots[slot].rightSquared += chunk.slots[slot].rightSquared;
  }
  total.count += chunk.count;
}

// Correlates the joined chunks of the neighbourhood, from both directions, and accepts the peak if
// its confidence and the contrast suffice together. A rejected tile still reports its defocus, but
// with confidence 0 and kTooWeak.
Result TileEvaluate(const Context& context, int tile) {
  const CorrelationTuning& tuning = context.correlation;
  ChunkRecord total = {};
  std::int64_t contrast = 0;
  ForNeighbourhood(context.geometry, tile, tuning.aggregationSize / 2, [&](std::uint32_t x, std::uint32_t y) {
    for (const bool vertical : {false, true}) {
      const LineRecord& line = context.lines[vertical];
      // One chunk along the line belongs to one tile. For rows, x picks the chunk and y the bands;
      // for columns the roles are swapped.
      const std::uint32_t along = vertical ? y : x, first = (vertical ? x : y) * line.bandsPerTile;
      if (!IsUsable(context, line) || along >= line.chunksPerRow) continue;
      for (std::uint32_t band = first; band < std::min(first + line.bandsPerTile, line.bands); ++band) {
        const ChunkRecord& chunk = context.chunks[vertical][band * line.chunksPerRow + along];
        if (tuning.passedChunksOnly && !chunk.passed) continue;
        Add(total, chunk);
        // Contrast is added chunk by chunk instead of taken from the total, where a difference in
        // brightness between chunks would pass for texture.
        contrast += Contrast(chunk, tuning.noiseGain, tuning.contrastScale);
      }
    }
  });

  const Peak peak = FindPeak(tuning, total);
  const float limit = tuning.tileConfidenceLimit;
  // The required contrast falls linearly from contrastAtLimit to contrastAtFullConfidence as the
  // confidence rises from the limit to 1. With a limit of 0.5, a confidence of 0.75 and contrasts
  // of 1000 and 200, the relief is 0.25 * 800 / 0.5 = 400, so 600 is required. The cast to float
  // keeps the difference from wrapping when the second contrast is the larger.
  const float relief =
      (peak.confidence - limit) * (static_cast<float>(tuning.contrastAtLimit) - tuning.contrastAtFullConfidence);
  const std::int64_t required = tuning.contrastAtLimit - Saturate<std::int64_t>(relief / (limit == 1 ? 1 : 1 - limit));
  const bool valid = peak.confidence > limit && contrast > required;
  // Makes the defocus independent of the upsampling. A displacement of one original sample is four
  // slots at factor 4, thus 4 * 2 * 1 = 8, and one slot at factor 1, thus 1 * 2 * 4 = 8. The
  // factor of the rows serves both directions, so these must be upsampled alike.
  const int pixelsPerShift = Quotient(8u, context.lines[0].upsampling) / 2;
  Result result = {};
  result.count = Saturate<std::uint32_t>(peak.confidence * 1000);
  result.confidence = valid ? Saturate<std::uint32_t>(contrast) : 0;
  result.defocus = context.DefocusGain() * (peak.shift * pixelsPerShift - context.phaseOffset);
  result.flags = Result::kNotFromHistogram | (valid ? Result::kValid : Result::kTooWeak);
  return result;
}

float Normalised(const ChunkRecord::Sums& sums, double count) {
  // Doubles, because this is a small difference between large products.
  const double left = count * sums.leftSquared - double{sums.left} * sums.left;
  const double right = count * sums.rightSquared - double{sums.right} * sums.right;
  // Rounding in the float sums can push the variance of an even image just below zero, where the
  // root would give NaN.
  if (left < 0 || right < 0) return 0;
  const double deviations = std::sqrt(left) * std::sqrt(right);
  return (count * sums.product - double{sums.left} * sums.right) / (deviations == 0 ? 1 : deviations);
}

// A repeating pattern peaks on both sides of zero.
bool HasRival(const CorrelationTuning& tuning, const float* values, int peak) {
  // The slot numbers here assume shift 0 in slot 8 and shifts up to slot 15. A peak at zero or at
  // either end is not tested.
  if (peak == 0 || peak == kZeroSlot || peak == 2 * kZeroSlot - 1) return false;
  // Looks only on the other side of zero, and stops short of the ends because each candidate is
  // compared with both its neighbours.
  const int first = peak < kZeroSlot ? 9 : 1, last = peak < kZeroSlot ? 14 : 7;
  for (int slot = first; slot <= last; ++slot) {
    const float reach = values[slot] + tuning.localMaximumMargin;
    // A rival is a local maximum, give or take a margin, that comes close to the peak. With a
    // secondPeakMargin of 0.1, a peak of 0.9 in slot 5 is rejected if slot 11 has a maximum of
    // 0.85.
    if (values[slot - 1] < reach && values[slot + 1] < reach && values[peak] - values[slot] < tuning.secondPeakMargin)
      return true;
  }
  return false;
}

bool IsFlat(const CorrelationTuning& tuning, const float* values, int peak, int slots) {
  const auto level = [&](int distance) { return values[peak] - values[peak + distance] < tuning.flatPeakMargin; };
  // Both neighbours and at least one slot beyond them must be nearly as high as the peak. A peak
  // closer than two slots to an end is not judged, since that would read outside the range.
  return peak >= 2 && peak < slots - 2 && level(-1) && level(1) && (level(-2) || level(2));
}

}  // namespace

// Interpolates linearly between neighbours. The last sample has no successor and is only copied,
// so the output has factor * (count - 1) + 1 samples: 5 samples at factor 4 become 17. Factors
// other than 2 and 4 copy the row. The input and output must not overlap.
void Upsample(const std::uint16_t* in, int count, int factor, std::uint16_t* out) {
  const auto fill = [=]<int kFactor>(std::integral_constant<int, kFactor>) {
#pragma GCC ivdep
    for (int i = 0; i + 1 < count; ++i) {
      // Rounds up at each halving. Between 100 and 108 the middle is 104 and the quarters are 102
      // and 106, so factor 4 writes 100, 102, 104, 106.
      const int a = in[i], b = in[i + 1], middle = (a + b + 1) >> 1;
      const bool invalid = a == kInvalid || b == kInvalid;
      out[kFactor * i] = a;
      if (kFactor == 4) out[kFactor * i + 1] = invalid ? kInvalid : (middle + 1 + a) >> 1;
      if (kFactor > 1) out[kFactor * i + kFactor / 2] = invalid ? kInvalid : middle;
      if (kFactor == 4) out[kFactor * i + 3] = invalid ? kInvalid : (middle + 1 + b) >> 1;
    }
    if (count) out[kFactor * (count - 1)] = in[count - 1];
  };
  if (factor == 4) return fill(std::integral_constant<int, 4>());
  factor == 2 ? fill(std::integral_constant<int, 2>()) : fill(std::integral_constant<int, 1>());
}

// Returns an empty peak when the curve is ambiguous or when its highest and lowest values lie too
// close together. Of equal maxima, the one in the lowest slot wins.
Peak FindPeak(const CorrelationTuning& tuning, const ChunkRecord& sums) {
  const int slots = Clamp(tuning.lastShift - tuning.firstShift + 1, 1, ChunkRecord::kSlots);
  float values[ChunkRecord::kSlots];
  for (int slot = 0; slot < ChunkRecord::kSlots; ++slot) values[slot] = Normalised(sums.slots[slot], sums.count);
  const int peak = std::max_element(values, values + slots) - values;
  if (tuning.secondPeakTest && (HasRival(tuning, values, peak) || IsFlat(tuning, values, peak, slots))) return {};
  if (values[peak] - *std::min_element(values, values + slots) < tuning.rangeMargin) return {};

  float position = peak;
  // Vertex of the parabola through the peak and its neighbours. With 0.8, 0.9 and 0.6 the offset
  // is 0.2 / (2 * -0.4) = -0.25, towards the higher neighbour. A peak at an end lacks a neighbour
  // and stays on its slot.
  if (peak > 0 && peak < slots - 1)
    position +=
        Quotient(values[peak - 1] - values[peak + 1], 2 * (values[peak - 1] - 2 * values[peak] + values[peak + 1]));
  // Counts from the middle slot, which must therefore be the one for shift 0. With 16 slots,
  // position 9.75 gives -2 * (9.75 - 8) = -3.5.
  return {-2 * (position - slots / 2), Clamp(values[peak], 0, 1)};
}

void CorrelationRun(const PhasePlanes& planes, Context& context) {
  for (const bool vertical : {false, true})
    if (IsUsable(context, context.lines[vertical])) DirectionCorrelate(planes, context, vertical);
  // Rivals and flat peaks are only looked for in single chunks, not in the sums of a tile. The
  // flag stays off in the context, so it must be set again before the context is used for another
  // run.
  context.correlation.secondPeakTest = false;
  for (int tile = 0; tile < context.geometry.Tiles(); ++tile)
    context.output.tiles[tile].results[TileResult::kCorrelation] = TileEvaluate(context, tile);
}

}  // namespace PDAF::PixelEngine
