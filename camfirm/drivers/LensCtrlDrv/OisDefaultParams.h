#pragma once

#include <cstdint>

#include "camfirm/drivers/FOCUS/aps/CApsController.h"

// The parameters from which the stabiliser's controllers are computed at run time. Frequencies are Hz. Arrays of two
// are the suspension's first and second mode of resonance.

struct sWexolLQIGainParams {
  float Ki, K[4], L[4];
  float modalGain[2], outputScale[2];
  float inputPair[2][2];
};

struct sWexolObserverModalParams {
  float f[2], Q[2];  // a second frequency of 0: there is one mode
};

struct sWexolNotchModalParams {
  float centre = 0, bandwidth = 0, depth = 0;
};

namespace Ois {

struct Range {
  bool Holds(float value) const { return value >= min && value <= max; }
  float min = 0, max = 0;
};

// The design for the modules whose measured resonance lies in its ranges.
struct Bin {
  sWexolLQIGainParams gains = {};
  sWexolObserverModalParams modes = {};
  Range f[2] = {}, Q[2] = {};
};

struct Polynomial {
  float operator()(float x) const { return c0 + x * (c1 + x * c2); }
  float c0 = 0, c1 = 0, c2 = 0;
};

// How a parameter follows from the module's calibration.
enum eMapping : std::uint32_t {
  MAP_NONE = 0,
  MAP_DIRECT = 1,
  MAP_LINEAR_F = 2,
  MAP_LINEAR_Q = 3,
  MAP_LINEAR_OTHER_F = 4,  // from the other axis's value
  MAP_LINEAR_OTHER_Q = 5,
  MAP_POWER_OF_F = 6,
  MAP_QUADRATIC = 1,  // with the inner loop
  MAP_MODEL = 2,
};

struct Mappings {
  eMapping f[2] = {}, Q[2] = {}, plainQ = MAP_NONE, innerLoopF = MAP_NONE, innerLoopQ = MAP_NONE;
  Polynomial linearF[2] = {{0, 1}, {0, 1}}, linearQ[2] = {{0, 1}, {0, 1}}, otherF = {0, 1}, otherQ = {0, 1};
  float powerBase = 0, powerExponent = 0;
  Polynomial quadraticF = {}, quadraticQ = {};
};

// The disturbance observer.
struct DobParams {
  bool enable = false;
  float gain = 1, cutOff = 0;
  std::uint32_t delay = 0;  // samples
  bool innerLoopLead = false, lead[2] = {};
};

// The feed-forward through the inverse plant.
struct FfwParams {
  bool enable = false, slewLimited = false, lead[2] = {}, innerLoopLead = false, temperatureModel = false;
  float gain = 0, slewLimit = 0;  // µm for each sample
  std::uint32_t delay = 0;
  struct {
    float numerator[3] = {1}, denominator[3] = {1};
  } reference[2];  // by the rate of the motion samples
  // Of the temperature above the reference: the angular frequency, the velocity's weight, and each lead's two values.
  Polynomial omega, kv, leadGain[2], leadTime[2];
  float referenceTemperature = 0, temperatureStep = 0;  // °C
};

struct DefaultParams {
  const char* name = "";
  Bin bins[5];
  std::uint32_t binCount = 0;
  bool notchEnable = false;
  sWexolNotchModalParams notch = {};
  float plainF = 0, plainQ = 0;  // the plant without the inner loop
  Mappings mappings;
  sInnerLoopParams innerLoop = {};
  DobParams dob = {};
  FfwParams ffw = {};
};

inline constexpr std::uint32_t kDefaultRecords = 28;
inline constexpr std::uint32_t kEmptyRecord = 6;
const DefaultParams& DefaultParamsGet(std::uint32_t index);  // below kDefaultRecords

}  // namespace Ois
