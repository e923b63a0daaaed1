#pragma once

#include <algorithm>
#include "camfirm/common/AlgoMisc/AlgoMisc.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/AlgoControl/params/Bt709Curve.h"
#include "camfirm/filters/AlgoControl/params/NoiseParams.h"

// A colour-space conversion. The default is BT.601 at full range, from RGB to YCbCr.
struct sCLRProcColorRangeSetting {
  std::array<std::int16_t, 9> coefficient = {1224, 2404, 466, -691, -1356, 2048, 2048, -1715, -333};  // 4.12, by rows
  std::array<std::uint32_t, 3> inOffset = {};
  std::array<std::uint32_t, 3> outOffset = {0, 0x8000, 0x8000};
  std::array<std::uint32_t, 3> clipMin = {};
  std::array<std::uint32_t, 3> clipMax = {0xFFFF, 0xFFFF, 0xFFFF};
};
static_assert(sizeof(sCLRProcColorRangeSetting) == 68);

namespace algoctl {

constexpr std::uint32_t kToneCurveSqrt = 1;
constexpr std::uint32_t kToneCurve709 = 2;

// The tuning of one frame of a bracket, as the host sends it.
struct BracketTuning {
  std::uint8_t shKnob = kKnobNeutral;
  std::uint8_t rnfKnob = kKnobNeutral;
  std::uint8_t lceKnob = kKnobNeutral;
  std::uint8_t hrEnable = 0;
  std::uint32_t toneCurveType = 0;
  std::uint32_t reserved0[3] = {};
  std::uint32_t reserved1 = 0;
  std::uint32_t mbnrMode = 0;
  std::uint8_t chEn = 0;
  std::uint8_t reserved2[3] = {};
  MbnrStrengths mbnrStrengths = kNeutralMbnrStrengths;
  std::uint8_t pdcRawEnable = 0;
  std::uint8_t fpcDataEnable = 0;
  std::uint8_t toneCurve709 = 0;
  std::uint8_t multiPass = 0;
  std::uint32_t ltmProcMode = 0;
};
static_assert(sizeof(BracketTuning) == 52 && offsetof(BracketTuning, mbnrMode) == 24 &&
              offsetof(BracketTuning, mbnrStrengths) == 32 && offsetof(BracketTuning, multiPass) == 45 &&
              offsetof(BracketTuning, ltmProcMode) == 48);

}  // namespace algoctl

struct sCIspBracketingTuningInfo {
  static constexpr std::size_t kEntries = 21;

  // Empties the table. The tone-curve, focus-pixel and tone-mapping choices of its entries keep their values.
  void Reset();

  std::uint8_t count = 0;
  std::array<algoctl::BracketTuning, kEntries> entries;
  std::uint32_t poolType = 0;
};
static_assert(sizeof(sCIspBracketingTuningInfo) == 1100);

namespace algoctl {

constexpr std::uint32_t kLtmGridBytesMax = 35328;  // of a grid from the host

// The cells of local tone mapping.
struct LtmGrid {
  std::int32_t offsetX = 0;  // of the origin, in cells, 16.16
  std::int32_t offsetY = 0;
  std::uint16_t cellWidth = 0;
  std::uint16_t cellHeight = 0;

  bool operator==(const LtmGrid&) const = default;
};

struct LtmPlacement {
  sBTRegion region;
  LtmGrid grid;
};

// Where a slave camera lays its master's preview grid.
struct SlavePreviewGrid {
  sBTRect rect;
  LtmGrid grid;
};

struct ExposureSetting {
  std::uint32_t integrationTime = 0;  // in ticks of the sensor's pixel clock
  std::array<std::uint16_t, 4> gains = {};

