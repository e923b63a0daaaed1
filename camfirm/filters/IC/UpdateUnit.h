#pragma once

#include <array>
#include <cstdint>
#include <new>

#include "camfirm/bases/sAEMetaData.h"

// A sensor setting takes effect some frames after it is written. Each exposure result is therefore cut into units,
// and each unit is queued for the sync point at which it must be applied. Units are as in sAEMetaData.

// The kinds of unit. Each has a queue of its own, and the value is that queue's index.
enum eUpdateUnitID : std::uint32_t {
  kUpdateUnitHdrRatio = 0,
  kUpdateUnitExposure = 1,
  kUpdateUnitFrameLength = 2,
  kUpdateUnitAnalogGain = 3,
  kUpdateUnitFrameMeta = 4,
  kUpdateUnitFlashInfo = 5,
  kUpdateUnitFocus = 6,
  kUpdateUnitStrobe = 7,
  kUpdateUnitSync = 8,
  kUpdateUnitKinds,
  kUpdateUnitEmpty = 0xffff,  // The queue has nothing to apply in this entry.
};

struct sHdrRatioUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitHdrRatio;
  std::uint16_t hdrRatio = 0;
};

struct sExposureUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitExposure;
  std::uint32_t exposure = 0;
  std::uint32_t exposure2 = 0;  // The second, short exposure; 0 if there is none.
  std::uint8_t splitPd = 0;
};

struct sFrameLengthUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitFrameLength;
  std::uint32_t totalVSize = 0;
  std::uint32_t totalVSize2 = 0;  // The read-out offset of the second exposure; 0 if there is none.
};

struct sAnalogGainUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitAnalogGain;
  std::uint16_t analogGain = 0;
  std::uint16_t analogGain2 = 0;
  std::int32_t sifrSkipRatio = 0;
};

// Describes the frame on which all settings of one result are in effect. The fields are those of sAEMetaData.
struct sFrameMetaUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitFrameMeta;

  // Takes every field from a result, or from the settings of a frame.
  static sFrameMetaUnit From(const sAEMetaData& ae);

  std::uint64_t currentEIT = 0;
  std::uint16_t updateFlags = 0;
  std::uint16_t sequenceNumber = 0;
  std::uint32_t exposure = 0;
  std::uint32_t sifrExposure = 0;
  std::uint32_t vFrameSize = 0;
  std::uint32_t sifrBlankLines = 0;
  std::uint16_t analogGain = 0;
  std::uint16_t sensorDigitalGain = 0;
  std::uint16_t ispGain = 0;
  std::uint16_t sifrAnalogGain = 0;
  std::uint16_t sifrSensorDigitalGain = 0;
  std::uint16_t sifrIspGain = 0;
  std::uint16_t binningFactor = 0;
  std::uint16_t hdrExposureRatio = 0;
  std::int32_t sifrOn = 0;
  float analogGainCeiling = 0;
  std::uint8_t splitPd = 0;

  std::uint8_t bktValid = 0;
  std::uint8_t bktFirst = 0;
  std::uint8_t bktIndex = 0;
  std::uint8_t bktLast = 0;
  std::uint8_t bktHostByte = 0;
  std::uint8_t bktTag = 0;

  sAEStrobe strobe = {};
  ProjectorMode projector = {};
  std::uint32_t strobeMode = 0;

  // These only pass through to the frame's record.
  float sifrBlend = 0;
  std::uint32_t gainRatio = 0;
  std::uint16_t evMinusGain = 0;
  std::uint16_t exposureBias = 0;
  std::uint32_t requestId = 0;
  std::uint32_t hostTag = 0;
  std::uint32_t irParameter = 0;
  std::uint32_t bktUser1 = 0;
};

// Tells a frame its place in a bracket sequence. The fields are those of sAEMetaData.
struct sFlashInfoUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitFlashInfo;
  std::uint8_t bktMode = 0;
  std::uint8_t bktKind = 0;
  std::uint8_t bktStartsNext = 0;
  std::uint8_t bktValid = 0;
  std::uint8_t bktFirst = 0;
  std::uint32_t bktRatio = 0;
  std::uint32_t bktNextRatio = 0;
  std::int16_t bktEV = 0;
  std::uint8_t bktHostByte = 0;
  std::uint8_t bktHdr = 0;
  std::uint8_t bktExtendFrame = 0;
};

struct sFocusUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitFocus;
  std::uint16_t focusPosition = 0;
};

struct sStrobeUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitStrobe;
  enum eKind : std::uint32_t { kProjector = 0, kStrobe = 1 };
  eKind kind = kStrobe;
  std::uint32_t durationTicks = 0;
  std::uint32_t strobeType = 0;  // For kStrobe, like the next.
  std::uint32_t strobeType2 = 0;
  ProjectorMode projector = {};  // For kProjector.
};

// Decides when an entry is applied. An entry without this unit is applied once, at the frame sync.
struct sSyncUnit {
  static constexpr eUpdateUnitID kId = kUpdateUnitSync;
  bool atReadoutSync = false;
  bool repeat = false;  // The entry returns to the tail of the queue after it has been applied.
  std::uint32_t nextStrobeType = 0;
};

struct sUpdateUnit {
  static constexpr std::size_t kBytes = 192;

  sUpdateUnit() = default;
  template <class Payload>
  explicit sUpdateUnit(const Payload& value) : id(Payload::kId) {
    static_assert(sizeof value <= sizeof payload_);
    new (payload_) Payload(value);
  }

  // Returns the payload, or null if the unit is empty or of another kind.
  template <class Payload>
  Payload* As() {
    return id == Payload::kId ? std::launder(reinterpret_cast<Payload*>(payload_)) : nullptr;
  }
  template <class Payload>
  const Payload* As() const {
    return const_cast<sUpdateUnit*>(this)->As<Payload>();
  }

  eUpdateUnitID id = kUpdateUnitEmpty;

 private:
  alignas(8) std::uint8_t payload_[kBytes - 8];
};
static_assert(sizeof(sUpdateUnit) == sUpdateUnit::kBytes);

// One unit from each queue: everything that is applied at one sync point.
struct sUpdateEntry {
  template <class Payload>
  Payload* Get() const {
    return units[Payload::kId]->template As<Payload>();
  }
  template <class Payload>
  Payload& Set(const Payload& value) const {
    *units[Payload::kId] = sUpdateUnit(value);
    return *Get<Payload>();
  }

  bool AtReadoutSync() const { return Get<sSyncUnit>() && Get<sSyncUnit>()->atReadoutSync; }
  bool Repeats() const { return Get<sSyncUnit>() && Get<sSyncUnit>()->repeat; }

  std::array<sUpdateUnit*, kUpdateUnitKinds> units = {};
};
