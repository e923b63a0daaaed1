#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/controller/target/uCIspCmd.h"
#include "camfirm/common/misc/Rectangles.h"

// The replies that describe a camera to the host. A pool is given by its number in the pool manager.

struct sCIspCmdChCameraConfigGet {
  static constexpr std::uint16_t kCurrentLength = 160;  // the reply about the current configuration ends here

  sCIspControllerCmdHdrCh header;
  std::uint32_t configuration;
  std::uint32_t width;
  std::uint32_t height;
  std::uint16_t horizontalBinning;
  std::uint16_t verticalBinning;
  std::uint32_t pixelFormat;
  std::uint32_t previewPool;
  std::uint32_t previewAlignment[6];
  std::uint32_t sensorRawPool;
  std::uint32_t sensorRawAlignment[2];
  std::uint32_t rawProcPool;
  std::uint32_t frameRate;  // 8.8 frames per second, as are the next two
  std::uint32_t minFrameRate;
  std::uint32_t maxFrameRate;
  std::uint32_t binningModes;  // a bit for each of three
  std::uint32_t pixelClock;    // Hz
  std::uint32_t yccPool;
  std::uint32_t capturePool;
  std::uint8_t hdr;
  std::uint8_t interleaved;
  std::uint16_t flags;  // bit 0: not a quadra mode
  std::uint32_t scl1Pool;
  std::uint32_t maxExposure;
  std::uint32_t minMicroseconds;
  std::uint32_t isoBase;
  std::uint16_t maxGain;
  std::uint32_t renderedRawPool;
  std::uint32_t visionRawPool;
  std::uint8_t fhs;
  sCIspRect imageData;
  std::uint16_t sifrBinning[2];
  std::uint16_t thumbnail;
  std::uint16_t thumbnailWidth;
  std::uint16_t thumbnailHeight;
  std::uint16_t thumbnailFormat;
  std::uint32_t interfaceType;
};
static_assert(offsetof(sCIspCmdChCameraConfigGet, sensorRawPool) == 60 &&
              offsetof(sCIspCmdChCameraConfigGet, hdr) == 104 &&
              offsetof(sCIspCmdChCameraConfigGet, renderedRawPool) == 128 &&
              offsetof(sCIspCmdChCameraConfigGet, imageData) == 140 &&
              offsetof(sCIspCmdChCameraConfigGet, thumbnail) == sCIspCmdChCameraConfigGet::kCurrentLength &&
              sizeof(sCIspCmdChCameraConfigGet) == 172);

struct sCIspCmdChInfoGet {
  struct Pool {
    std::uint32_t number;
    std::uint32_t bufferBytes;
    std::uint32_t alignment;
    std::uint32_t strideAlignment;
  };

  sCIspControllerCmdHdrCh header;
  std::uint16_t hasModuleInfo;
  std::uint16_t moduleVendor;
  std::uint32_t moduleId;
  std::uint32_t moduleRevision;
  std::uint32_t nvmRevision;
  std::uint32_t hasSensor;
  std::uint32_t sensorId;
  std::uint32_t nvmBytes;
  std::uint32_t storageBytes;
  std::uint32_t testPatterns;
  std::uint32_t lensBits;  // bits 0-2
  std::uint32_t focusId;
  std::uint32_t focusType;
  std::uint32_t hasStrobe;
  std::uint32_t strobeId;
  std::uint32_t strobeType;
  std::uint32_t ledType;
  std::uint16_t preFlashPulse;
  std::uint16_t nativeFocusLower;
  std::uint16_t nativeFocusUpper;
  std::uint16_t mainFlashPulse;
  std::uint32_t hasOis;
  std::uint32_t meteringWindows;
  std::uint32_t focusWindows;
  std::uint32_t hardwareId;
  Pool metadata;
  Pool faceDetection;
  std::uint8_t sensorSerial[8];
  std::uint32_t sensorRevision;
  std::uint32_t hasFocus;
  std::uint32_t hasProjector;
  std::uint32_t sensorVariant;
  std::uint16_t moduleSerialValid;
  char moduleSerial[18];
  std::uint32_t hasPositionSensor;
  std::uint32_t fullResMetadataPool;
  std::uint16_t projectId;
  std::uint16_t isInfrared;
  std::uint32_t reserved188;
  std::uint16_t moduleBuild;
  std::uint32_t projectVersion;
  std::uint16_t moduleInfoWord;
  char strobeSerial[18];
  std::uint8_t projectorStatus[2];
  std::uint8_t sideBySide;
  std::uint32_t maxTileWidth;
  std::uint8_t sideBySideStill;
  std::uint32_t depthMetadataPool;
  std::uint32_t depthMetadataBytes;
  std::uint32_t depthMetadataAlignment[2];
};
static_assert(offsetof(sCIspCmdChInfoGet, lensBits) == 48 && offsetof(sCIspCmdChInfoGet, metadata) == 100 &&
              offsetof(sCIspCmdChInfoGet, moduleSerial) == 158 && offsetof(sCIspCmdChInfoGet, moduleBuild) == 192 &&
              offsetof(sCIspCmdChInfoGet, maxTileWidth) == 224 && sizeof(sCIspCmdChInfoGet) == 248);

struct sCIspCmdChLSCPolynomialCoeffGet {
  sCIspControllerCmdHdrCh header;
  std::uint16_t configuration;
  std::int64_t coefficients[7];  // with 56 fractional bits
};
static_assert(offsetof(sCIspCmdChLSCPolynomialCoeffGet, coefficients) == 16 &&
              sizeof(sCIspCmdChLSCPolynomialCoeffGet) == 72);

// The data follows.
struct sCIspCmdChDeviceNVMGet {
  sCIspControllerCmdHdrCh header;
  std::uint32_t device;
  std::uint32_t length;
  std::uint32_t lengthRead;
};
static_assert(sizeof(sCIspCmdChDeviceNVMGet) == 24);

struct sCIspCmdChHwInfoGet {
  sCIspControllerCmdHdrCh header;
  std::uint32_t hasSensor;
  std::uint32_t sensorId;
};
static_assert(sizeof(sCIspCmdChHwInfoGet) == 20);