  bool operator==(const ExposureSetting&) const = default;
};

// Local tone mapping.
struct LtmFields {
  struct Kept {
    LtmGrid ltmGrid;  // as the host has set it
    LtmPlacement ltmGridActive;
    SlavePreviewGrid slavePreviewGrid;
    sBTRect ltmInputRect;
  };
  struct Settings {
    bool ltmMetaDataEnable = false;
    bool ltmStatsSuppress = false;
    bool ltmStillGridAdjust = false;  // a still's grid is adjusted without a camera pair too; the generation decides
    std::uint16_t ltmReportA = kUnityQ8;  // the HDR exposure ratio for the tone curve
    float ltmScale = 1.0f;                // the exposure ratio of master and slave
  };
  struct Results {
    CBufferRef ltmBufCurrent;
    CBufferRef ltmBufPrevious;
    CBufferRef ltmBufStill;
    CBufferRef ltmBufHeld;             // the one from before a preflash, during the flash
    std::uint64_t ltmExposureRef = 0;  // the exposure that the grid was computed for: time and gains
    float ltmDigitalGainRef = 1.0f;
    float ltmExposureRatioRef = 1.0f;
  };
  struct Run : Results {
    CBufferRef ltmMetaBuffer;  // the one in force for this frame
    CBufferRef ltmAuxBuffer;   // a grid from the host
    bool ltmBufferNew = false;
    bool ltmConfigured = false;
    bool ltmRgbToneCurveEnable = false;
    std::uint32_t ltmProcMode = 0;
    bool ltmUsedGrid2 = false;  // the grid for the square-root tone curve is in the block
    bool ltmGridValid = false;  // ltmGridActive describes the grid in the block
    bool ltmCcmOn = false;
    std::uint32_t ltmFrameRef = 0;      // the frame that the grid was computed from
    std::int32_t ltmFrameCount = 0;     // its age
    std::uint32_t ltmLastSequence = 0;  // the same frame of the last preview's grid
    ExposureSetting ltmLastExposure;
    float ltmMasterExposureProduct = 0;  // for the slaves, while this channel is the master

    // The grid that the flow fetches. It lies in ltmMetaBuffer or in ltmAuxBuffer.
    CBuffer* ltmGridBuffer = nullptr;
    std::uint64_t ltmGridPtr = 0;
    std::uint32_t ltmGridBytes = 0;
    std::uint16_t ltmGridPitch = 0;  // in bytes
    std::uint16_t ltmGridWidthBytes = 0;
    std::uint16_t ltmGridRowsPadded = 0;
    std::uint16_t ltmStatOffsetX = 0;  // the frame's first entry in the grid
    std::uint16_t ltmStatOffsetY = 0;

    std::uint16_t ltmLinFiltShift = kUnityQ8;  // the gain that is left for after tone mapping
    std::uint32_t ltmStartFrame = 0;           // the first frame after a flash whose tones later ones follow

    // The slave of a pair uses its master's grid.
    bool ltmSharePreview = false;
    bool ltmShareStill = false;
    bool ltmBorderReplication = false;
  };
};

// The thumbnails and histograms of colour processing.
struct HithFields {
  static constexpr std::size_t kThumbnails = 6;
  enum Area { kThumbnail, kLocalHistogram, kGlobalHistogram };

  struct Kept {
    Size16 thumbnailSize;
    std::array<std::uint16_t, 2> thumbnailDownsample = {};  // x, y
    std::array<std::uint16_t, 4> localHistConfig = {};      // block sizes
    std::uint8_t localHistShift = 0;
    std::array<std::uint32_t, 3> hithAreaOffset = {};  // by Area
    bool hithLastPostStill = false;
  };
  struct Settings {
    std::array<sBTRegion, 2> hithRect = {};  // by Area
    std::array<std::uint16_t, kThumbnails> hithEnable = {};
    std::uint16_t hithEnableCount = 0;
    std::uint16_t hithParamA = 1;  // enables the local histogram
    std::uint16_t hithParamB = 1;  // enables the global histogram
    std::array<std::uint32_t, 2> hithAreaSize = {};
    bool bhistEnable = false;
  };
  struct Run {
    std::uint32_t thumbnailBufferSize = 0;    // in bytes
    std::uint32_t thumbnailBufferStride = 0;  // the entries of the local histograms; 0 without them
  };
};

inline void ThumbnailsCount(Topic<HithFields>& hith) {
  hith.hithEnableCount = hith.hithEnable.size() - std::ranges::count(hith.hithEnable, 0);
}

// Colour conversion, tone curves, local contrast and the sub-band merge.
struct ColourFields {
  struct Kept {
    // The gain grid of the high-pass path. ChannelInit sets these at every start.
    AlgoMisc::sCalcHPPGridLutConfig hppGridConfig = {};
    std::array<bool, 3> hppLutOverride = {};
    Curve weightMix = {};        // on its way from tone mapping to the sub-band merge
    Curve gtcCurveInForce = {};  // a copy, since the buffer that it came from may go
    sCLRProcColorRangeSetting colorRangeApplied;
  };
  struct Settings {
    std::array<sCLRProcColorRangeSetting, 2> clrCsc;  // video, still
    Curve gammaTable = baseGammaTable1;
    std::uint32_t gocGain = kUnityQ8;
    bool ccmHalfScale = false;
    std::uint16_t ltmLinFiltCoeff = kUnityQ12;  // the whole gain around tone mapping, for the high-pass path
    bool staticClutEnable = false;              // ParamReset takes it from the sensor's tuning
    Knobs lceKnob = kNeutralKnobs;
    std::uint8_t lceKnobActive = kKnobNeutral;

