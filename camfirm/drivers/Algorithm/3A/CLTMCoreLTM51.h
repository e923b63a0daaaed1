#pragma once

#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/LTMRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct sLensShadingMeta;
struct sLTMStateParams;

// How local tone mapping divides one direction of an image. Lengths are in pixels.
struct sLTMBlockAxis {
  std::uint32_t blocks = 0;
  std::uint32_t blockSize = 0;
  std::uint32_t margin = 0;         // before the first block
  std::uint32_t halfGridStart = 0;  // of the histogram blocks, which overlap their neighbours by half a block
  std::int32_t phase = 0;           // of the grid's origin, in blocks, 16.16

  std::uint32_t AreaSize() const { return blocks * blockSize; }
  std::uint32_t HalfGridSize() const { return AreaSize() + blockSize / 2; }
  std::uint32_t HistogramBlockSize() const { return blockSize + blockSize / 2; }
  // The thumbnail has four pixels for each block.
  std::uint32_t ThumbnailStep() const { return blockSize / 4; }
  std::uint32_t ThumbnailSize() const { return 4 * blocks; }
};

struct sLTMBlockGeometry {
  sLTMBlockAxis x;
  sLTMBlockAxis y;
  std::uint8_t shift = 0;  // brings the pixels of a histogram block below 2^17
};

// The tuning of local tone mapping. Light levels are in lux, and luminances in candela per square metre.
struct LTCParams {
  float highlightCompression = 0;
  float blockToSceneMix = 0.3f;
  float highlightSplit = 0.5f;        // the exponent of the preferences
  float highlightSplitBright = 0.5f;  // These two replace it for the RGB tone curve.
  float highlightSplitDark = 0.25f;
  float levelLow = 4;  // The brightness weight rises from 0 to 1 between these two.
  float levelHigh = 1023;
  float levelFloor = 7;
  int smoothingPasses = 4;
  float highlightGain = 1.2f;
  float shadowGain = 1.5f;
  float slopeLimitFactor = 3;
  float flareFraction = 0.02f;
  int flareCap = 2;  // bins
  float referenceLevel = 300;
  float adaptationExponent = 0.6f;
  float highlightLevelScale = 150;
  float displayRange = 300;  // The display's luminances run from `displayBlack` over this range.
  float displayBlack = 5;
  float shadowProtection = 0.2f;  // the part of the range that keeps its contrast
  float shadowProtectionRgb = 0.18f;
  float darkAdaptation = 0.002f;
  float highlightWeight = 0.3f;
};

// The algorithm of local tone mapping.
//
// The image is divided into at most 8 x 6 blocks. From the light level, the exposure and a thumbnail the core models
// how the scene's tones were perceived. It shares the display's range among the bins of the whole image's histogram,
// and then, bounded by that result, among those of each block. The blocks' curves are smoothed across the grid,
// filtered over time, and written as the hardware's table, together with a global curve that subtracts flare and
// optionally with a colour matrix for each block. Only the temporal filters carry anything from one frame to the next.
class CLTMCoreLTM51 : public CObject {
 public:
  static constexpr std::uint16_t kFullStrength = 256;

  CLTMCoreLTM51(const char* name, CObject* parent) : CObject(name, parent) {}

  // Centres at most 8 x 6 blocks in the image. An image below 48 pixels in a direction has no blocks in it.
  static sLTMBlockGeometry GetLTMBlockSize(std::uint32_t width, std::uint32_t height);
  // Rounds a number of 16-bit entries up to `alignment` bytes.
  static std::uint16_t ComputeLUTOutAlignedWidth(std::uint32_t entries, std::uint32_t alignment);

  virtual int Init(std::uint16_t width, std::uint16_t height, eLTMMode mode);  // Does nothing if it is initialised.
  virtual int Reset(std::uint16_t width, std::uint16_t height);                // Does nothing unless it is.
  virtual void Reset();
  virtual void DeInit() { initialised_ = false; }
  virtual int Configure(const sLTMConfigureParams*) { return 0; }
  virtual int GetStates(sLTMStateParams*) { return 0; }
  // Fills the tables to which `out` points. Returns kFailed if there are none: before Init, and in bypass mode.
  virtual int Process(const sImageMetaData& image, const fdLTMMetaData& faces, const sLTMStatistics& statistics,
                      const sLensShadingMeta*, sLTMMetaData& out);
  virtual void SetMode(eLTMMode mode) { mode_ = mode; }
  virtual void setFOVCoordinates(const float corners[4][2]);
  virtual bool AreAllFilterBuffersInitialized() const { return filtersPrimed_; }

 private:
  struct Frame;

  void LTMInit_LTM51(std::uint16_t width, std::uint16_t height, eLTMMode mode);
  void LTMReset_LTM51(std::uint16_t width, std::uint16_t height);
  float FullBrightness() const { return perceptualCurve_.back(); }
  std::span<ltm::Curve> BlockCurves() { return {blockCurves_, static_cast<std::size_t>(grid_.Blocks())}; }

  // The steps of a frame, in their order.
  void HeaderWrite(const sImageMetaData& image, sLTMMetaData& out) const;
  void SceneMeasure(Frame& frame);
  void makeScaleGlobLUT(float encodedShare);
  void SlopeLimitsModel(const Frame& frame);
  void SlopeLimitsSoften(const Frame& frame, float weight);
  void ToneAllocate(const Frame& frame);
  void updateGlobalLUTWithFlareSubtraction(const Frame& frame, const ltm::Curve& globalBrightness);
  void GlobalCurvesWrite(const Frame& frame, sLTMMetaData& out);
  void ColourPrepare(const sImageMetaData& image, const fdLTMMetaData& faces);
  void GridWrite(const sImageMetaData& image, sLTMMetaData& out);
  void BlockMatrixWrite(int block, std::uint16_t* out) const;
  void calcBracketHDR_LTC(sLTMMetaData& out) const;

  bool initialised_ = false;
  eLTMMode mode_ = {};
  sLTMBlockGeometry geometry_;
  ltm::Grid grid_;
  LTCParams params_;
  float fieldOfView_[4][2] = {};
  const ltm::TransferTables transfer_;
  ltm::Curve perceptualCurve_ = {};  // the brightness at each output level of the display
  ltm::Curve baseCurve_ = {};        // its inverse
  ltm::Bins knotWeights_ = {};       // of the slope limits in HDR frames

  // The temporal filters.
  bool filtersPrimed_ = false;
  bool firstFrameDone_ = false;
  float previousExposure_ = 0;
  ltm::Curve previousCurves_[ltm::kBlocksMax] = {};
  ltm::Curve previousMeanCurve_ = {};
  ltm::GlobalCurve filteredGlobalLut_ = {};
  ltm::GlobalCurve heldRgbCurve_ = {};

  // The current frame's work, which is too large for the stack.
  ltm::Peaks peaks_;
  ltm::SceneHistograms scene_ = {};
  ltm::Bins sceneLimits_ = {};
  ltm::Bins blockLimits_ = {};
  ltm::Curve scaleCurve_ = {};  // the base curve, through the inverse of the global table
  ltm::Curve blockCurves_[ltm::kBlocksMax] = {};
  ltm::Curve meanCurve_ = {};
  ltm::GlobalCurve globalLut_ = {};
  ltm::GlobalCurve rgbCurve_ = {};
  ltm::WeightMap matrixWeights_ = {};
  std::array<std::int32_t, 9> matrix_ = {};
};
