/*
 * Fixes the byte layout of the messages that the service posts to the host. Most structs are
 * packed, so a field sits directly behind the one before it even where that leaves it unaligned,
 * and size assertions catch a change that makes a message longer or shorter. The type is filled in
 * by default except in Short, which serves several types and has to be told which one it carries.
 * Fields named zero are padding that is sent as zeros.
 */
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmVector3.h"

// What the motion service sends to the host, as VNX_REPORT_SERVICE_DATA. The first byte is the type.
namespace QvmMessage {

// The numbers are what the host receives, so existing ones have to stay as they are. Types such as
// kOnBody and kStillness have no struct of their own and travel as Short.
enum Type : std::uint8_t {
  kPing = 1,
  kLog = 2,
  kActivity = 3,
  kSteps = 4,
  kAlarm = 5,
  kBadConfiguration = 6,
  kWake = 8,
  kOnBody = 13,
  kBiasStatus = 17,
  kBiasRunSummary = 18,
  kActivityParameters = 21,
  kStabilisation = 22,
  kFloors = 23,
  kCompassCalibration = 24,
  kSampleChunk = 25,
  kVersion = 27,
  kStillness = 28,
  kBias = 29,
  kCompassRange = 31,
  kBasebandSpeed = 33,
  kGyroUsage = 38,
  kStaticInterval = 42,
};

// The messages that hold no more than one small value.
struct [[gnu::packed]] Short {
  // Has no default, so the sender must name it.
  Type type;
  // Starts at byte 1. Without packing it would move to byte 4 and the message would grow from 8 to
  // 12 bytes.
  std::uint32_t value = 0;
  std::uint8_t zero[3] = {};
};
static_assert(sizeof(Short) == 8);

// The fields are those of QvmActivityRecord.
struct [[gnu::packed]] Activity {
  Type type = kActivity;
  std::uint8_t certainty;
  std::uint8_t stable;
  std::uint8_t stabilityGrade;
  std::uint32_t code;
  std::uint8_t reserved16;
  std::uint8_t inVehicle;
  std::uint8_t active;
  std::uint8_t reserved24;
  std::uint32_t sequence;
  std::uint64_t sendTime;
  std::uint64_t time;
  std::uint32_t motionCode;
  std::uint8_t motionCertainty;
  std::uint8_t motionFlags;
  std::uint8_t reserved140;
  std::uint8_t reserved144;
  std::array<std::uint8_t, 28> reserved112;
  float stowedSum;
  float armSum;
  float semiStationarySum;
  std::uint64_t motionStateMark;
  std::uint64_t wakeMark;
  std::uint32_t reserved72;
  std::uint8_t vehicleGrade;
  std::uint8_t stepOverride;
  std::uint8_t reserved100;
};
// The offset check guards the block of narrow fields ahead of the floats: two changes there that
// cancel out in the total size could otherwise pass unseen.
static_assert(sizeof(Activity) == 103 && offsetof(Activity, stowedSum) == 68);

// The fields are those of QvmStepRecord and QvmElevationRecord.
struct [[gnu::packed]] Steps {
  Type type = kSteps;
  std::uint16_t averageStride;
  // Sits at byte 3 and brings totalSteps to byte 4; zero39 does the same for cadence at byte 40.
  std::uint8_t zero3 = 0;
  std::uint32_t totalSteps;
  std::uint32_t floorsAscended;
  std::uint32_t floorsDescended;
  std::uint32_t ascent;
  std::uint32_t descent;
  std::uint32_t sequence;
  float pace;
  float totalTime;
  std::uint8_t steps;  // 0 when they don't fit
  std::uint16_t reserved20;
  std::uint8_t zero39 = 0;
  float cadence;
  std::uint32_t age;  // microseconds since the reference time
  std::int8_t direction;
  std::uint16_t elevationFlags;
  std::int16_t temperature;
  float largestRange;
  float meanPressure;
  float speed;
};
// The fields up to age fill 48 bytes. After them the one-byte direction puts all the rest at odd
// offsets, which only packing allows.
static_assert(sizeof(Steps) == 65 && offsetof(Steps, direction) == 48);

struct [[gnu::packed]] Alarm {
  Type type = kAlarm;
  std::uint8_t hostWasAwake;
  std::uint16_t zero = 0;
  std::uint32_t trigger;
  std::uint64_t elapsed;  // microseconds for which the condition has held
};
static_assert(sizeof(Alarm) == 16);

struct [[gnu::packed]] BiasStatus {
  Type type = kBiasStatus;
  std::uint8_t version = 1;
  std::uint8_t wasProactive;
  std::uint8_t reason;
  std::uint16_t gyroRate;  // Hz
  std::uint16_t zero = 0;
  QvmVector3f correction;
  QvmVector3f variance;
  float temperature;
};
static_assert(sizeof(BiasStatus) == 36);

struct [[gnu::packed]] BiasRunSummary {
  Type type = kBiasRunSummary;
  std::uint8_t reason;
  std::uint8_t requested;
  std::uint8_t zero = 0;
  // Packing keeps this at byte 4; aligned to 8 it would lengthen the message from 24 to 32 bytes.
  std::uint64_t runLength;  // microseconds
  float minTemperature;
  float maxTemperature;
  float largestChange;  // rad/s
};
static_assert(sizeof(BiasRunSummary) == 24);

struct [[gnu::packed]] ActivityParameters {
  Type type = kActivityParameters;
  std::uint8_t choices[2];
  std::uint8_t zero = 0;
  float height;
  std::uint8_t others[32];
};
static_assert(sizeof(ActivityParameters) == 40);

struct [[gnu::packed]] Floors {
  Type type = kFloors;
  // Follows the type byte directly, so both times are unaligned.
  std::uint64_t start;  // of the climb or descent
  std::uint64_t time;
  std::uint32_t index;
};
static_assert(sizeof(Floors) == 21);

struct [[gnu::packed]] CompassCalibration {
  Type type = kCompassCalibration;
  std::uint8_t source;
  std::uint8_t resetCount;
  std::uint8_t confirmed;
  std::uint8_t hostAwake;
  // Five single bytes come first, so the vectors start at byte 5. With three vectors of 12 bytes
  // and nine floats that makes 77.
  QvmVector3f centre;
  QvmVector3f scale;
  QvmVector3f gravity;
  float quality;
  float rms;
  float coverage;
  float magnitudeError;
  float elevationSpread;
  float auxLast, auxMin, auxMax, auxMean;
};
static_assert(sizeof(CompassCalibration) == 77);

// Carries one piece of a larger packet. Pieces with the same sequence belong together, index
// orders them and isLast marks the end. The header takes 18 bytes and the data field is sent at
// its full 200, whatever the length says.
struct [[gnu::packed]] SampleChunk {
  Type type = kSampleChunk;
  // One byte, so it can tell at most 256 chunks of a packet apart.
  std::uint8_t index = 0;  // within its packet
  std::uint32_t sequence;  // of the packet
  std::uint16_t length = 0;
  std::uint64_t time;  // of the packet's last sample
  std::uint8_t kind;
  std::uint8_t isLast = 0;
  std::uint8_t data[200] = {};
};
static_assert(sizeof(SampleChunk) == 218);

// Not packed, and needs no packing: its members are all made of single bytes, so 1 + 111 + 16
// gives 128 without gaps.
struct Version {
  Type type = kVersion;
  char text[111] = {};
  std::uint8_t buildIdentifier[16] = {};
};
static_assert(sizeof(Version) == 128);

struct [[gnu::packed]] Bias {
  Type type = kBias;
  std::uint8_t ready;
  std::uint16_t zero = 0;
  QvmVector3f bias;
  QvmVector3f variance;
  float temperature;
};
static_assert(sizeof(Bias) == 32);

struct [[gnu::packed]] CompassRange {
  Type type = kCompassRange;
  std::uint8_t zero[3] = {};
  float maximum;  // µT
  float minimum;
};
static_assert(sizeof(CompassRange) == 12);

struct [[gnu::packed]] GyroUsage {
  Type type = kGyroUsage;
  std::uint64_t runningTime;  // microseconds
  // These zeros come after the time, not before it. They bring largestRate to byte 12, while
  // runningTime stays unaligned at byte 1.
  std::uint8_t zero[3] = {};
  float largestRate;  // degrees per second
};
static_assert(sizeof(GyroUsage) == 16);

// Reports a finished interval, so its end is start plus duration. Unpacked it would take 24 bytes
// instead of 18.
struct [[gnu::packed]] StaticInterval {
  Type type = kStaticInterval;
  std::uint8_t orientation;  // when it began
  std::uint64_t start;
  std::uint64_t duration;
};
static_assert(sizeof(StaticInterval) == 18);

}  // namespace QvmMessage