    std::uint32_t toneCurveType = kToneCurve709;
    bool toneCurve709Active = false;
    bool sqrtToneCurveActive = false;
    bool sqrtToneCurveLatched = false;
    bool toneCurveIgnore = false;
    std::uint16_t toneCurveId = 0;  // of the last curve received; the RGB histogram returns it to the tone-curve filter
    std::array<std::uint32_t, 2> toneCurveWords = {};  // the second is its number of entries

    bool hppAltFormat = false;
    std::uint16_t hppGridFormat = 0;
    std::uint16_t hppGridLines = 0;
    std::uint32_t hppGridOffset = 0;
  };
  struct Run {
    bool sqrtToneCurveEnable = false;
    CBufferRef toneCurveBuffer;
    bool toneCurveUpdated = false;  // the tone-curve setup has a new curve to program
    bool toneCurveLoaded = false;
    bool toneCurveFromFrame = false;  // the curve in the block suits the last frame only
    bool sbmConfigPending = true;
    CBufferRef sbmBuffer;  // the gain grid of the high-pass path
  };
};

constexpr Curve LinearCurve() {
  Curve curve{};
  for (std::size_t i = 0; i < kCurvePoints; ++i) curve[i] = i * 0xFFFF / (kCurvePoints - 1);
  return curve;
}

// What the host controls by hand.
struct ManualFields {
  // The indices of manualMode, and the mode in which the values below replace those of the algorithms.
  enum Control { kWhiteBalance, kColourMatrix, kToneCurve, kLtmGrid, kLtmToneCurve, kFlashWhiteBalance, kControls };
  static constexpr std::uint32_t kByHand = 2;
  static constexpr std::uint32_t kLtmColumns = 8, kLtmRows = 6, kLtmPaddedRows = 9;  // of the grid in pLTMData

  using WbGains = std::array<std::uint16_t, 4>;  // red, green, green, blue; 4.12
  using Ccm = std::array<std::int16_t, 9>;       // 4.12, by rows
  static constexpr WbGains kDefaultWbGains = {0x1DBB, 0x1000, 0x1000, 0x23DF};
  static constexpr Ccm kDefaultCcm = {6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996};

  struct Kept {};
  struct Settings {
    std::array<std::uint32_t, kControls> manualMode = {};
    WbGains wbGainManual = kDefaultWbGains;
    WbGains wbGainManualFlash = kDefaultWbGains;
    WbGains appliedWbGain = kDefaultWbGains;
    Ccm ccmManual = kDefaultCcm;
    Ccm appliedCcm = kDefaultCcm;
    Curve gtcManual = baseGammaTable1;
    Curve ltmGtcManual = LinearCurve();

    std::uint8_t* pLTMData = nullptr;  // on the heap; ParamReset and the record's destructor free it
    std::uint32_t ltmDataCapacity = 0;
    bool ltmDataFlag = false;        // the cells have colour matrices
    std::uint16_t ltmDataCount = 0;  // the pitch, in bytes
    bool ltmDataValid = false;       // the grid is new to the tone-mapping setup
  };
  struct Run {};
};

}  // namespace algoctl
