#pragma once

#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/filters/AlgoControl/params/Topic.h"
#include "camfirm/filters/FESTAT/CFEStatRecords.h"

class CBuffer;

namespace algoctl {

constexpr std::size_t kStatInstances = 2;
constexpr std::size_t kStatDmas = 7;
using StatDmaSwitches = std::array<bool, kStatDmas>;

// The lens-shading grid of the statistics path, at full resolution.
struct StatLscGrid {
  std::uint16_t intervalH = 0;  // pixels between two nodes, minus 1
  std::uint16_t intervalV = 0;
  std::uint16_t offsetX = 0;  // of the image in its first cell
  std::uint16_t offsetY = 0;
  std::uint16_t spacingX = 0;
  std::uint16_t spacingY = 0;
};

// The geometry of a statistics instance at full resolution, from which DecimationAndCropUpdate derives what the
// hardware gets. ResetDecimationSetting sets it back.
struct StatGeometry {
  std::uint8_t hShift = 0;  // the decimation in force
  std::uint8_t vShift = 0;
  std::uint8_t decimationH = 0;  // the decimation asked for
  std::uint8_t decimationV = 0;
  bool decimationChanged = true;

  // The crop in front of the block. A width or height of 0 means that there is none in that direction.
  std::uint32_t cropOffsetX = 0;
  std::uint32_t cropOffsetY = 0;
  std::uint32_t cropWidth = 0;
  std::uint32_t cropHeight = 0;
  sBTRect cropScaleWindow;

  std::array<sBTRect, kFEStatsAEAWBWindows> aeAwbWindow = {};
  std::array<sBTRect, kFEStatsAFWindows> afWindow = {};
  std::array<sBTRect, kFEStatComponents> componentRegion = {};  // by eCFEStatComponent
  std::uint16_t tileIntervalV = 0;
  std::uint16_t tileIntervalH = 0;
  StatLscGrid lscGridCopy;
  std::uint16_t thumbnailDsH = 0;
  std::uint16_t thumbnailDsV = 0;
  std::uint16_t localHistBlockW = 0;
  std::uint16_t localHistBlockH = 0;
  sCFEStatFPNSConfig fpnsConfig{};
};

// The lens-shading table that the statistics path fetches for this frame.
struct StatBufferInfo {
  CBuffer* statLscBuffer = nullptr;  // belongs to the frame
  std::uint32_t statLscTableSize = 0;
  std::uint64_t statLscTableAddress = 0;
  std::uint32_t statLscDmaMode = 0;
  std::array<std::uint16_t, 4> statLscDmaSetting = {};
};

struct SavedAfWindow {
  bool enabled = false;
  sBTRect window;
};

// One instance of the front-end statistics block. StatsParamReset resets it, also when the channel stops.
struct StatFields {
  static constexpr std::array<std::int16_t, 3> kDefaultAfBayerYBase = {4899, 9617, 1868};  // BT.601, 2.14
  static constexpr std::array<std::int16_t, 16> kDefaultAfHorzFiltCoef = {
      -871, -1149, -1358, 6757, -871, -1149, -1358, 6757, -871, -1149, -1358, 6757, -871, -1149, -1358, 6757};

  struct Kept {
    _FE_3A_Stats_Tq11 statHeader = {};  // every output record gets a copy
    std::uint32_t statInputWidth = 0;
    std::uint32_t statInputHeight = 0;
    std::array<std::int16_t, 9> cscConfig = {};  // as last read back from the driver
    std::array<std::int16_t, 9> csc2Config = {};
    bool af4fdSourceSelect = false;
  };
  struct Settings : StatGeometry {
    bool colorHistCaptureRequest = false;
    std::uint32_t* colorHistCaptureDest = nullptr;
    std::uint32_t pixelOutputSrc = 7;   // an eFEStatsPixelOutputSrc
    std::uint32_t pixelOutputDest = 0;  // an eFEStatsPixelOutputDest
    std::array<std::uint32_t, 4> blcGainRecip = Filled<std::uint32_t, 4>(kUnityQ12);
    std::array<std::uint32_t, 4> blcOffset0 = {};
    std::array<std::uint32_t, 4> blcOffset1 = {};
    std::array<std::uint16_t, 2> cropScaleParam = {};
    bool cropScaleChanged = false;

    std::uint16_t af4fdParam = kUnityQ12;  // white balance's face window over the face; 4.12
    std::uint16_t af4fdWindowIndex = kFEStatsNoWindow;
    bool af4fdEnable = false;
    bool af4fdEnableChanged = false;
    std::uint64_t af4fdSource = 0;  // the reset makes it the channel itself
    sBTRect af4fdFaceRect;          // in thousandths
    sBTRect af4fdSavedWindow;
    sBTRect af4fdWindow;
    float faceSize = 0;  // the diagonal, in pixels
    bool faceLargeEnough = false;
    sBTRect awbFaceWindow;
    bool IsFaceWindowInForce() const { return af4fdSavedWindow != af4fdWindow; }

    bool bracketAFConfigured = false;
    bool bracketRestorePending = false;
    bool bracketWindowsSaved = false;
    std::array<sBTRect, kFEStatsAFWindows> bracketAFWindow = {};
    std::array<SavedAfWindow, kFEStatsAFWindows> savedAfWindows = {};
    std::array<sBTRect, kFEStatsAFWindows> afWindowLatched = {};
    std::uint16_t floatingWindowIndex = kFEStatsNoWindow;
    sBTRect floatingWindow;
    sBTRect floatingWindowCopy;
    std::array<std::int16_t, 3> afBayerYBase = kDefaultAfBayerYBase;
    std::array<std::int16_t, 16> afHorzFiltCoef = kDefaultAfHorzFiltCoef;

    bool localHistMetaDataEnable = false;
    sCFEStatsOutConfig statsOutConfig;
    std::uint32_t statBufferSize = kFEStatsTileOffset;  // in bytes
    PDAF::Sensor pdpInfo;
    bool statFocusPixelEnable = true;
    bool rawAvgMode = false;
    bool blackLevelOn = true;      // frames with the host's own settings go without it
    bool afStatsHoldCopy = false;  // of the last frame
    bool afStatsHoldAuxCopy = false;
    StatDmaSwitches statDmaEnable = {};  // of this frame
  };
  struct Run {
    bool statEnable = false;
    bool statEnableActive = false;  // the instance runs for this frame
    StatBufferInfo statBufferInfo;
  };
};

using StatInstance = Topic<StatFields>;

}  // namespace algoctl
