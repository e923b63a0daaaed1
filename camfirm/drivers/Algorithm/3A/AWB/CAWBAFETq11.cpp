/*
 * Adds an ambient photometer, a partner camera and skin-dependent colour correction to the base
 * white-balance driver. A flicker result waits in the photometer state until Process adds the
 * light level and has the assist derive the confidences. These then pull the weight map and the
 * projection polygons towards daylight and steer how fast the chroma histogram follows the scene.
 * The colour matrix comes after the scheme, since it depends on the white point and the skin
 * factor found there.
 */
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFETq11.h"

#include <algorithm>
#include <cmath>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace awb;

// While the base constructor runs, virtual calls cannot reach this class, so the members added
// here get their starting state from this call.
CAWBAFETq11::CAWBAFETq11(const char* name, CObject* parent, std::uint32_t platform)
    : CAWBAFE(name, parent), photometerAssist_(platform) {
  CAWBAFETq11::InitialReset(true);
}

// The photometer state is cleared completely here, while MinimalReset merely restarts it.
// processSlaveCameraWB comes last because it takes gains_ and should follow the base reset and the
// partner's defaults.
void CAWBAFETq11::InitialReset(bool useTileHistogram) {
  constexpr std::uint16_t kInitialLux = 1000;
  MinimalReset();
  CAWBAFE::InitialReset(useTileHistogram);
  partnerColour_.reset();
  model_ = slaveCameraColorMatchingModelDefault;
  partnerCalibration_ = kNeutralCalibration;
  photometer_ = {};
  processSlaveCameraWB(kInitialLux, gains_);
}

void CAWBAFETq11::MinimalReset() {
  CAWBAFE::MinimalReset();
  photometer_.Restart();
}

// The result goes into the current slot without moving the index, so a second result before the
// next update overwrites the first. The slot's luxCode is still missing and is filled in by
// Process.
void CAWBAFETq11::SetFlickerDetectionResult(const sFlickerDetectionResult& result) {
  FlickerValuesTake(result);
  const std::uint32_t slot = photometer_.index;
  photometer_.flickerEvidence[slot] = result.status == AWB_FLICKER_DAYLIGHT     ? 1
                                      : result.status == AWB_FLICKER_ARTIFICIAL ? -0.5f
                                                                                : 0;
  // B is capped at 65536 and D is kept as it is, while C is scaled by 1/65536 and F by 1/256.
  photometer_.valueB[slot] = std::min(result.valueB, kFixedOne<16>);
  photometer_.valueC[slot] = FixedToFloat<16>(result.valueC);
  photometer_.valueD[slot] = result.valueD;
  photometer_.valueF[slot] = FixedToFloat<8>(result.valueF);
  photometer_.newDetection = true;
}

void CAWBAFETq11::Process(const sMetaData& meta) {
  if (!FrameBegin(meta)) return;
  if (SeedTake(meta)) {
    // Restart must come before the seeded probability is stored, or it would wipe it out.
    photometer_.Restart();
    photometer_.initialised = true;
    photometer_.daylightProbability = meta.awbSeedDaylight;
  }
  LightLevelsTake(meta, meta.reprocessed || meta.replayStatus);
  if (tuning_.photometer && photometer_.newDetection) {
    // This must precede the update, which moves the index on. A mean of 1000 lux gives 31, and
    // darkness gives 1.
    photometer_.luxCode[photometer_.index] = std::floor(std::sqrt(meta.ae.luxMean + 1.0f));
    photometerAssist_.updatePhotometerDetectionOutput(photometer_);
  }
  SchemeRun(meta);
  ccm_ = InterpCCMfromBases(white_, SceneLux(), tuning_.ccmStrength, tuning_.ccmBases, skinDesaturation_);
  FrameEnd();
}

// The result becomes stable_ in ProcessScheme2dHist. If WhitePointUpdate returns false, the frame
// counts as stable and the skin factor keeps its last value.
bool CAWBAFETq11::ComputeAWBGains(std::uint16_t lux, std::uint16_t gain) {
  lux = ComputeAmbientLuxLevel(lux);
  ActiveMapSelect(lux);
  // While flashChanged_ is set, the photometer has no say. A negative probability counts as 0.
  const float probability = tuning_.photometer && !flashChanged_ ? std::max(photometer_.daylightProbability, 0.0f) : 0;
  if (probability > 0) ActiveMapTowardsDaylight(lux, probability);
  Polygons points = DaylightBlend(probability);
  if (!WhitePointUpdate(lux, gain, points)) return true;
  if (tuning_.skinDesaturation) {
    const double factor = calculateCCMDesatFactorForSkin(tuning_.skinDesaturationStrength, lux, points);
    // Smoothing hides jumps: if the factor drops from 1 to 0.6, the value goes to 0.7 and then to
    // 0.625.
    skinDesaturation_ = 0.75 * factor + 0.25 * skinDesaturation_;
  }
  return false;
}

// Between bright indoor light and daylight, the photometer brings the daylight map in early.
void CAWBAFETq11::ActiveMapTowardsDaylight(std::uint16_t lux, float probability) {
  constexpr float kCertain = 0.4f;
  const LuxNodes& nodes = tuning_.nodes;
  // Three nodes keep the index count - 3 from going negative. If both levels are equal, no lux
  // passes this test, so the division below never meets a zero range.
  if (nodes.count < 3 || lux < nodes.FromLast(2) || lux >= nodes.FromLast(1)) return;
  if (probability >= kCertain) {
    activeMap_ = tuning_.weightMaps[nodes.count - 2];
    return;
  }
  // The fourth root lets daylight in early: a sixteenth of the way up already gives 0.5. With a
  // probability of 0.2, half of kCertain, the share is 0.25, or 1024 in 12-bit fixed point.
  const float position = static_cast<float>(lux - nodes.FromLast(2)) / (nodes.FromLast(1) - nodes.FromLast(2));
  ActiveMapBlend(nodes.count - 3, FloatToFixed<12>(probability / kCertain * std::pow(position, 0.25f)));
}

