// What the host sets in the white-balance driver.

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/AWB/AWBProperties.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFE.h"

using namespace awb;

namespace {

// Both are in units of 1/16384: 0.8 × 16384 rounds to 13107 and 1.2 × 16384 to 19661.
constexpr std::uint16_t kRatioMin = 13107, kRatioMax = 19661;  // 0.8 and 1.2

// A curve with too few points is refused as a whole, so the previous one stays in force. The cap
// comes after the copy because the copy brings in the sender's own count.
void CurveLoad(sTuningCurvePoint& curve, const sTuningCurvePoint& from) {
  if (from.count < sTuningCurvePoint::kPointsMin) return;
  curve = from;
  curve.count = std::min(curve.count, sTuningCurvePoint::kPointsMax);
}

}  // namespace

// An id that Property does not know is ignored, and any value but 0 switches the flag on.
void CAWBAFE::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  if (bool* flag = Property(id)) *flag = value != 0;
}

// An unknown id reads as 0, just like a flag that is off.
std::uint32_t CAWBAFE::PropertyRead(std::uint32_t id) {
  const bool* flag = Property(id);
  return flag && *flag;
}

// Reading and writing share this lookup, so an id added here becomes both readable and writable.
// The pointer leads into the driver itself, and null means that the id is unknown.
bool* CAWBAFE::Property(std::uint32_t id) {
  switch (id) {
    case AWB_PROPERTY_HOLD:
      return &hold_;
    case AWB_PROPERTY_FACES:
      return &tuning_.faces;
    case AWB_PROPERTY_SPATIAL_CCM:
      return &tuning_.spatialCcm;
    case AWB_PROPERTY_SNOW:
      return &snow_;
    default:
      return nullptr;
  }
}

// The manual setters below change scheme_ directly and leave hostSetScheme_ as it is, so that flag
// marks a choice made through this call.
void CAWBAFE::SetScheme(eAWBScheme scheme) {
  scheme_ = scheme;
  hostSetScheme_ = true;
}

// The temperature is stored at any time, but it takes over the scheme only while the driver is
// suspended. It is not limited here: ComputeAWBGainsfromCCT clamps it to kCctMin and kCctMax on
// use. Unsetting the other marker leaves one tag, that of the latest manual request.
void CAWBAFE::SetManualCCT(const sCAWBManualCCT& manual) {
  manual_.cct = manual.cct;
  if (!suspended_) return;
  scheme_ = AWB_SCHEME_MANUAL;
  manual_.source = Manual::kCct;
  manual_.cctMarker = manual.tag;
  manual_.gainMarker = kMarkerUnset;
}

void CAWBAFE::GetManualCCTRange(std::uint32_t* min, std::uint32_t* max) {
  *min = kCctMin;
  *max = kCctMax;
}

// Gains saturate at 16 bits, so 70000 becomes 65535. While suspended they also go to
// manual_.gains, because ProcessSchemeManualWB copies those over appliedGains_ whenever the source
// is kGains.
void CAWBAFE::SetManualWBGain(const sCAWBManualWBGain& manual) {
  appliedGains_ = {Saturate<std::uint16_t>(manual.red), Saturate<std::uint16_t>(manual.green),
                   Saturate<std::uint16_t>(manual.blue)};
  if (!suspended_) return;
  scheme_ = AWB_SCHEME_MANUAL;
  manual_.source = Manual::kGains;
  manual_.gains = appliedGains_;
  manual_.gainMarker = manual.tag;
  manual_.cctMarker = kMarkerUnset;
}

// A ratio out of range is replaced by the neutral one, not moved to the nearest limit: 19000
// becomes kCalibrationOne, not 18842. Each ratio is checked by itself, so one may be replaced
// while the other stays.
void CAWBAFE::SetManualColorCalGain(const sCAWBManualColorCalGain& manual) {
  const auto checked = [](std::uint32_t gain) -> std::uint16_t {
    constexpr std::uint32_t kLeast = 13926, kMost = 18842;  // 0.85 and 1.15
    return gain >= kLeast && gain <= kMost ? gain : kCalibrationOne;
  };
  manual_.calibrationGains = {checked(manual.redToGreen), checked(manual.blueToGreen)};
  if (suspended_) manual_.calibrated = true;
}

