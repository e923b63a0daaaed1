#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/PDAF/FocusTuning.h"

// The pixel engine's working record. The host may run the engine on it, so every offset is part of the interface.
namespace PDAF::PixelEngine {

inline constexpr int kTilesMax = 128;
inline constexpr int kInputWindows = 2;  // the two raw scalers, side by side
inline constexpr int kDirections = 2;    // of the correlation: along rows, and along columns
inline constexpr int kPasses = 2;        // of the histogram, each with its own block size
inline constexpr int kPhaseBins = 14;
inline constexpr int kKinds = 4;
inline constexpr int kPercentiles = 5;
inline constexpr int kFlareLevels = 4;
inline constexpr int kWeightMapBytes = 6144;

enum InputKind : std::uint32_t { kFpcAfe, kFpcAfeDual, kAfe, kAfeDual, kShiftMap, kInputKinds, kNoInput = ~0u };
enum Implementation : std::uint32_t { SCALAR, NEON64 };
enum MergeRule : std::uint8_t { kKeepLarger, kKeepSmaller, kKeepValid };

constexpr bool HasFpcPlane(std::uint32_t kind) { return kind == kFpcAfe || kind == kFpcAfeDual; }

// Sizes are in cells of the sensor's focus grid.
struct Geometry {
  // The part of the update that one input window holds.
  struct AFE {
    static constexpr std::int32_t kAbsent = -1;

    std::uint32_t columns, rows;  // of the window
    std::uint32_t firstColumn, firstRow, endColumn, endRow;
    std::int32_t horizontalKind, verticalKind;  // of the part's first pixel of each direction
    std::uint32_t verticalMode;
    std::uint32_t fpcOffset;       // bytes to the part's first FPC record
    std::uint32_t fpcRowBytes[2];  // of its first row, and of the other kind of row
  };

  int Tiles() const { return tilesAcross * tilesDown; }

  std::uint32_t pattern;
  std::uint32_t width, height;
  std::uint32_t tileWidth, tileHeight;
  std::uint16_t tilesAcross, tilesDown;
  AFE afe[kInputWindows];
};

// The bytes of a plane from `first` up to `end`.
struct PlanePart {
  std::uint64_t first = 0, end = 0;
};

// How the lines of one direction are summed into bands, and each band is cut into chunks.
struct LineRecord {
  static constexpr int kBandsMax = 4;

  std::uint32_t bandsPerTile;
  std::uint32_t minBandHeight;
  std::uint32_t bandHeights[kBandsMax];
  std::uint32_t bands;
  std::uint32_t samples;  // in each line
  std::uint32_t upsampling;
  std::uint32_t upsampledLength;
  std::uint32_t firstSample, endSample, chunkLength;  // in upsampled samples
  std::uint32_t chunksPerRow;
};

struct ShiftMapGeometry {
  std::uint16_t firstColumn, firstRow, endColumn, endRow;
  std::uint16_t stride;  // bytes
  std::uint16_t tileWidth, tileHeight;
};

struct WeightMapGeometry {
  std::uint16_t width, height, stride;
  std::int32_t firstColumn, firstRow, columnStep, rowStep;  // of the tiles, in 1/256 samples
};

struct StatisticsTuning {
  struct TextureLevel {
    std::int16_t spreadLimit;  // -1: none
    std::int16_t variance;     // the relative variance from which a tile has texture, in 1/10000
  };
  struct WeightTest {
    bool on;
    std::uint32_t countDivisor, weightScale, weightEnough, countEnough;
  };

  std::int8_t binShift;
  float magnitudeDivisor;
  std::uint32_t blockSize[kPasses];
  float mixingStrength;
  bool blocksReplaceRejected;  // also tiles without texture or with too large a gain error take a block's result
  TextureLevel texture[4];
  MergeRule mergeRule;
  alignas(4) bool textureTest;
  alignas(4) bool rangeTest;
  std::int32_t lowestTarget, highestTarget;
  WeightTest weightTest[kPasses];
  bool gainErrorTest;
  float gainErrorLimit, gainErrorLimitWithFlare;
};

struct CorrelationTuning {
  std::uint32_t on;
  std::int32_t firstShift, lastShift;
  std::int32_t noiseGain;
  bool saturationTest;
  std::uint32_t saturationLevel;
  std::uint16_t saturatedRows;
  alignas(4) bool secondPeakTest;
  float localMaximumMargin, secondPeakMargin, flatPeakMargin, rangeMargin;
  std::int16_t aggregationSize;
  std::int32_t contrastScale;
  bool passedChunksOnly;
  std::uint32_t chunkContrastLimit;
  float chunkConfidenceLimit;
  std::uint32_t contrastAtLimit, contrastAtFullConfidence;
  float tileConfidenceLimit;
};

struct ShiftMapTuning {
  std::uint32_t on;
  std::uint8_t reserved;
  std::uint32_t minCount;
  std::uint32_t centralPercent;
  std::int16_t valueOffset;
  std::uint16_t scale;  // in 1/32768
  std::uint16_t neighbourhood;
};

struct WeightMap {
  bool on;
  std::uint8_t low, high;
  std::uint8_t samples[kWeightMapBytes];
};

struct FlareTuning {
  bool on;
  std::uint8_t percentages[kPercentiles];
  float thresholds[kFlareLevels][kPercentiles];  // a negative one rules its level out
};

typedef std::uint64_t __attribute__((aligned(4))) Sum64;

struct TileStatistics {
  struct {
    Sum64 count, magnitude, phase;
  } bins[kPhaseBins];  // by magnitude class: first the negative phases, then the positive ones
  struct {
    std::uint32_t count, whole, half;
  } kinds[kKinds];
  std::uint32_t count;
  Sum64 sum, squares;
};

struct ChunkRecord {
  static constexpr int kSlots = 17;

