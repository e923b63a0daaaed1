#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// What the device is doing. The codes are sets of bits, which the masks below tell apart.
namespace QvmActivity {

enum Code : std::uint32_t {
  kUnknown = 0,
  kStatic = 1,
  kSemiStatic = 2,
  kMoving = 4,
  kTypeSemiStationary = 12,
  kWalking = 0x10,
  kWalkingSlowly = 0x20,
  kRunning = 0x40,
  kCycling = 0x80,
  kStaticInVehicle = 0x100,
  kSemiStaticInVehicle = 0x200,
  kDriving = 0x1000,
  kCyclingOnLeg = 0x20080,
  kCyclingOnFrame = 0x30000,
  kCyclingOnTorso = 0x50080,
  kTypeDrivingArm = 0x71000,
  kTypeDrivingStowed = 0x81000,
};

constexpr bool isStatic(std::uint32_t code) { return code & 0x303; }
constexpr bool isOnFoot(std::uint32_t code) { return code & 0x70; }
constexpr bool isWalkingOrRunning(std::uint32_t code) { return code & (kWalking | kRunning); }
constexpr bool isInVehicle(std::uint32_t code) { return code & 0x7300; }

enum Certainty : std::int32_t { kUnsure = 1, kLikely = 2, kSure = 3 };

// Signs of a vehicle that don't come from the accelerometer.
enum MotionFlag : std::uint8_t {
  kVehicleByMotion = 1,
  kFastWithoutSteps = 2,
  kRadioSpeedHint = 4,
  kFastLowerSpeed = 8,
  kBluetoothConnected = 16,
};

}  // namespace QvmActivity

// The verdict of one of the activity engine's state machines, or of all together. The reserved fields travel to the
// host, but no machine fills them.
struct QvmActivityClassRecord {
  // Whether the host would care about the difference.
  bool differsFrom(const QvmActivityClassRecord& other) const {
    const auto significant = [](const QvmActivityClassRecord& r) {
      return std::array<std::uint64_t, 13>{r.code,
                                           static_cast<std::uint64_t>(r.certainty),
                                           r.stable,
                                           r.reserved16,
                                           r.inVehicle,
                                           r.active,
                                           r.reserved24,
                                           r.motionFlags,
                                           static_cast<std::uint64_t>(r.vehicleGrade),
                                           r.reserved72,
                                           r.motionStateMark,
                                           r.wakeMark,
                                           r.stepOverride};
    };
    return significant(*this) != significant(other);
  }

  std::uint32_t code = QvmActivity::kUnknown;
  std::int32_t certainty = 0;
  std::uint32_t stable = 0;  // the device keeps its tilt, as in a holder
  std::int32_t stabilityGrade = 0;
  std::uint32_t reserved16 = 0;
  std::uint8_t inVehicle = 0;
  std::uint8_t active = 0;
  std::uint8_t exitedVehicle = 0;
  std::uint32_t reserved24 = 0;
  std::uint64_t time = 0;
  // By the accelerometer alone.
  std::uint32_t motionCode = QvmActivity::kUnknown;
  std::uint8_t motionInVehicle = 0;
  std::int32_t motionCertainty = 0;
  std::uint8_t motionFlags = 0;
  std::int32_t vehicleGrade = 0;
  // Sums of likelihoods over the last 24 classifications.
  float stowedSum = 0;
  float armSum = 0;
  float semiStationarySum = 0;
  std::uint32_t reserved72 = 0;
  std::uint64_t motionStateMark = 0;
  std::uint64_t wakeMark = 0;  // a new one wakes the host
  std::uint32_t stepOverride = 0;
  std::uint32_t reserved100 = 0;
};
static_assert(sizeof(QvmActivityClassRecord) == 104 && offsetof(QvmActivityClassRecord, time) == 32 &&
              offsetof(QvmActivityClassRecord, vehicleGrade) == 56 && offsetof(QvmActivityClassRecord, wakeMark) == 88);

// Published with each classification, and when it changes.
struct QvmActivityRecord {
  std::uint64_t time = 0;
  QvmActivityClassRecord activity;
  // For the host, and always zero.
  std::array<std::uint8_t, 28> reserved112{};
  std::uint32_t reserved140 = 0;
  std::uint32_t reserved144 = 0;
};
static_assert(sizeof(QvmActivityRecord) == 152);

// Published three times a second. Its code, certainty and `active` follow the newest samples without delay.
struct QvmActivityState {
  std::uint64_t time = 0;
  QvmActivityClassRecord activity;
};
static_assert(sizeof(QvmActivityState) == 112);

// What the pedometer found in one window.
struct QvmStepRecord {
  std::uint32_t totalSteps;
  std::uint16_t averageStride;  // cm
  float pace;                   // s/m
  float totalTime;              // seconds of walking
  std::uint32_t steps;          // since the last record
  std::uint16_t reserved20;
  std::uint64_t stretchStart;
  std::uint64_t referenceTime;
  std::uint64_t stretchEnd;
  std::uint64_t time;
  float cadence;  // steps/s
  float strength;
  float speed;  // m/s
};
static_assert(sizeof(QvmStepRecord) == 72 && offsetof(QvmStepRecord, time) == 48);

struct QvmStillnessRecord {
  std::uint8_t state;
  std::uint8_t code;  // of the last transition
};

struct QvmElevationRecord {
  enum Flag : std::uint16_t {
    kDemandAppeared = 1 << 2,
    kDemandGone = 1 << 3,
    kInVehicle = 1 << 13,
    kOtherSession = 1 << 14
  };
  static constexpr std::int16_t kNoTemperature = 0x7fff;

  std::uint32_t floorsAscended = 0;
  std::uint32_t floorsDescended = 0;
  std::uint32_t ascent = 0;   // cm
  std::uint32_t descent = 0;  // cm
  float largestRange = -1;    // m; -1 when unknown
  std::int8_t direction = 0;
  std::uint16_t flags = 0;
  std::int16_t temperature = kNoTemperature;  // tenths of a degree
  float meanPressure = 0;                     // Pa
};
static_assert(sizeof(QvmElevationRecord) == 32 && offsetof(QvmElevationRecord, temperature) == 24);

struct QvmOnBodyState {
  enum State : std::uint32_t { kOffBody = 0, kOnBody = 1, kUndecided = 3 };

  std::uint32_t state;
  std::uint32_t confident;
};