// Switching off leaves secondGains_ at its last value, although manual_ still records the gains
// that came with the call.
void CAWBAFE::SetManual2ndGain(const sCAWBManual2ndGain& manual) {
  manual_.secondGainsOn = manual.enable != 0;
  manual_.secondGains = {manual.red, manual.green, manual.blue};
  if (manual_.secondGainsOn) secondGains_ = manual_.secondGains;
}

void CAWBAFE::SensorCalBiasSet(const AWBCalibration& ratios) {
  calibration_ = CalibrationFactors(ratios, kRatioMin, kRatioMax);
}

void CAWBAFE::SensorCalBiasChannelSet(std::uint64_t channel, const AWBCalibration& ratios) {
  if (channel < kSensors) sensors_[channel].calibration = CalibrationFactors(ratios, kRatioMin, kRatioMax);
}

// Absolute and ideal ratios are stored as they come, whereas the bias ratios above pass through
// CalibrationFactors with the limits.
void CAWBAFE::MultiSensorColorCalAbsSet(std::uint64_t channel, const AWBCalibration& ratios) {
  if (channel < kSensors) sensors_[channel].absolute = ratios;
}

void CAWBAFE::SensorCalIdealChannelSet(std::uint64_t channel, const AWBCalibration& ratios) {
  if (channel < kSensors) sensors_[channel].ideal = ratios;
}

void CAWBAFE::SetFileVersionUpdate(std::uint64_t channel, std::uint32_t id, std::uint32_t version) {
  if (channel >= kSensors) return;
  sensors_[channel].fileId = id;
  sensors_[channel].fileVersion = version;
}

// Fewer than two entries change nothing, and those beyond kLuxNodesMax are dropped. A node's light
// level and its weight map share one index, so both must be filled together. Levels above 32767
// are held there.
void CAWBAFE::SetHistogramWeight(List<sCIspCmdVorteChAWBHistogramWeightEntry> entries) {
  if (entries.size() < 2) return;
  tuning_.nodes.count = std::min<std::size_t>(entries.size(), kLuxNodesMax);
  for (int node = 0; node < tuning_.nodes.count; ++node) {
    tuning_.nodes.lux[node] = Saturate<std::int16_t>(entries[node].lux);
    tuning_.weightMaps[node] = entries[node].weights;
  }
}

void CAWBAFE::SetProjectionPoint(List<Vertex> points) { TableLoad(tuning_.polygons, points); }

void CAWBAFE::SetDaylightProjectionPoint(List<Vertex> points) { TableLoad(tuning_.daylightPolygons, points); }

// Just the x of each point is kept. Surplus points are dropped, and a short list leaves the rest
// of the edge unchanged.
void CAWBAFE::SetSnowSceneProjectionPoint(List<Vertex> points) {
  for (std::size_t i = 0; i < std::min(points.size(), tuning_.snowLeftEdge.size()); ++i)
    tuning_.snowLeftEdge[i] = points[i].x;
}

// An empty table is skipped so that cctCount goes on describing the table in use.
void CAWBAFE::SetHistogramXToCCTLut(CctTable entries) {
  if (!entries.empty()) tuning_.cctCount = TableLoad(tuning_.cctTable, entries);
}

void CAWBAFE::SetPostTintParam(List<sCIspCmdVorteChAWBPostTintParamEntry> entries) { TableLoad(tuning_.tint, entries); }

void CAWBAFE::SetSkinToWhiteLut(List<sCIspCmdVorteChAWBSkinToWhiteLUTEntry> entries) {
  TableLoad(tuning_.skinToWhite, entries);
}

void CAWBAFE::SetLowLightWPBlending(const sTuningCurvePoint& curve) { CurveLoad(tuning_.lowLightBlending, curve); }

void CAWBAFE::SetCCMStrengthTuningTable(const sTuningCurvePoint& curve) { CurveLoad(tuning_.ccmStrength, curve); }

// The entropy starts again from 0 at every call, even if the setting does not change.
void CAWBAFE::SetTemporalCoherenceFilter(bool on) {
  tuning_.temporalCoherence = on;
  coherence_.entropy = 0;
}

// The strength comes in 1/256 steps, so 128 becomes 0.5.
void CAWBAFE::SetCCMDesatForSkinEnable(bool on, std::uint16_t strength) {
  tuning_.skinDesaturation = on;
  tuning_.skinDesaturationStrength = FixedToFloat<8>(strength);
}
