#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/PDE/PceDepth.h"
#include "interproc/HostMetaData.h"

// What the depth filter exchanges with the host and with other filters.

#pragma pack(push, 4)

// The end of a reference frame's file.
struct sTolvinRefTrailer {
  std::uint32_t index;
  std::uint32_t subMode;
  double temperature;  // Of the projector, in degrees Celsius.
  std::uint32_t word;
};
static_assert(sizeof(sTolvinRefTrailer) == 20);

// The host's commands that read and replace the calibration.
struct sPDECalDataGet {
  std::uint32_t header[3];
  std::uint8_t loaded;  // Without a calibration nothing else is written.
  std::int16_t predOffsetX;
  std::int16_t predOffsetY;
  sCIspCmdChTolvinCalibration calibration;
  sShiftParams shiftParams;
  PCEDepthConfig config;
};
static_assert(sizeof(sPDECalDataGet) == 13556 && offsetof(sPDECalDataGet, calibration) == 20);
struct sPDECalDataSet {
  std::uint32_t header[3];
  sCIspCmdChTolvinCalibration calibration;
};
static_assert(sizeof(sPDECalDataSet) == 13140);

// The host's report on a GMC run, its correction of the calibration. Most values only pass on into the metadata.
struct sGMCResult {
  static constexpr double kRemoteFailure = -100, kNotStarted = -102;  // The firmware's own values of `status`.

  double reserved0[5] = {};
  double count = 0;
  double reserved48[25] = {};
  std::uint64_t corrections[3] = {};
  double reserved272[7] = {};
  double length0 = 0;  // In the calibration's unit, like the next.
  double reserved336[3] = {};
  double length1 = 0;
  double reserved368 = 0;
  double status = 0;  // 0, or a negative code.
  double angles[7] = {-1, -1, -1, -1, -1, -1, -1};
  double reserved440 = 0;
  double moreAngles[2] = {-1, -1};
  double reserved464[16] = {};
};
static_assert(sizeof(sGMCResult) == 592 && offsetof(sGMCResult, status) == 376);

struct sGMCExchange {
  static constexpr std::uint32_t kProcedure = 13, kVersion = 4;
  enum Kind : std::uint32_t { kIrProjector, kColour };

  std::uint32_t version;
  std::uint32_t subMode;
  PCEDepthConfig config;
  std::uint8_t facePresent;
  sBTRect face;
  Kind kind;
  std::uint32_t scanStep;
  sShiftParams shiftParams;
  sGMCResult result;
};
static_assert(sizeof(sGMCExchange) == 1036 && offsetof(sGMCExchange, result) == 444);

// The depth section of the host's metadata.
struct sCIspMetaDataSharedPDE {
  static constexpr eCISPMetaDataField kIndex = kHostMetaDepthFace;
  static constexpr std::uint32_t kVersion = 0x11007;
  static constexpr std::uint32_t kFaceFromColour = 1'000'000'000;  // A `faceSize`.

  struct Gmc {
    std::uint16_t state;
    std::int16_t count;
    std::uint64_t corrections[3];
    double lengths[2];  // Pixels of the projector.
  };
  struct Lens {
    double focal;  // In the calibration's unit.
    double cx;     // Pixels.
    double cy;
  };
  struct Pose {
    double rotation[9];
    double position[3];
  };

  std::uint32_t version;
  std::uint16_t referenceIndex;  // Plus 1000 times the selection mode.
  std::uint32_t referenceType;
  std::uint16_t regsType;  // Plus 1000 times the projector's adjustment mode.
  std::uint16_t width;
  std::uint16_t height;
  float scale;
  std::uint32_t depthBin0;
  Gmc gmc;
  std::int16_t gmcControllerStatus;
  std::uint16_t gmcStatus;
  std::uint16_t projectorSafe;
  std::uint16_t probingRan;
  std::uint16_t probingValid;
  std::int16_t probingResult;
  std::uint16_t faceValid;
  sBTRect face;
  std::uint32_t faceSize;
  Lens ir;
  Lens rgb;
  Pose rgbPose;
  Pose referencePose;
  double disparityOffset;
  double disparityScale;
  std::uint32_t frontStereo;  // The fields from here to `s2dScale` are that road's.
  std::uint32_t stereoDepthBin0;
  Gmc colourGmc;
  std::int16_t colourControllerStatus;
  std::int16_t predOffsetX;  // The rear pair writes it too.
  std::int16_t predOffsetY;
  double engineScale;
  double s2dOffset;
  double s2dScale;
  std::uint8_t complete;
};
static_assert(offsetof(sCIspMetaDataSharedPDE, gmcControllerStatus) == 72 &&
              offsetof(sCIspMetaDataSharedPDE, ir) == 108 && offsetof(sCIspMetaDataSharedPDE, disparityOffset) == 348 &&
              offsetof(sCIspMetaDataSharedPDE, predOffsetX) == 418 &&
              offsetof(sCIspMetaDataSharedPDE, complete) == 448);

#pragma pack(pop)

// The data message on "PDE2IC".
struct sPDEProjectorSafety {
  static constexpr std::uint32_t kUnsafe = 0x10000;

  std::uint32_t word;  // The sub mode, perhaps with kUnsafe.
  std::uint32_t frameNumber;
  std::uint64_t timestamp;
};

// The context of the buffer message on "PDE2IC": the corrections of the wide camera's principal point and focal length.
struct sPDEGMSFit {
  double ppx = 0;
  double ppy = 0;
  double efl = 1;
  std::uint16_t counter = 0;
};

// The context of a message on CPDEPROC_INPUT_GMS_LOOP.
struct sPDE_GMSOutputConfig {
  double ppx;
  double ppy;
  double inverseEfl;
  std::int32_t counter;
  std::uint32_t frameNumber;
};