  struct Sums {
    float left, leftSquared, right, product, rightSquared;
  } slots[kSlots];  // one for each shift
  std::uint32_t count;
  float confidence, shift;
  std::uint32_t contrast;  // 16.16
  bool passed;
};

struct ShiftMapBin {
  std::int32_t sum;
  std::uint32_t count;
};

// A tile's bins, from the most negative phase to the most positive one.
struct BinSummary {
  std::uint32_t count[kPhaseBins], magnitude[kPhaseBins];
  std::int32_t defocus[kPhaseBins];
  std::uint8_t textured;
};

struct HistogramResult {
  std::uint32_t count, weight;
  std::int32_t defocus16;
  std::uint32_t textured;
};

struct GainRecord {
  std::uint32_t count[kKinds], whole[kKinds], half[kKinds];
};

struct Result {
  enum Flags : std::uint8_t {
    kNoTexture = 1 << 0,
    kUnconfirmed = 1 << 1,
    kOutOfRange = 1 << 2,
    kTooWeak = 1 << 3,
    kGainError = 1 << 4,
    kValid = 1 << 5,
    kSecondPass = 1 << 6,
    kNotFromHistogram = 1 << 7,
  };

  bool IsValid() const { return flags & kValid; }

  std::uint32_t count;  // samples; for the correlation its score, in thousandths
  std::uint32_t confidence;
  float defocus;    // in lens positions; positive asks for a larger position
  float gainError;  // negative: not measured
  float crossCheckWeight;
  std::uint8_t flags;
};

struct TileResult {
  enum { kHistogram, kCorrelation, kResults };

  Result results[kResults];
  std::uint8_t weight;  // from the weight map
};

struct Output {
  struct Flare {
    // Ignores an error that was not measured, and one for which there is no room.
    void Append(float gainError) {
      if (gainError >= 0 && count < kTilesMax) gainErrors[count++] = gainError;
    }

    std::uint16_t count;
    float gainErrors[kTilesMax];
    float percentiles[kPercentiles];
    std::uint8_t percentages[kPercentiles];
    alignas(4) std::uint8_t level;
  };

  std::uint32_t lensPosition;
  HistogramResult histograms[kPasses][kTilesMax];
  GainRecord gains[kTilesMax];
  TileResult tiles[kTilesMax];  // row by row
  Flare flare;                  // On entry it may list the gain errors of tiles outside the update.
};

struct ScratchBuffer {
  enum { kLeft, kRight, kSaturation, kUpsampledLeft, kUpsampledRight, kCount };

  std::uint32_t offset, size, capacity;
};

// The description and the output must be zero before they are written. A host's engine gets all else as zeros, too.
struct Context {
  static constexpr std::uint32_t kTag = 272;
  static constexpr int kChunksMax = 512;

  float DefocusGain() const { return phaseGain * defocusGain; }

  std::uint32_t tag;
  InputKind inputKind;
  Implementation implementation;
  Geometry geometry;
  LineRecord lines[kDirections];
  ShiftMapGeometry shiftMapGeometry;
  WeightMapGeometry weightMapGeometry;

  std::uint32_t lensPosition;
  float phaseOffset, phaseGain, defocusGain;  // defocus = (phase - offset) * both gains
  std::uint32_t reserved;
  StatisticsTuning statistics;
  CrossCheck crossCheck;
  CorrelationTuning correlation;
  ShiftMapTuning shiftMap;
  WeightMap weightMap;
  FlareTuning flare;

  TileStatistics accumulators[kTilesMax];
  ChunkRecord chunks[kDirections][kChunksMax];
  ShiftMapBin shiftMapBins[kTilesMax][kPhaseBins];
  BinSummary summaries[kTilesMax];
  GainRecord gains[kTilesMax];
  Output output;
  ScratchBuffer scratchLayout[ScratchBuffer::kCount];
  std::uint32_t reserved2;
  std::uint8_t scratch[32768];
};
static_assert(sizeof(Output) == 17448 && offsetof(Output, tiles) == 0x2804 && offsetof(Output, flare) == 0x4204);
static_assert(offsetof(Context, lines) == 0x84 && offsetof(Context, shiftMapGeometry) == 0xF4 &&
              offsetof(Context, weightMapGeometry) == 0x104 && offsetof(Context, lensPosition) == 0x11C);
static_assert(offsetof(Context, statistics.mergeRule) == 0x156 && offsetof(Context, statistics.weightTest) == 0x168 &&
              offsetof(Context, crossCheck) == 0x19C && offsetof(Context, correlation.aggregationSize) == 0x290);
static_assert(offsetof(Context, shiftMap) == 0x2B0 && offsetof(Context, weightMap.samples) == 0x2CB &&
              offsetof(Context, flare.thresholds) == 0x1AD4 && offsetof(Context, chunks) == 0xE524);
static_assert(offsetof(Context, shiftMapBins) == 0x68524 && offsetof(Context, output) == 0x72B24 &&
              offsetof(Context, scratch) == 0x76F8C && sizeof(Context) == 520076);

}  // namespace PDAF::PixelEngine
