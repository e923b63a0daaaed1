#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/LensApsMode.h"

enum eLensApsType : std::uint32_t {
  LENS_APS_TYPE_NONE = 0,
  LENS_APS_TYPE_MEASURING = 1,
  LENS_APS_TYPE_LOGICAL = 2,  // lens positions are logical ones, not DAC codes
};

// One event of the focus movement. The host reads these records in the debug block.
struct _sLenPositionZ {
  enum eKind : std::uint32_t { kMoveStarted = 1, kArrived = 2, kStep = 3, kControlWithoutMove = 4 };

  std::uint16_t startPosition = 0;
  std::uint16_t endPosition = 0;
  eKind kind = kArrived;  // kArrived: the lens stays at the start position
  std::uint64_t timeCode = 0;
  std::uint32_t duration = 0;  // of the move, in microseconds
  std::uint8_t valid = 0;      // the focus-move driver sets it, and copies what follows from the frame's focus record
  std::uint8_t reserved[3] = {};
  std::uint32_t focusMethod = 0;
  std::uint8_t focusMapRequest = 0;
  std::uint8_t flashFocus = 0;
  std::uint16_t targetPosition = 0;
  std::uint8_t moveInProgress = 0;
  std::uint8_t status[2] = {};
  std::uint8_t reserved2 = 0;
  std::uint32_t afSensitivity = 0;
  std::uint32_t reserved3[2] = {};
};
static_assert(sizeof(_sLenPositionZ) == 48 && offsetof(_sLenPositionZ, duration) == 16);

// One sample of the optical stabiliser's lens shift, in micrometres. Writers fill both pairs.
struct _sLenPositionXY {
  float x = 0;  // the pair that GetAvgXYPos averages
  float y = 0;
  float measuredX = 0;  // the pair that the lens-control drivers read back
  float measuredY = 0;
  std::uint64_t timeCode = 0;
};

// One step of the APS loop of a rear camera.
struct sLensApsSample {
  float coilCurrent = 0;
  std::int16_t oisDrive[2] = {};
  float gravityZ = 0;
  std::uint64_t timeCode = 0;
  float effectiveFocalLength = 0;
  float opticalPosition = 0;  // exposure takes it as the focal length at the present focus
};

struct sLensTemperatureSample {
  std::uint64_t timeCode = 0;
  float celsius = 0;
};

// How the lens of one kind of camera module responds to the focus actuator's DAC code: two lines that meet at a knee.
struct sLensCharacterization {
  enum eCoefficient { kKnee, kOffsetBelow, kSlopeBelow, kOffsetAbove, kSlopeAbove, kCoefficients };

  std::uint32_t sensorID = 0;
  std::uint8_t integratorInfo = 0;
  std::uint8_t lensCoefficientsValid = 0;
  float lensCoefficients[kCoefficients] = {};
  float gravityFactor = 0;  // DAC codes per g
};

// A characterisation with the modules that it applies to. An identifier of 0 matches every module.
struct sLensSetFileEntry {
  std::uint32_t lensId = 0;
  std::uint32_t actuatorId = 0;
  sLensCharacterization value;
};

// A set-file entry as the host's commands carry it. The numbers are 16.16 fixed point.
struct sCIspLensCalibrationData {
  std::uint32_t lensId;
  std::uint32_t actuatorId;
  std::uint32_t sensorId;
  std::uint32_t integratorInfo;  // the low byte counts
  std::int32_t lensCoefficients[sLensCharacterization::kCoefficients];
  std::uint32_t gravityFactor;
};

struct sCIspCmdChSensorLensCalibrationDataSet {
  std::uint32_t header[3];
  sCIspLensCalibrationData data;
};
static_assert(sizeof(sCIspCmdChSensorLensCalibrationDataSet) == 52);

struct sCIspCmdChSensorLensCalibrationDataGet {
  std::uint32_t header[3];
  std::uint32_t valid;
  sCIspLensCalibrationData data;
};
static_assert(sizeof(sCIspCmdChSensorLensCalibrationDataGet) == 56);

// The lens service's section of the host metadata.
struct sLensServiceDebugInfo {
  static constexpr std::uint32_t kVersion = 0x10001;
  static constexpr std::uint32_t kRecordsMax = 32;

  std::uint32_t version;
  std::uint16_t recordCount;
  std::uint16_t characterized;                                // the last two fields are written only when this is set
  std::uint8_t records[kRecordsMax][sizeof(_sLenPositionZ)];  // bytes, because sections are aligned to only four
  float lensCoefficients[sLensCharacterization::kCoefficients];
  float gravityFactor;
  std::uint8_t reserved[24];
};
static_assert(sizeof(sLensServiceDebugInfo) == 1592 && offsetof(sLensServiceDebugInfo, lensCoefficients) == 1544);
