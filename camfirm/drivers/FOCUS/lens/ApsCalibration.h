#pragma once

#include <algorithm>
#include <initializer_list>

#include "camfirm/drivers/FOCUS/ActuatorRecords.h"
#include "camfirm/drivers/FOCUS/lens/LensMath.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"

// What the fields of sApsCalData mean to the actuators' drivers.
namespace Focus {

enum eCameraModule : std::uint8_t {
  kWide13 = 13,
  kTele14 = 14,
  kWide23 = 23,
  kTele24 = 24,
  kWide25 = 25,
  kTele26 = 26,
  kWide35 = 35,
  kTele36 = 36,
  kWide44 = 44,
  kWide49 = 49,
  kTele54 = 54,
  kWide57 = 57,
  kTele60 = 60,
  kTele63 = 63,
  kWide88 = 88,
};
inline constexpr std::uint8_t kD11Build = 0x30, kFirstLateBuild = 0x40;

inline bool IsModule(const sApsCalData& c, std::initializer_list<eCameraModule> modules) {
  return std::ranges::count(modules, c.cameraModule) != 0;
}

// A reading that the factory took. The record holds half of it, as the delta model does.
struct StoredReading {
  float half;
  float temperature;

  std::int16_t Raw() const { return Saturate<std::int16_t>(2 * half); }
};
inline StoredReading Stored(int word, float temperature) {
  return {static_cast<float>(static_cast<std::int16_t>(word)), temperature};
}
inline StoredReading BottomStop(const sApsCalData& c) { return Stored(c.endstop_MI_Delta, c.endstop_APS_Delta_temp); }
inline StoredReading PressedStop(const sApsCalData& c) { return Stored(c.apsAuxCount, c.endstop_APS_Delta_temp); }
inline StoredReading LinearBottom(const sApsCalData& c) { return Stored(c.endstop_MI_W, c.endstop_temp_W); }
inline StoredReading LinearTop(const sApsCalData& c) { return Stored(c.endstop_MI_E, c.endstop_temp_E); }
inline StoredReading TopStop(const sApsCalData& c) { return Stored(c.apsAuxCode3, c.apsAuxValue3); }
inline StoredReading PflPoint(const sApsCalData& c) { return Stored(c.pflDac, c.PFL_Temp_Delta); }
inline StoredReading NeutralPoint(const sApsCalData& c) { return Stored(c.apsDeltaValid, c.apsLegacyFloatA); }

// The drive with which the bottom end stop was measured. Only modules without sections record it; it is 0 for others.
inline std::int16_t EndStopDrive(const sApsCalData& c) {
  return (static_cast<std::int16_t>(c.apsLegacyWordsC[0]) + static_cast<std::int16_t>(c.apsLegacyWordsC[1])) / 2;
}
inline std::int32_t InfinityFocusPosition(const sApsCalData& c) { return c.apsAuxQ8; }
inline bool SensorsAdd(const sApsCalData& c) { return (c.apsSensorType & 1) == (c.apsSensorType >> 1 & 1); }
inline bool SlopeFollowsTarget(const sApsCalData& c) { return c.apsFeatureFlagC; }
inline bool HasBottomStopModel(const sApsCalData& c) { return c.apsFeatureFlagD; }
inline bool CalibratesAtTopStop(const sApsCalData& c) { return c.apsModeFlagA; }
inline bool ChipCancelsSelfInteraction(const sApsCalData& c) { return c.apsModeFlagB; }
inline bool HasHybridFeedback(const sApsCalData& c) { return c.apsAuxValue & 0x00FF; }
inline bool SchedulesInnerLoopGain(const sApsCalData& c) { return c.apsAuxValue & 0xFF00; }

inline float OrDefault(float value, float otherwise) { return value != 0 ? value : otherwise; }

// Limits a position to the end stops, if the record has them.
inline double WithinStops(const sApsCalData& c, double micrometres) {
  return c.aps_topEndStop_zPos == 0 ? micrometres
                                    : Clamp<double>(micrometres, c.aps_bottomEndStop_zPos, c.aps_topEndStop_zPos);
}
inline std::int32_t ZWithinStops(const sApsCalData& c, double z) { return ToZ(WithinStops(c, Micrometres(z))); }

// How the sensor's temperature drift changes with the height: a polynomial of some terms, from order 1.
inline double DriftShape(const sApsCalData& c, double micrometres, std::size_t terms) {
  return micrometres * Polynomial({c.APS_Delta_A, terms}, micrometres);
}

// The stabiliser's position (x, y in µm) moves the reading by a quadratic. Its coefficients were measured at the
// neutral and at the macro height, and `blend` runs from 0 to 1 between them.
struct OisInteraction {
  float perX, perY;  // the mean slopes from the centre
  float offset;
};
OisInteraction OisInteractionAt(const float (&neutral)[6], const float (&macro)[6], float blend, float x, float y);

// The same for one hall channel, with the coupling of the stabiliser's drive codes.
float ChannelOisInteraction(const sApsWexolCalData& neutral, const sApsWexolCalData& macro, float blend, float x,
                            float y, int codeX, int codeY);

// The linearised Z at the ends of the linear region and at the end stops, and the sensor's gain between them relative
// to its gain within the region.
struct LinearRange {
  // Sets each gain for which the record and the readings lie in their natural order. The other is 1.
  void GainsDerive(const sApsCalData& c);

  std::int32_t bottom = 0, top = 0;
  std::int32_t bottomStop = 0, topStop = 0;
  std::int32_t bottomEstimate = 0, topEstimate = 0;  // not linearised
  float bottomGain = 1, topGain = 1;
};
float BottomGain(const sApsCalData& c, const LinearRange& range);
float TopGain(const sApsCalData& c, const LinearRange& range);

// What the lens control reads as the open loop's validity: 0 outside the lower half of the linear region, else 1 for a
// lens that faces up or sideways and 2 for one that faces down.
std::int16_t OpenLoopValidity(const sApsCalData& c, bool linear, std::int32_t z, float gravityZ);

}  // namespace Focus
