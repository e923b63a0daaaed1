#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/common/controller/target/ChannelOutputs.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/FEStatConfig.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/filters/AlgoControl/params/NoiseParams.h"

class CBuffer;
class CDPCVorte;
class CFEStat;
class CVisionResize;

struct sDSCTemporalFilter {
  enum eState : std::uint32_t { STOPPED = 0, RUNNING = 2 };

  bool enabled = false;
  bool configured = false;
  std::uint16_t parameter[2] = {};
  void* reference = nullptr;  // the last frame's buffer
  std::uint32_t state = STOPPED;
  std::uint32_t stride = 0;
  void* motionHistory = nullptr;
  std::uint32_t motionHistoryStride = 0;
};

struct sDSCSpatialFilter {
  bool rnfPair[2] = {true, true};  // the second one enables the filter
};

// Tiles cover `region`, in thousandths of what the current output shows.
struct sDSCStatGrid {
  std::uint16_t columns = 16;
  std::uint16_t rows = 16;
  sCIspRectNormalized region = {50, 50, 900, 900};
};

// Set by the host; what is pending is applied again whenever the channel starts.
struct sDSCStatConfig {
  sFEStatCSCConfig csc;
  sFEStatCSC2Config csc2;
  sFEStatColorHistConfig colorHist;
  std::uint16_t gamma[kFEStatGammaEntries] = {};
  bool cscPending = false;
  bool colorHistPending = false;
  bool gammaPending = false;
};

struct sDSCVisionOutput {
  sBTRect crop;
  std::uint16_t width = 0;  // 0: unset
  std::uint16_t height = 0;
  std::uint32_t format = 0;
};

struct sDSCDataFile {
  std::uint32_t address = 0;
  std::uint32_t size = 0;
};

// What a raw frame from the host replaces with its own.
struct sDSCSensorGeometry {
  sBTRect sensor;
  std::uint16_t rawWidth = 0;
  std::uint16_t rawHeight = 0;
  sBTRect zoomCrop;
  sBTRect outputCrops[2];
  sDSCFrontEndScaler fes;
};

// The strengths of noise reduction, for each use case.
struct sDSCNoiseKnobs {
  std::uint8_t raw[algoctl::kUseCases] = {};
  sIspMBNRConfigInfo multiBand[algoctl::kUseCases];
};

// What the controllers add to a channel from generation 8 on.
struct sDSCChannelInfoTq8 : ffwAllocated {
  static constexpr std::uint32_t kNoPixelOutput = 0xffffffff;

  // For a channel whose filters are new.
  void SetupDefaults() {
    spatialFilter = {};
    statConfig.cscPending = statConfig.colorHistPending = statConfig.gammaPending = false;
    pixelOutput = kNoPixelOutput;
    component6 = localHistogramInhibited = false;
    vision = {};
  }

  CFEStat* statistics = nullptr;
  CDPCVorte* defectPixels = nullptr;
  CVisionResize* visionResize = nullptr;

  sDSCTemporalFilter temporalFilter;
  sDSCSpatialFilter spatialFilter;
  sDSCStatGrid grid;
  sDSCStatConfig statConfig;
  std::uint32_t pixelOutput = kNoPixelOutput;  // source of the statistics filter's pixel output
  bool component6 = false;
  bool localHistogramInhibited = false;
  sDSCVisionOutput vision;
  std::optional<sDSCSensorGeometry> replacedGeometry;  // until raw processing ends
  sDSCNoiseKnobs replacedNoise;                        // with it, if that began in a pause
  sDSCDataFile dataFile;
};
