#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <span>

#include "camfirm/bases/FaceResult.h"
#include "camfirm/drivers/Algorithm/3A/AEParams.h"
#include "camfirm/drivers/Algorithm/3A/Thumbnail.h"
#include "camfirm/drivers/Algorithm/3A/TileMetering.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/service/RoiRecords.h"

// Metering by faces, on a grid of 16 x 16 tiles. Weights have 10 fraction bits.

struct sCAEFDExposureState {
  enum eFaceState : std::uint16_t { kNone, kAppeared, kHeld, kStable, kJustLost, kLost };

  AE::CentreWeights faceTileWeights = {};  // The area that faces cover; a whole tile is 256.
  std::uint32_t lastTileLuma[AE::kWeightGridSize][AE::kWeightGridSize] = {};
  eFaceState faceState = kNone;
  std::uint16_t faceWeightSmoothed = 0;
  std::int32_t prevTrimmedMean = 1;
  std::uint32_t prevFaceMean = 0;
  std::uint32_t prevBrightnessOut = 1;
  std::uint16_t frameCounter = 0;
  std::uint16_t framesWithFace = 0;
  std::uint16_t framesWithoutFace = 0;
  AE::ThumbnailImage prevThumb = {};
  std::uint32_t motionFrame = 0;  // The `frameCounter` of `prevThumb`.
  std::uint16_t stageActive = 0;
  std::uint16_t stageWeight = 0;
  std::uint16_t stageCount = 0;
};

// The intermediate results that are reported to the host, in this order.
struct sFDAEExposureDebugParams {
  std::int32_t faceMean = 0;
  std::int32_t cappedFaceWeight = 0;
  std::int32_t lowBin = 0;
  std::int32_t midBin = 0;
  std::int32_t highBin = 0;
  std::int32_t sceneTarget = 0;
  std::int32_t percentileRatio = 0;
  std::int32_t faceWeight = 0;
  std::int32_t brightness = 0;
  std::int32_t target = 0;
  std::int32_t darkTilesCut = 0;
  std::int32_t brightTilesCut = 0;

  std::array<std::uint32_t, 12> Words() const { return std::bit_cast<std::array<std::uint32_t, 12>>(*this); }
};

// The results without smoothing over time, for flash sequences.
struct sNonFilterParameters {
  std::uint32_t brightness = 0;
  std::uint32_t target = 0;
  std::uint32_t sceneMean = 0;
  std::uint32_t sceneTarget = 0;
  std::uint32_t faceMean = 0;
  std::uint32_t faceTarget = 0;
  std::uint32_t faceWeight = 0;
};

struct sBodyDebug {
  std::uint32_t weightSum = 0;
  std::uint32_t faceMean = 0;
  sCIspFDRect firstFace = {};
};

namespace AE {

constexpr std::uint32_t kFacesMax = 10;
constexpr std::uint32_t kHistogramBins = 256;
constexpr std::int32_t kFullWeight = 1024;

struct FaceBlock : ffwAllocated {
  sCAEFDExposureState state;
  sCAEFDExposureParameters params;
  sFDAEExposureDebugParams debug;
  sCIspFDProcDescr fdFaceDescr = {};
  sCIspFDRect fdFaceRectsRaw[kFacesMax] = {};
  std::uint16_t fdFaceImageWidth = 0;
  std::uint16_t fdFaceImageHeight = 0;
  sBodyDebug bodyDebug;
  std::uint32_t fdRoiFrame = 0;
  _sROIInfoNode body;  // The newest one.
};

struct FaceResults {
  std::uint32_t brightness = 0;
  std::uint32_t target = 0;
  sNonFilterParameters fdNonFilter;
  std::int16_t fdStageAverage = 0;
  std::int16_t fdStageWeight = 0;
  std::int16_t fdStageCount = 0;
  float fdExposureRatio = 1;  // What a stronger weight on the faces would do to the exposure.
};

// One frame's inputs. The rectangles are in pixels of the statistics.
struct FaceFrame {
  const TileMatrix& tiles;
  const TileMatrix& tileWeights;
  const std::uint32_t* histogram = nullptr;  // kHistogramBins; null is an empty one.
  std::span<const sCIspFDRect> faces = {};
  sCIspFDRect statsWindow = {};
  Thumbnail thumbnail = {};
  const _sROIInfoNode* body = nullptr;  // Null without a recent body.
  ThumbnailGeometry thumbnailGeometry = {};
  std::uint16_t lux = 0;
  std::uint32_t previousPercentileRatio = 0;
  float weightMultiplier = 1;
  bool reset = false;
  bool noClamp = false;
  bool emphasiseBrightTiles = false;
  bool noSmoothing = false;
  bool bodyDetection = false;
  bool stageEnabled = false;
  bool stageDetected = false;
};

// The brightness of the tiles under some faces, weighted by the area that they cover.
struct FaceCoverage {
  std::uint32_t area;  // A whole tile is 256.
  std::uint32_t mean;  // 0 if there is no area.
};
FaceCoverage CoverFaces(const TileMatrix& tiles, std::span<const sCIspFDRect> faces, const sCIspFDRect& window,
                        CentreWeights* areas = nullptr);

// Returns the first bin at which the running count reaches `count`, or -1.
std::int32_t BinReaching(std::span<const std::uint32_t> histogram, std::uint64_t count);

}  // namespace AE

// Blends the brightness of the faces and of the scene, and the targets of both. Updates the block's state and records.
void computeExposureParameters(const AE::FaceFrame& frame, AE::FaceBlock& block, AE::FaceResults& results);

// Averages the inner half of each face. Returns false, and an average of 0, if the faces cover no tile.
bool estimateCorefaceAve(const AE::TileMatrix& tiles, int columns, int rows, std::span<const sFloatRect> faces,
                         int* average);

// Returns the mean of the brightest block of 8 x 8 tiles.
std::uint32_t calculateStageAverage(const AE::TileMatrix& tiles);

// The square root, rounded down.
std::uint32_t sqrti(std::uint32_t value);
