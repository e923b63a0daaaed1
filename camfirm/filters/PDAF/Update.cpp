/*
 * Fills in an update, the record that takes one chunk of a tiling to the pixel engine: which cells
 * and tiles it covers, where its input lies, and the limits for judging the statistics. Begin
 * clears the record and stores the chunk, tiling and frame in its header; UpdateSetup reads that
 * header, so it has to come second. It works out the geometry in cells, then branches on the input
 * kind, to phase pixels or to a shift map, and finally turns to the weight map. The constants come
 * from the sensor's descriptor, its pattern's tuning and the frame's noise.
 */
#include "camfirm/filters/PDAF/Update.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/PDAF/PixelEngine/Engine.h"
#include "camfirm/filters/PDAF/Rects.h"
#include "camfirm/protocol/CameraChannels.h"

namespace PDAF {
namespace {

using namespace PixelEngine;

// What differs between the patterns of phase pixels.
struct PatternTuning {
  struct Lines {
    std::uint32_t minBandHeight, upsampling;  // 0: this direction has no phase pixels
  };

  // Index 0 is for lines that run along the width, index 1 for those that run along the height;
  // PhasePixelsSetup swaps the extents to match.
  Lines lines[kDirections];
  std::uint32_t countDivisor, weightScale;
  float magnitudeFactor;
  // StatisticsSetup puts these into the first three texture entries; the fourth is the same for
  // all patterns.
  std::int16_t spreadLimits[3];
};
// Indexed by the descriptor's pixelPattern, so the rows must keep the order of that enumeration.
// Empty braces leave upsampling at 0, for which LineRecordOf returns a record without bands or
// chunks.
constexpr PatternTuning kPatternTunings[kPixelPatterns] = {{{{7, 4}, {}}, 1, 256, 3, {5, 10, 20}},
                                                           {{{7, 4}, {7, 4}}, 1, 256, 3, {5, 10, 20}},
                                                           {{{7, 4}, {}}, 1, 768, 0.5, {5, 10, 20}},
                                                           {{{12, 4}, {6, 2}}, 2, 256, 6, {2, 5, 10}},
                                                           {{{12, 4}, {6, 4}}, 2, 768, 1, {2, 5, 10}}};

float Square(float value) { return value * value; }

// One axis of a direction, in cells: the whole update, and one tile.
struct Extent {
  std::uint32_t total, tile;
};

// Splits each tile into bands of at least `minHeight` cells, or a single band if the tile is
// smaller, and counts the bands of the whole update. With a minimum of 7, and kBandsMax
// permitting, tiles of 16 give 2 bands of 8. A total of 60 is 3 whole tiles and 12 cells over: 6
// bands, one more of 8, and none for the last 4, which are fewer than 7.
void BandsSet(LineRecord& line, Extent across, std::uint32_t minHeight) {
  line.minBandHeight = std::min(across.tile, minHeight);
  line.bandsPerTile = std::min<std::uint32_t>(Quotient(across.tile, line.minBandHeight), LineRecord::kBandsMax);
  line.bands = Quotient(across.total, across.tile) * line.bandsPerTile;
  std::uint32_t rest = Remainder(across.total, across.tile);
  for (std::uint32_t band = 0; band < line.bandsPerTile; ++band) {
    // The first bands take what doesn't divide evenly: 23 cells in 3 bands are 8, 8 and 7.
    const std::uint32_t height = across.tile / line.bandsPerTile + (band < across.tile % line.bandsPerTile);
    line.bandHeights[band] = height;
    if (height > rest) continue;
    ++line.bands;
    rest -= height;
  }
  // The last band may be shorter than its place in a full tile if it reaches the minimum: of 15
  // cells over, 8 fill one band and the other 7 still count as one.
  if (line.bandsPerTile && rest >= line.minBandHeight) ++line.bands;
}

// The chunks leave room at both ends of a line for the largest shift.
LineRecord LineRecordOf(const PatternTuning::Lines& tuning, Extent across, Extent along, std::uint32_t tilesAlong) {
  constexpr std::uint32_t kLargestShift = 8, kShortestChunk = 16;
  LineRecord line = {};
  line.upsampledLength = 1;
  if (tuning.upsampling == 0 || along.total == 0) return line;
  BandsSet(line, across, tuning.minBandHeight);
  line.samples = along.total;
  line.upsampling = tuning.upsampling;
  // Upsampling by 4 turns 100 samples into 99 * 4 + 1 = 397. The OR works as an addition of 1 only
  // because the factors in the table are even.
  line.upsampledLength |= (along.total - 1) * line.upsampling;
  // Past this check, (total - 1) * upsampling is at least 8, so endSample can't wrap below zero.
  if (tilesAlong == 0 || line.upsampledLength <= kLargestShift) return line;
  line.firstSample = kLargestShift;
  line.endSample = (along.total - 1) * line.upsampling - kLargestShift;
  line.chunkLength = line.upsampling * along.tile;
  // A row's last chunk may be short, but not under 16 samples. Tiles of 16 cells at upsampling 4
  // make chunks of 64: an endSample of 388 gives 6 chunks, as 4 samples are left, and 404 gives 7,
  // as 20 are left.
  if (line.chunkLength >= kShortestChunk)
    line.chunksPerRow = line.endSample / line.chunkLength + (line.endSample % line.chunkLength >= kShortestChunk);
  return line;
}

// Read noise is known at gains 1 and 8. The variance of shot noise grows with the level.
void NoiseTableFill(const FrameInfo& frame, std::uint16_t (&table)[65]) {
  const float conversion = frame.noise.conversionGain, gain = frame.sensorGain;
  const float atOne = Square(conversion * frame.noise.readAtUnitGain),
              atEight = Square(8 * conversion * frame.noise.readAtHighGain);
  // Solves variance = a + b * gain^2 from the two known gains: b = (atEight - atOne) / 63 and a =
  // atOne - b. For variances of 2 and 65 both a and b are 1, so a gain of 2 gives 5.
  const float read = atOne * 64 / 63 - atEight / 63 + Square(gain) * (atEight - atOne) / 63;
  for (std::size_t i = 0; i < std::size(table); ++i) {
    const float variance = read + conversion * gain * 16 * i;
    // Outside gains 1 to 8 the formula extrapolates and can turn negative, which the square root
    // couldn't take.
    table[i] = variance < 0 ? 0 : Saturate<std::uint16_t>(64 * std::sqrt(variance) + 0.5f);
  }
  if (table[0] == 0) table[0] = 1;
}

void StatisticsSetup(const SensorDescr& descr, const FrameInfo& frame, float deviation, StatisticsTuning& out) {
  constexpr CurvePoint kGainErrorPercent[] = {{0, 20}, {50, 15}, {75, 6}, {100, 3}, {200, 2}};  // over the lens's shift
  constexpr CurvePoint kMixing[] = {{0.1, 0.25}, {0.2, 0.4}, {0.5, 0.55}, {0.9, 0.7}, {2.6, 0.85}, {3.7, 1}, {10, 1}};
  const PatternTuning& pattern = kPatternTunings[descr.pixelPattern];
  out.binShift = 4;
  // Grows with the variance of the noise, hence the squares. A deviation of 256 and a phase gain
  // of 2.5 give 65536 / 8192 * 1 = 8, and a pattern factor of 3 makes that 24.
  out.magnitudeDivisor =
      Square(deviation) / 8192 * Square(descr.params[SensorDescr::kPhaseGain] / 2.5f) * pattern.magnitudeFactor;
  out.blockSize[0] = descr.tuning.engine.blockSize0;
  out.blockSize[1] = descr.tuning.engine.blockSize1;
  out.mixingStrength = frame.channel == kWideChannel ? EstimateCurve(kMixing, frame.NoiseGain()) : 0;
  out.texture[0] = {pattern.spreadLimits[0], 200};
  out.texture[1] = {pattern.spreadLimits[1], 50};
  out.texture[2] = {pattern.spreadLimits[2], 10};
  out.texture[3] = {-1, 3};
  out.textureTest = out.rangeTest = out.gainErrorTest = true;
  out.lowestTarget = 5;
  out.highestTarget = INT32_MAX;
  out.weightTest[0] = {true, pattern.countDivisor, pattern.weightScale, 2048, 384};
  out.weightTest[1] = {true, pattern.countDivisor, pattern.weightScale, 1024, 200};
  // The second component of the shift counts for a quarter. A shift of (30, 200) is looked up at
  // max(30, 50) = 50, where the curve has 15 percent, so the limit is 0.15.
  out.gainErrorLimit =
      EstimateCurve(kGainErrorPercent, std::max(std::abs(frame.shift[0]), std::abs(frame.shift[1]) / 4)) / 100;
  out.gainErrorLimitWithFlare = 0.075;
}

void CrossCheckSetup(const FocusTuning::Engine& engine, const FrameInfo& frame, CrossCheck& out) {
  constexpr int kLeastLux = 16;
  // Works on a copy, so that the scaling below neither alters the descriptor's tuning nor builds
  // up from one update to the next.
  out = engine.crossCheck;
  if (!out.on) return;
  const float gain = frame.NoiseGain();
  // Below 16 lux the gain doesn't scale the weights. The cap of 1 holds either way: 0.8 with a
  // factor of 1.5 becomes 1, not 1.2.
  const float scoreFactor = frame.lux >= kLeastLux ? EstimateCurve(engine.scoreWeightGain, gain) : 1;
  for (CurvePoint& point : out.scoreWeight) point.y = std::min(point.y * scoreFactor, 1.0f);
  for (CurvePoint& point : out.exponentLarger) point.y *= EstimateCurve(engine.exponentGain, gain);
  // A correlationNoiseGain of 0 switches this requirement off.
  out.requireCorrelation = engine.correlationNoiseGain != 0 && gain >= engine.correlationNoiseGain;
}

// The shifts from -8 to 7 stay within the 8 samples that LineRecordOf leaves free at each end of a
// line. `deviation` comes from a 16-bit table entry, so its square fits in 32 unsigned bits; 256
// gives 65536 >> 10 = 64.
CorrelationTuning CorrelationTuningOf(const FocusTuning::Engine& engine, bool on, std::uint32_t deviation) {
  const bool checks = engine.correlationChecks >= 1;
  return {.on = on,
          .firstShift = -8,
          .lastShift = 7,
          .noiseGain = static_cast<std::int32_t>(deviation * deviation >> 10),
          .saturationTest = checks,
          .saturationLevel = 56000,
          .saturatedRows = 4,
          .secondPeakTest = checks,
          .localMaximumMargin = -0.005,
          .secondPeakMargin = 0.01,
          .flatPeakMargin = 0.009,
          .rangeMargin = 0.02,
          .aggregationSize = static_cast<std::int16_t>(engine.aggregationSize),
          .contrastScale = engine.aggregationSize == 3 ? 8263 : 2867,
          .passedChunksOnly = checks,
          .chunkContrastLimit = 450,
          .chunkConfidenceLimit = 0.7,
          .contrastAtLimit = 1000,
          .contrastAtFullConfidence = 640,
          .tileConfidenceLimit = 0.6};
}

// In less light, noise could pass for flare.
FlareTuning FlareTuningOf(int lux) {
  FlareTuning flare = {
      true,
      {10, 25, 50, 75, 90},
      {{0, 0, 0.04, 0.06, 0.08}, {0, 0, 0.05, 0.075, 0.1}, {0, 0, 0.08, 0.1, 0.15}, {0, 0, 0.2, 0.3, 0.5}}};
  // Rows from `level` on are overwritten with -1: above 1000 lux none are, at 500 only the first
  // row stays, and at 200 no row does.
  for (int level = lux > 1000 ? kFlareLevels : lux > 250 ? 1 : 0; level < kFlareLevels; ++level)
    std::ranges::fill(flare.thresholds[level], -1);
  return flare;
}

void PhasePixelsSetup(const SensorDescr& descr, bool correlation, Update& update) {
  UpdateHeader& header = update.header;
  Context& context = update.context;
  Geometry& geometry = context.geometry;
  const FrameInfo& frame = header.frame;
  const FocusTuning::Engine& engine = descr.tuning.engine;
  // The caller's request counts only if the sensor's tuning offers correlation; otherwise the line
  // records below aren't filled in.
  correlation = correlation && engine.correlationAvailable;
  GetPixelEngineInputGeometryForCrop(descr, context.inputKind, frame.afe.verticalMode, header.sensorRect,
                                     frame.afe.windows, frame.fpc.streams, geometry.afe);
  if (correlation) {
    // Lines run along one axis and are stacked in bands across the other, so the two calls take
    // the same extents in opposite roles.
    const Extent columns = {geometry.width, geometry.tileWidth}, rows = {geometry.height, geometry.tileHeight};
    const auto& lines = kPatternTunings[descr.pixelPattern].lines;
    context.lines[0] = LineRecordOf(lines[0], rows, columns, geometry.tilesAcross);
    context.lines[1] = LineRecordOf(lines[1], columns, rows, geometry.tilesDown);
  }
  SetupBuffers(&context);

  context.phaseOffset = descr.params[SensorDescr::kPhaseOffset];
  context.phaseGain = descr.params[SensorDescr::kPhaseGain];
  context.defocusGain = descr.params[SensorDescr::kDefocusGain] * descr.params[SensorDescr::kDefocusScale];
  context.reserved = 1;
  // Has to follow the assignments above, whose phase offset and defocus constants it uses.
  header.offsetScale = -context.DefocusGain() * context.phaseOffset;
  NoiseTableFill(frame, header.noiseTable);
  // Entry 32 of 65, for level 32768, stands for the frame's noise in the tunings below, so the
  // table must be filled first.
  const std::uint16_t deviation = header.noiseTable[std::size(header.noiseTable) / 2];
  StatisticsSetup(descr, frame, deviation, context.statistics);
  CrossCheckSetup(engine, frame, context.crossCheck);
  context.correlation = CorrelationTuningOf(engine, correlation, deviation);
  context.flare = FlareTuningOf(frame.lux);
}

struct ShiftMapAxis {
  std::uint16_t first, end, tile;
};

// `start` is relative to the map's area, whose `size` pixels hold `samples`.
ShiftMapAxis ShiftMapAxisOf(std::int64_t samples, int size, int start, int length, int tileSize, int tiles) {
  // Rounds to the nearest sample: with 100 samples over 4000 pixels, pixel 1000 is sample 25.
  const auto inSamples = [&](std::int64_t pixels) { return Quotient(samples * pixels + size / 2, size); };
  // A range that reaches beyond the map is cut to it, and `end` can't fall below `first`.
  const std::int64_t first = Clamp(inSamples(start), 0, samples),
                     end = Clamp(inSamples(start + length), first, samples);
  std::int64_t tile = inSamples(tileSize);
  // A tile that was rounded down could need more tiles than there are. It then becomes the sample
  // count divided by the tiles, rounded up: 49 samples in tiles of 12 would need 5 where there are
  // 4, so the tile becomes 13. The test for 0 comes first because the next term divides by `tile`.
  if (tile == 0 || (end - first - 1 + tile) / tile > tiles) tile = Quotient(end - first - 1 + tiles, tiles);
  return {Saturate<std::uint16_t>(first), Saturate<std::uint16_t>(end), Saturate<std::uint16_t>(tile)};
}

// Measures the whole tiling against the map's area, not just the chunk. The phase constants are
// fixed here, since PhasePixelsSetup, which takes them from the descriptor, doesn't run for this
// input.
void ShiftMapSetup(const Sensor& sensor, const UpdateHeader& header, Context& context) {
  const FrameInfo::ShiftMap& map = header.frame.shiftMap;
  const auto& [rect, tileSize, tiles] = header.tiling;
  const ShiftMapAxis x = ShiftMapAxisOf(map.columns, map.area.w, rect.x - map.area.x, rect.w, tileSize.x, tiles.x);
  const ShiftMapAxis y = ShiftMapAxisOf(map.rows, map.area.h, rect.y - map.area.y, rect.h, tileSize.y, tiles.y);
  context.shiftMapGeometry = {x.first, y.first, x.end, y.end, map.stride, x.tile, y.tile};
  context.phaseOffset = 0.15;
  context.phaseGain = 2.5;
  context.defocusGain = sensor.binX >= 2 && sensor.binY >= 2 ? 3.8f : 3.7f;
  context.shiftMap = {.on = 1,
                      .reserved = 0,
                      .minCount = 24,
                      .centralPercent = 85,
                      .valueOffset = static_cast<std::int16_t>(-map.zeroValue),
                      .scale = map.scale,
                      .neighbourhood = 3};
}

void WeightMapSetup(const MiniMap& weights, const UpdateHeader& header, Context& context) {
  const MiniMap::Header& map = weights.header;
  // Returns without switching the weight map on if the sizes don't fit. The height is tested
  // before it divides, and comparing the stride with the quotient bounds stride * height, the
  // count copied below, without forming a product that could overflow.
  if (map.width < 1 || map.height < 1 || map.stride == 0 || map.stride > sizeof weights.map / map.height) return;
  // Positions and sizes are in 256ths of a map cell. For 16 cells over 4096 pixels, 512 pixels
  // become 512 * 256 * 16 / 4096 = 512, or 2 cells. The result is signed because a chunk may start
  // before the map's area.
  const auto across = [&](std::int64_t pixels) {
    return Saturate<std::int32_t>(Quotient(pixels * 256 * map.width, map.area.w));
  };
  const auto down = [&](std::int64_t pixels) {
    return Saturate<std::int32_t>(Quotient(pixels * 256 * map.height, map.area.h));
  };
  context.weightMapGeometry = {Saturate<std::uint16_t>(map.width),     Saturate<std::uint16_t>(map.height),
                               Saturate<std::uint16_t>(map.stride),    across(header.sensorRect.x - map.area.x),
                               down(header.sensorRect.y - map.area.y), across(header.tiling.tileSize.x),
                               down(header.tiling.tileSize.y)};
  context.weightMap.on = true;
  context.weightMap.low = map.low;
  context.weightMap.high = map.high;
  std::copy_n(weights.map, map.stride * map.height, context.weightMap.samples);
}

}  // namespace

// Cuts the rectangle at the tiling's far edges: with tiles of 300 pixels in a width of 1000, two
// tiles from index 2 on start 600 pixels in and are 400 wide, not 600.
Rect Tiling::SensorRectOf(const Rect& tileRect) const {
  const int x = rect.x + tileRect.x * tileSize.x, y = rect.y + tileRect.y * tileSize.y;
  return {x, y, std::min(tileRect.w * tileSize.x, Right(rect) - x),
          std::min(tileRect.h * tileSize.y, Bottom(rect) - y)};
}

void Update::Begin(std::uint32_t region, const Tiling& tiling, const Rect& chunk, const FrameInfo& frame) {
  // The arguments must not refer into this update, whose header is wiped before they are copied.
  // The accumulators and the scratch area keep their old contents here; Task::RunRemotely clears
  // them before it sends the context.
  std::memset(static_cast<void*>(this), 0, offsetof(Update, context.accumulators));
  std::memset(static_cast<void*>(&context.output), 0,
              offsetof(PixelEngine::Context, scratch) - offsetof(PixelEngine::Context, output));
  header.regionIndex = region;
  header.sensorRect = tiling.SensorRectOf(chunk);
  header.chunk = chunk;
  header.tiling = tiling;
  header.frame = frame;
}

// Takes its rectangles from the header, and needs a sensor whose `descr` isn't null.
void UpdateSetup(const Sensor& sensor, std::uint32_t inputKind, RoiType type, bool correlation, std::uint8_t mergeRule,
                 const MiniMap& weights, Update& update) {
  const UpdateHeader& header = update.header;
  const Grid& grid = sensor.descr->focusGrid;
  Context& context = update.context;
  context.tag = Context::kTag;
  context.inputKind = static_cast<InputKind>(inputKind);
  // Just a starting value: Task::process replaces it with the pool's choice.
  context.implementation = SCALAR;
  context.lensPosition = header.frame.focusPos;
  Geometry& geometry = context.geometry;
  geometry.pattern = sensor.descr->pixelPattern;
  geometry.width = Quotient(header.sensorRect.w, grid.stepX);
  geometry.height = Quotient(header.sensorRect.h, grid.stepY);
  geometry.tileWidth = Quotient(header.tiling.tileSize.x, grid.stepX);
  geometry.tileHeight = Quotient(header.tiling.tileSize.y, grid.stepY);
  geometry.tilesAcross = header.chunk.w;
  geometry.tilesDown = header.chunk.h;

  if (inputKind == kShiftMap) ShiftMapSetup(sensor, header, context);
  if (inputKind < kShiftMap) {
    // Has to come after the geometry above, from which it derives the line records.
    PhasePixelsSetup(*sensor.descr, correlation, update);
    context.statistics.mergeRule = static_cast<MergeRule>(mergeRule);
    context.statistics.blocksReplaceRejected = ClassOf(type) == kClassTap || ClassOf(type) == kClassObject;
  }
  WeightMapSetup(weights, header, context);
}

}  // namespace PDAF
