/*
 * Runs the stages of the pixel engine on one context and dispatches on the number of planes and
 * the input kind. SetupBuffers must have laid out the scratch memory beforehand, or the
 * correlation finds no usable rows. Each run first clears the output, then either takes the raw
 * planes through statistics and correlation or averages a ready-made shift map. Both paths leave
 * their results in the context's tiles and finish with the weight map. PlaneCount and PlanePartOf
 * tell the caller how many planes a kind has and which bytes of each are needed.
 */
#include "camfirm/filters/PDAF/PixelEngine/Engine.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/PDAF/PixelEngine/Stages.h"

namespace PDAF::PixelEngine {
namespace {

// The gain errors that the caller listed are input, so they stay. Returns whether the tiles fit.
bool OutputClear(Context& context) {
  // The output is cleared even when the tiles don't fit, so the caller then finds no valid result.
  // Capping the listed count keeps later use of the list inside its array.
  Output& output = context.output;
  std::memset(&output, 0, offsetof(Output, flare));
  output.lensPosition = context.lensPosition;
  output.flare.count = std::min<int>(output.flare.count, kTilesMax);
  output.flare.level = 0;
  std::ranges::fill(output.flare.percentiles, 0);
  return std::uint32_t{context.geometry.tilesAcross} * context.geometry.tilesDown <= kTilesMax;
}

// A tile's weight is the mean of the map over it, with the levels from low to high stretched to 0 to 255.
void WeightMapApply(Context& context) {
  const WeightMap& map = context.weightMap;
  const WeightMapGeometry& area = context.weightMapGeometry;
  if (!map.on || area.width > area.stride || std::uint32_t{area.stride} * area.height > kWeightMapBytes) return;
  // A fixed-point factor of about 256 / range. With levels of 50 and 250 the scale is 328: a mean
  // of 150 gives 100 * 328 / 256 = 128, and a mean of 250 gives 256, which is why the weight is
  // saturated to 255. Equal levels use a range of 1 to avoid dividing by zero.
  const int range = map.high == map.low ? 1 : map.high - map.low, scale = (65536 + range / 2) / range;
  const auto covered = [](std::int64_t start, std::int64_t step, int size) {
    // Rounds outwards, so samples that a tile covers only partly count in full. A start of 384 and
    // a step of 512, that is 1.5 to 3.5 samples, covers samples 1 to 3.
    return std::pair<int, int>(Clamp(start / 256, 0, size), Clamp((start + step + 255) / 256, 0, size));
  };
  for (int tile = 0; tile < context.geometry.Tiles(); ++tile) {
    const std::int64_t column = tile % context.geometry.tilesAcross, row = tile / context.geometry.tilesAcross;
    const auto [left, right] = covered(area.firstColumn + column * area.columnStep, area.columnStep, area.width);
    const auto [top, bottom] = covered(area.firstRow + row * area.rowStep, area.rowStep, area.height);
    int sum = 0, count = 0;
    for (int y = top; y < bottom; ++y)
      for (int x = left; x < right; ++x, ++count) sum += std::max(map.samples[y * area.stride + x], map.low);
    context.output.tiles[tile].weight = count ? Saturate<std::uint8_t>((sum / count - map.low) * scale / 256) : 0;
  }
}

// The bins double in width away from zero.
int ShiftBin(int value) {
  // Bin 7 holds 0, bin 8 holds 1, bin 9 holds 2 and 3, and bin 13 everything from 32 up. The
  // negative side mirrors this, with -1 in bin 6, -2 in bin 5, -3 and -4 in bin 4, and everything
  // from -33 down in bin 0.
  const int bits = std::bit_width<unsigned>(value >= 0 ? value : -value - 1);
  return Clamp(value >= 0 ? bits : -bits - 1, -7, 6) + 7;
}

void ShiftMapAccumulate(const void* plane, Context& context) {
  constexpr std::uint16_t kNoValue = 0x3FFF;
  const ShiftMapGeometry& map = context.shiftMapGeometry;
  const Geometry& geometry = context.geometry;
  std::memset(context.shiftMapBins, 0, sizeof context.shiftMapBins);
  for (int row = map.firstRow; row < map.endRow; ++row) {
    const auto* values =
        reinterpret_cast<const std::uint16_t*>(static_cast<const char*>(plane) + std::size_t{map.stride} * row);
    const int tileRow = Quotient(row - map.firstRow, map.tileHeight);
    for (int column = map.firstColumn; column < map.endColumn; ++column) {
      const int tileColumn = Quotient(column - map.firstColumn, map.tileWidth);
      if (values[column] == kNoValue || tileRow >= geometry.tilesDown || tileColumn >= geometry.tilesAcross) continue;
      // The offset only decides the bin. The sum takes the raw values, and ShiftMapResult adds the
      // offset once to their mean.
      ShiftMapBin& bin = context.shiftMapBins[tileRow * geometry.tilesAcross + tileColumn]
                                             [ShiftBin(values[column] + context.shiftMap.valueOffset)];
      bin.sum = Saturate<std::int32_t>(std::int64_t{bin.sum} + values[column]);
      ++bin.count;
    }
  }
}

// The mean shift around a tile, over the bins that hold the central part of the values.
Result ShiftMapResult(const Context& context, int tile) {
  constexpr std::uint32_t kFullWeight = 16383;
  const ShiftMapTuning& tuning = context.shiftMap;
  std::int64_t sums[kPhaseBins] = {}, counts[kPhaseBins] = {}, total = 0;
  ForNeighbourhood(context.geometry, tile, tuning.neighbourhood / 2, [&](int x, int y) {
    for (int i = 0; const ShiftMapBin& bin : context.shiftMapBins[y * context.geometry.tilesAcross + x]) {
      sums[i] += bin.sum;
      counts[i++] += bin.count;
      total += bin.count;
    }
  });

  // The share to cut at each end: a central part of 80 percent gives 20 / 200 = 0.1. With 5, 45,
  // 45 and 5 values in bins 5 to 8, the running shares are 0.05, 0.5 and 0.95, so the mean is
  // taken over bins 6 and 7. Bins are kept or dropped whole.
  const float tail = (100.0f - tuning.centralPercent) / 200;
  int first = kPhaseBins, last = kPhaseBins - 1;
  std::int64_t running = 0;
  for (int i = 0; i < kPhaseBins; ++i) {
    const float fraction = Quotient<float>(running += counts[i], total);
    if (fraction > tail) first = std::min(first, i);
    if (fraction < 1 - tail) continue;
    if (i > 0) last = i;
    break;
  }
  std::int64_t sum = 0, count = 0;
  for (int i = first; i <= last; ++i) {
    sum += sums[i];
    count += counts[i];
  }

  const float shift = -(Quotient<float>(sum, count) + tuning.valueOffset) * tuning.scale / 32768;
  const bool valid = count >= tuning.minCount;
  Result result = {};
  result.count = count;
  result.confidence = valid ? kFullWeight : 0;
  result.defocus = context.DefocusGain() * (shift - context.phaseOffset);
  result.flags = Result::kNotFromHistogram | (valid ? Result::kValid : Result::kTooWeak);
  return result;
}

// The results go where the histogram's would, so readers find them in the same place;
// kNotFromHistogram tells them apart.
void ProcessShiftMap(const void* plane, Context& context) {
  if (!context.shiftMap.on) return;
  ShiftMapAccumulate(plane, context);
  for (int tile = 0; tile < context.geometry.Tiles(); ++tile)
    context.output.tiles[tile].results[TileResult::kHistogram] = ShiftMapResult(context, tile);
  WeightMapApply(context);
}

// The order matters: the cross-check comes after both the correlation and the evaluated
// statistics. It needs the correlation on, since otherwise those results are only the zeros from
// OutputClear.
void ProcessCore(PhasePlanes::Planes fpc, PhasePlanes::Planes afe, Context& context) {
  const PhasePlanes planes(context, fpc, afe);
  AccumulateStats(planes, context);
  if (context.correlation.on) CorrelationRun(planes, context);
  StatisticsEvaluate(context);
  if (context.crossCheck.on && context.correlation.on) ResultsCrossCheck(context);
  WeightMapApply(context);
}

}  // namespace

int PlaneCount(std::uint32_t inputKind) {
  // In the order of InputKind. Any other value, such as kNoInput, has no planes.
  constexpr int kPlanes[kInputKinds] = {2, 4, 1, 2, 1};
  return inputKind < kInputKinds ? kPlanes[inputKind] : 0;
}

PlanePart PlanePartOf(const Context& context, int plane) {
  if (context.inputKind == kShiftMap) {
    const ShiftMapGeometry& map = context.shiftMapGeometry;
    // An empty part, which also keeps endRow - 1 below from going negative.
    if (map.endRow <= map.firstRow) return {};
    return {std::uint64_t{map.firstRow} * map.stride,
            (map.endRow - 1ull) * map.stride + sizeof(std::uint16_t) * map.endColumn};
  }
  // The FPC planes come first and make up half of the planes, so with four of them, 2 and 3 become
  // AFE planes 0 and 1. Process_x4 relies on the same order.
  const int fpcPlanes = HasFpcPlane(context.inputKind) ? PlaneCount(context.inputKind) / 2 : 0;
  return plane < fpcPlanes ? PhasePlanes::FpcPart(context, plane) : PhasePlanes::AfePart(context, plane - fpcPlanes);
}

// Lays out three binned rows and two upsampled ones, each sized for the longer of the two
// directions, which share them. If they don't fit, the layout stays zero and IsUsable turns the
// correlation down.
void SetupBuffers(Context* context) {
  constexpr std::uint64_t kAlignment = 16, kRowMargin = 271, kUpsampledMargin = 263;
  // Rounds down to whole 16-byte units; the margin has been added before. A row of 100 samples
  // takes 2 * 371 = 742 bytes, rounded to 736, which is room for 368 samples.
  const auto bytes = [](std::uint64_t samples) { return 2 * samples / kAlignment * kAlignment; };
  std::uint64_t row = 0, upsampled = 0;
  for (const LineRecord& line : context->lines) {
    if (line.samples) row = std::max(row, bytes(line.samples + kRowMargin));
    if (line.upsampledLength)
      upsampled = std::max(upsampled, bytes(line.upsampledLength + kUpsampledMargin + 4 * line.upsampling));
  }
  std::memset(context->scratchLayout, 0, sizeof context->scratchLayout);
  // Skips 1 to 16 bytes to reach an aligned address. The layout depends on where this context
  // lies, so a copy keeps the alignment only at an address with the same remainder by 16.
  std::uint32_t offset = kAlignment - reinterpret_cast<std::uintptr_t>(context->scratch) % kAlignment;
  if (offset + 3 * row + 2 * upsampled > sizeof context->scratch) return;
  for (int buffer = 0; buffer < ScratchBuffer::kCount; ++buffer) {
    const std::uint32_t size = buffer < ScratchBuffer::kUpsampledLeft ? row : upsampled;
    if (size) context->scratchLayout[buffer] = {offset, size, size};
    offset += size;
  }
}

// If the input kind doesn't go with the number of planes, only the cleared output remains. The
// same holds for the two variants below.
void Process_x1(const void* plane, Context* context) {
  if (!OutputClear(*context)) return;
  if (context->inputKind == kAfe) ProcessCore({nullptr, nullptr}, {plane, nullptr}, *context);
  if (context->inputKind == kShiftMap) ProcessShiftMap(plane, *context);
}

void Process_x2(const void* plane0, const void* plane1, Context* context) {
  if (!OutputClear(*context)) return;
  if (context->inputKind == kFpcAfe) ProcessCore({plane0, nullptr}, {plane1, nullptr}, *context);
  if (context->inputKind == kAfeDual) ProcessCore({nullptr, nullptr}, {plane0, plane1}, *context);
}

void Process_x4(const void* plane0, const void* plane1, const void* plane2, const void* plane3, Context* context) {
  if (OutputClear(*context) && context->inputKind == kFpcAfeDual)
    ProcessCore({plane0, plane1}, {plane2, plane3}, *context);
}

// With any other number of planes nothing runs, and the output isn't even cleared.
void Process(std::span<const void* const> planes, Context* context) {
  if (planes.size() == 1) Process_x1(planes[0], context);
  if (planes.size() == 2) Process_x2(planes[0], planes[1], context);
  if (planes.size() == 4) Process_x4(planes[0], planes[1], planes[2], planes[3], context);
}

}  // namespace PDAF::PixelEngine
