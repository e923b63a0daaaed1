#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/LensCtrlTypes.h"

// The lens driver's sections of the host metadata. The driver keeps a work area in the layout of each.
namespace Lens {

inline constexpr std::uint16_t kLogSamples = 510;

struct OisMetaSample {
  sHostU64 timeCode;
  std::int32_t target[2];
  std::int16_t hall[2];
  std::int16_t drive[2];
  std::int32_t position[2];
  std::uint16_t status;
  std::uint16_t reserved0;
  std::int32_t internal[10];
  std::uint16_t supplyReading;
  std::uint16_t reserved1;
};

struct OisLog {
  static constexpr eCISPMetaDataField kIndex = kHostMetaOisSamples;
  static constexpr std::uint16_t kVersion = 4;
  static constexpr std::uint16_t kMotionSamples = 110;

  struct Companion {
    std::int32_t bandwidth[3];  // Hz, 24.8
    std::int32_t reserved[4];
  };

  std::uint16_t version, count, motionCount, reserved;
  OisMetaSample samples[kLogSamples];
  sHostMotionSample motion[kMotionSamples];
  Companion companions[kMotionSamples];
};
static_assert(offsetof(OisLog, motion) == 40808 && offsetof(OisLog, companions) == 51808);

// The words named after a number are those of the actuator's internal data.
struct ApsMetaSample {
  sHostU64 timeCode;
  std::int32_t target, position;
  std::int16_t rawWest, rawEast;
  std::int16_t temperatureFiltered, temperature;  // °C, 8.8
  std::int32_t words0To1[2];
  std::int32_t command, drive;
  std::int16_t rawActuatorValue, reserved0;
  std::int32_t words2To10[9];
  std::int32_t words12To13[2];
  std::int32_t stepTarget, z;
  std::int32_t word11;
  std::int32_t reserved1[5];
};
static_assert(sizeof(ApsMetaSample) == 120 && offsetof(ApsMetaSample, stepTarget) == 88);

struct ApsLog {
  static constexpr eCISPMetaDataField kIndex = kHostMetaApsSamples;
  static constexpr std::uint16_t kVersion = 6;

  std::uint16_t version, count;
  ApsMetaSample samples[kLogSamples];
  std::uint32_t startupCalStatus;
};

struct ApsReducedMetaSample {
  sHostU64 timeCode;
  std::int32_t opticalFocusPosition;
};

struct ApsReducedLog {
  static constexpr eCISPMetaDataField kIndex = kHostMetaApsSamplesReduced;
  static constexpr std::uint16_t kVersion = 1;

  std::uint16_t version, count;
  ApsReducedMetaSample samples[kLogSamples];
};

// The statistics of a frame. Lengths are µm.
struct OisFrameMeta {
  static constexpr eCISPMetaDataField kIndex = kHostMetaOisStatistics;
  static constexpr std::uint16_t kVersion = 6;

  std::uint16_t version = 0;
  std::uint8_t valid, reserved = 0;
  float radiusDeviation, errorDeviation, errorMax, radiusMax, radiusMin, hardStopDistanceMin;
  std::uint32_t radiusHistogram[6] = {};
  float meanCurrent;
  std::uint32_t esSections = 0, esEvents = 0;
  std::uint32_t settlingLatest[3] = {};  // samples to settle, step and final distance
  float settlingMean[3] = {};
  std::uint32_t settlingMax[3] = {};
};

struct ApsFrameMeta {
  static constexpr eCISPMetaDataField kIndex = kHostMetaApsStatistics;
  static constexpr std::uint16_t kVersion = 7;

  std::uint16_t version = 0;
  std::uint8_t closedLoop, reserved = 0;
  float deviation, max, min, errorDeviation, errorMax, meanPosition, meanWest, meanEast, meanCurrent;
};

struct MotionFrameMeta {
  static constexpr eCISPMetaDataField kIndex = kHostMetaMotionStatistics;
  static constexpr std::uint16_t kVersion = 4;

  struct Magnitude {
    float deviation, max, min;
  };

  std::uint16_t version = 0;
  std::uint8_t valid, reserved = 0;
  Magnitude acceleration, rotation;
  std::uint32_t orientation;  // the side that gravity points to, from 1 to 6; 0 if undecided
};

// The driver's fields of the input section.
struct Summary {
  enum eStatusA : std::uint32_t { kNoMotion = 1, kMotionStale = 2, kMotionUsable = 4, kMotionConverged = 8 };
  enum eStatusB : std::uint32_t { kReadsArrive = 1, kAtHardStop = 2, kSaturated = 4, kSettling = 16, kBackup = 32 };

  std::uint32_t statusA, statusB, boost;

  eLCOpticalImageStabilizationMode oisMode;
  std::int32_t meanJitter[2], gravityOffset[2], meanPosition[2];
  std::uint16_t meanCoilCurrent;

  struct Aps {
    std::int32_t position, objectDistance, efl, opticalPosition, temperature, ddf, z, zGcol;  // means
    std::int32_t focusOffset, offsetEstimate[2], bottomClamp;
    std::uint32_t requestedMode, mode, calStatus;
    std::uint8_t calibrated, valid;
  } aps;
};

// Counts the records at the front of a log that are not later than `frameTime`. The
// records are sorted and begin with their time codes.
template <typename Record>
std::uint16_t RecordsUpTo(std::span<const Record> log, std::uint64_t frameTime) {
  const auto isDue = [frameTime](const Record& record) {
    std::uint64_t time;
    std::memcpy(&time, &record, sizeof time);
    return time <= frameTime;
  };
  return static_cast<std::uint16_t>(std::partition_point(log.begin(), log.end(), isDue) - log.begin());
}

// Moves the first `due` of a log's `count` records to `to`, and the others to the log's front.
template <typename Record>
void RecordsMove(Record* log, std::uint16_t count, std::uint16_t due, Record* to) {
  std::memcpy(to, log, due * sizeof(Record));
  std::memmove(log, log + due, (count - due) * sizeof(Record));
}

}  // namespace Lens