void CAWBAFETq11::ComputeAWBGainsCore(const Histogram& histogram, const Polygons& points, sAWBInternalParams& params) {
  constexpr int kBrightIndoorNode = 3;
  // This node is counted from the start of the table, so a new table from SetHistogramWeight also
  // moves this threshold.
  const bool outdoors =
      tuning_.photometer && photometer_.daylightProbability > 0 && params.lux > tuning_.nodes.lux[kBrightIndoorNode];
  Estimate(histogram, points, params, {.correctsFewStatistics = outdoors, .tintsAtFlashChange = false});
}

void CAWBAFETq11::ComputeAWBChromaHistogram(std::uint16_t lux, std::uint16_t gain) {
  if (!HistogramBuild()) return;
  const float length = TemporalLength(gain);
  // With a length of four times kNewFrameWeight, 3/4 of the old histogram stays: a bin at 100 that
  // now measures 200 becomes 125. In steady artificial light the assist's share replaces this one.
  float keep = (length - kNewFrameWeight) / length;
  if (tuning_.photometer && photometer_.secondConfidence > 0) {
    keep = photometerAssist_.calcTemproalFilterForChromaHist(photometer_, filtered_, current_, activeMap_, previousLux_,
                                                             lux, white_.x);
  }
  for (int i = 0; i < kBins; ++i) filtered_[i] = Rounded<std::uint32_t>(Mix(current_[i], filtered_[i], keep));
}

// This generation's statistics truncate their samples, which lowers the means by half a level.
std::uint32_t CAWBAFETq11::ComputeChromaHistfromTile() { return TilesAdd(0.5f); }

// The farther the faces' white point is from the scene's, the more a saturated CCM would discolour skin.
float CAWBAFETq11::calculateCCMDesatFactorForSkin(float strength, std::uint16_t lux, const Polygons& points) const {
  // Distance and face strength are looked up in 1/256 steps, so 1024 means four bins and 128 a
  // strength of 0.5. At 1500 lux the first weight is 0, which makes the factor 1 and leaves the
  // colours alone.
  static constexpr sTuningCurvePoint kByLux = {3, {1500, 3000, 6400}, {0, 128, 256}};
  static constexpr sTuningCurvePoint kByDistance = {3, {256, 512, 1024}, {128, 180, 256}};
  static constexpr sTuningCurvePoint kByFaceStrength = {3, {0, 64, 128}, {0, 128, 256}};
  // Without modified faces the target is 1, to which the smoothing in ComputeAWBGains returns step
  // by step.
  if (faces_.status != fdAWBMetaData::kModified) return 1;
  const float distance = std::abs(ComputeProjection(lux, faces_.smoothedWhite, points).point.x - white_.x);
  return 1 - calculateWeightFromTuningTable(kByLux, lux) *
                 calculateWeightFromTuningTable(kByDistance, Rounded<std::uint32_t>(256 * distance)) *
                 calculateWeightFromTuningTable(kByFaceStrength, Rounded<std::uint32_t>(256 * faces_.appliedStrength)) *
                 strength;
}

// The calibration is passed by value, so changes to it for the tele camera reach the base class
// but not the caller.
void CAWBAFETq11::ProjectFlashWP(float strength, float ratio, eFlashLEDType type, sPerModuleLEDCalibData calibration) {
  if (calibration.valid && frame_.channel == kTeleChannel) calculateSTRBkeyForTeleCamera(calibration);
  CAWBAFE::ProjectFlashWP(strength, ratio, type, calibration);
}

void CAWBAFETq11::GetMetaData(sAWBMetaData& record, sCIspMetaDataSharedAWB* host) {
  CAWBAFE::GetMetaData(record, host);
  // Without a host section, just the base class's record is filled.
  if (!host) return;
  PartnerReport(*host);
  if (tuning_.photometer) PhotometerReport(*host);
  if (tuning_.skinDesaturation) host->skinDesaturation = Rounded<std::int16_t>(skinDesaturation_ * 256);
}

// Readers depend on this order: weighted mean, mean and deviation for C, lux, B and D, then the
// two confidences, 14 values in all. It differs from the order of the fields in the state. Scaled
// values are in 1/65536 steps, so a probability of 0.5 is sent as 32768.
void CAWBAFETq11::PhotometerReport(sCIspMetaDataSharedAWB& host) const {
  constexpr float kFixed = 65536, kWhole = 1;
  std::int32_t* out = host.photometer;
  for (const auto& [summary, scale] : {std::pair{photometer_.summaryC, kFixed},
                                       {photometer_.summaryLux, kFixed},
                                       {photometer_.summaryB, kWhole},
                                       {photometer_.summaryD, kWhole}}) {
    for (const float value : {summary.weighted, summary.mean, summary.deviation})
      *out++ = Saturate<std::int32_t>(value * scale);
  }
  for (const float value : {photometer_.daylightProbability, photometer_.secondConfidence})
    *out++ = Saturate<std::int32_t>(value * kFixed);
}
