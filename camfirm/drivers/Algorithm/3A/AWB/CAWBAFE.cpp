// The life cycle of the white-balance driver, and its per-frame step.

#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFE.h"

#include <algorithm>
#include <cmath>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace awb;

namespace {

constexpr std::uint32_t kDefaultBrightness = 180;

// Bits 0-7 are those of the frame number; then preflash, flash phase (3 bits), strobe fired and channel (3 bits).
std::uint32_t FrameWord(const sMetaData& meta) {
  // Each field is masked so that it can't spill into the next. Frame 300 on channel 2 without
  // flash gives 44 + (2 << 13) = 0x402c.
  return (meta.frameNumber & 0xff) | (meta.flash.preflashActive & 1) << 8 | (meta.flash.awbPhase & 7) << 9 |
         (meta.flashActive & 1) << 12 | (meta.chIndex & 7) << 13;
}

}  // namespace

// Puts tuning, calibration and results back to their defaults. The scheme, the seed and suspend
// flags and the scene hints are left to MinimalReset.
void CAWBAFE::InitialReset(bool useTileHistogram) {
  tuning_.Reset();
  plane_ = {};
  colourSpace_ = AWB_COLORSPACE_SRGB;
  useTileHistogram_ = useTileHistogram;
  calibration_ = kNeutralCalibration;
  sensors_ = {};
  manual_ = {};

  statistics_ = {};
  frame_ = {};
  frameCounter_ = 0;
  flashOn_ = flashChanged_ = flashFrame_ = snow_ = hold_ = stable_ = false;
  digitalGain_ = kUnityGain;
  brightness_ = kDefaultBrightness;
  flicker_ = {};
  RecordClear(faces_);
  // These two must follow the clear, which would wipe them.
  faces_.status = fdAWBMetaData::kNotRun;
  faces_.description.mainFace = sCIspFDProcDescr::kNoFace;

  filtered_.fill(0);
  pixelFilterBlend_ = lowLightDesaturation_ = skinDesaturation_ = 1;
  coherence_.Reset();
  estimate_ = {};
  target_ = white_ = kCentre;
  gains_ = calibratedGains_ = kDefaultGains;
  // Red and blue again as floating point, where 4096 becomes 1. The two forms must agree, as
  // ProjectFlashWP starts from this one.
  relativeGains_ = {FixedToFloat<12>(gains_[kRed]), FixedToFloat<12>(gains_[kBlue])};
  calibrationGains_ = {};
  appliedGains_ = {11146, 4096, 6527};
  secondGains_ = greyWorldGains_ = skinGains_ = flashGains_ = kUnityGains;
  skinWeight_ = 0;
  cct_ = reportedCct_ = kDefaultCct;
  cctColour_ = {65535, 62209, 57303};
  ccm_ = kDefaultCcm;
}

// Restarts the control without forgetting the result: tuning, white point and gains stay, while
// the frame counter begins a new start-up. A suspension ends here too, without the steps of
// Suspend(false).
void CAWBAFE::MinimalReset() {
  manual_.cctMarker = manual_.gainMarker = kMarkerUnset;
  manual_.source = Manual::kApplied;
  hold_ = seeded_ = suspended_ = false;
  frameCounter_ = 0;
  skinDesaturation_ = 1;
  skinWeight_ = 0;
  scheme_ = hostSetScheme_ ? AWB_SCHEME_2D_HISTOGRAM : AWB_SCHEME_GRAYWORLD;
  faces_.faceFrames = 0;
  faces_.histogramModified = false;
  faces_.tileProbability.fill(0);
  sceneHints_ = {};
  sceneHintIndex_ = 0;
}

// Freezes the gains by switching to the manual scheme. Only a change of state acts, so a repeated
// call can't overwrite manual settings made in the meantime.
void CAWBAFE::Suspend(bool on) {
  if (on && !suspended_) {
    // Under a flash the gains saved before it are frozen, not those that suit the flash.
    std::ranges::copy(room_ ? room_->gains : gains_, appliedGains_.begin());
    scheme_ = AWB_SCHEME_MANUAL;
    manual_.source = Manual::kApplied;
  } else if (!on && suspended_) {
    // The scheme in use before the suspension isn't remembered; control resumes with the
    // histogram.
    scheme_ = AWB_SCHEME_2D_HISTOGRAM;
    if (manual_.source == Manual::kGains) manual_.source = Manual::kApplied;
    manual_.calibrated = false;
  }
  suspended_ = on;
}

void CAWBAFE::SetStats(const _FE_3A_Stats_Tq11* block, std::size_t bytes, const _FE_3A_Stats_Tq11*) {
  statistics_ = {block, bytes};
  // The scan below only reports. It changes no tile and rejects no statistics, so it is skipped
  // when errors aren't logged.
  if (!LogsErrors()) return;
  constexpr std::uint32_t kImplausibleSum = 1u << 30;
  for (const _TILE_Stat_Elem& tile : statistics_.tiles) {
    if (tile.R[kAllPixels] < kImplausibleSum) continue;
    CLogger::Log("CAWBAFE::SetStats TileNo=%d PF0 [R G B N]: %d %d %d %d",
                 static_cast<int>(&tile - statistics_.tiles.data()), tile.R[kAllPixels], tile.G[kAllPixels],
                 tile.B[kAllPixels], tile.N[kAllPixels]);
    FilterSumsLog(tile);
  }
}

// `flashChanged_` compares with the previous call, not the previous frame. A second call with the
// same state before Process would hide the change from it.
void CAWBAFE::SetFlashStateForHistAWB(bool flashOn, const LuxLevels& ambient) {
  ambientLux_ = ambient;
  flashChanged_ = flashOn != flashOn_;
  flashOn_ = flashOn;
}

// At most kFacesMax rectangles are copied, but the description keeps the full count, so its
// readers need the same limit. Entries past the count are left over from earlier calls.
void CAWBAFE::SetFaceData(const sCIspFDProcDescr& description, const sCIspFDProcFaceDescr* faces) {
  faces_.description = description;
  for (std::uint32_t i = 0; i < std::min(description.faceCount, fdAWBMetaData::kFacesMax); ++i)
    faces_.faces[i] = faces[i].rect;
}

void CAWBAFE::SetSceneClassificationHint(bool snow, bool, const sSceneDebugParam& scene) {
  snow_ = snow;
  // The frame number sits above eight bits of confidence: frame 300 at 0.5 gives 300 * 256 + 128 =
  // 76928. The array is a ring, in which the newest hint replaces the oldest.
  sceneHints_[sceneHintIndex_] = (scene.frameNumber << 8) + Rounded<std::uint8_t>(scene.confidence * 256);
  sceneHintIndex_ = (sceneHintIndex_ + 1) % sceneHints_.size();
}

void CAWBAFE::FlickerValuesTake(const sFlickerDetectionResult& result) {
  flicker_.status = result.status;
  flicker_.values = {FixedToFloat<16>(result.pair[0]), FixedToFloat<16>(result.pair[1]),
                     FixedToFloat<16>(result.valueC)};
}

// Only a change of the verdict counts here. ComputeAWBGains counts the frames for which it lasts.
void CAWBAFE::SetFlickerDetectionResult(const sFlickerDetectionResult& result) {
  // Compared before FlickerValuesTake stores the new status at the end; taking it earlier would
  // hide every change.
  const bool changed = result.status != flicker_.status;
  if (result.status == AWB_FLICKER_DAYLIGHT) {
    flicker_.state = Flicker::kDaylight;
    if (changed) flicker_.Count(4);
  } else if (result.status == AWB_FLICKER_ARTIFICIAL) {
    flicker_.state = Flicker::kArtificial;
    if (changed) flicker_.Count(-4);
  } else if (changed) {
    flicker_.state = Flicker::kUndecided;
    // Losing a daylight verdict takes back half of the 4 that gaining it counted. Losing an
    // artificial one counts nothing.
    if (flicker_.status == AWB_FLICKER_DAYLIGHT) flicker_.Count(-2);
  }
  FlickerValuesTake(result);
}

// The order matters: a seed ends start-up before the light level is chosen, the scheme uses that
// level to find the white point, and the CCM follows from the white point. Desaturation edits the
// CCM in place, so it needs the fresh one.
void CAWBAFE::Process(const sMetaData& meta) {
  if (!FrameBegin(meta)) return;
  SeedTake(meta);
  LightLevelsTake(meta, meta.reprocessed);
  SchemeRun(meta);
  ccm_ = InterpCCMfromBases(white_, SceneLux(), tuning_.ccmStrength, tuning_.ccmBases);
  LowLightDesaturate(meta);
  FrameEnd();
}

bool CAWBAFE::FrameBegin(const sMetaData& meta) {
  frame_ = {meta.frameNumber, FrameWord(meta), meta.chIndex};
  // The counter stops at kSettledFrame, so it can't overflow in a long stream. A hold takes effect
  // only once start-up is over.
  frameCounter_ = std::min<int>(frameCounter_ + 1, kSettledFrame);
  return !hold_ || StartingUp();
}

// A camera that takes over from another starts from the white point that was matched to it.
bool CAWBAFE::SeedTake(const sMetaData& meta) {
  const Point seed = {meta.awbSeedX, meta.awbSeedY};
  const CctTable table = tuning_.Illuminants();
  // The table runs from the greatest x to the least. The seed must lie strictly between its ends;
  // y isn't tested.
  const bool plausible = seed.x > FixedToFloat<8>(table.back().x) && seed.x < FixedToFloat<8>(table.front().x);
  if (!meta.statMSChanged || seeded_ || !plausible) return false;

  // Skips start-up, so that LightLevelsTake uses this frame's measured light at once.
  frameCounter_ = kSettledFrame;
  seeded_ = true;
  WhitePointSet(seed);
  ComputeChannelGainsfromHistWP();
  estimate_.enoughStatistics = true;
  estimate_.daylightBlend = meta.awbSeedDaylight;
  estimate_.mixedLighting = estimate_.tint = estimate_.faceWeight = 0;
  estimate_.residual = {};
  estimate_.finalWhite = seed;
  return true;
}

// The light level means nothing before exposure has reacted. Start-up ends early when it has.
void CAWBAFE::LightLevelsTake(const sMetaData& meta, bool replayed) {
  const sAEMetaData& ae = meta.ae;
  const LuxLevels measured = {ae.luxMean, ae.luxP25, ae.luxP75};
  // The product of two 8.8 gains has 16 fraction bits: 2.0 and 1.5 are 512 * 384 = 196608.
  // Rounding off eight bits below gives 768, which is 3.0.
  const std::uint32_t digitalGain = std::uint32_t{ae.sensorDigitalGain} * ae.ispGain;
  if (StartingUp()) {
    lux_ = {1, 1, 1};
    digitalGain_ = kUnityGain;
    brightness_ = kDefaultBrightness;
    // Time and all gains in one number. It is only compared with that of the first frame, to see
    // whether exposure has moved.
    const std::uint64_t exposure = std::uint64_t{ae.exposure} * ae.analogGain * digitalGain >> 16;
    if (replayed) {
      // A replayed frame has no exposure loop to wait for. This frame still keeps the placeholder
      // levels set above.
      frameCounter_ = kStartUpFrames;
    } else if (frameCounter_ == 1) {
      firstExposure_ = exposure;
    } else if (exposure != firstExposure_) {
      frameCounter_ = kStartUpFrames;
      // Only a bright scene is believed this early, one above the third node from the end; the
      // clamp covers curves with fewer than three nodes. Otherwise the levels stay at 1 until the
      // next frame.
      if (ae.luxMean > tuning_.nodes.lux[std::max(tuning_.nodes.count - 3, 0)]) lux_ = measured;
    }
  } else {
    if (flashChanged_)
      EstimateCurrentSceneLuxLevel(meta);
    else
      lux_ = measured;
    brightness_ = ae.curSceneBrightnessEstimate;
    digitalGain_ = FixedRound<8>(digitalGain);
  }
  // True only in the first frame with the flash on, and only if the mode stayed the same.
  // ProjectFlashWP then leaves the gains and the CCM alone.
  flashFrame_ = meta.flashActive && flashOn_ && flashChanged_ && meta.statMS == meta.prevMS;
}

// A scheme not listed here leaves the white point and gains as they were.
void CAWBAFE::SchemeRun(const sMetaData& meta) {
  switch (scheme_) {
    case AWB_SCHEME_2D_HISTOGRAM:
      pixelFilterBlend_ = ComputePixelFilterBlendingFactor();
      ProcessScheme2dHist(SceneLux(), meta.ae.analogGain);
      break;
    case AWB_SCHEME_GRAYWORLD:
      ProcessSchemeGrayworld();
      break;
    case AWB_SCHEME_TAP_TO_WB:
      ProcessSchemeTapToWB();
      break;
    case AWB_SCHEME_MANUAL:
      // Replaces the placeholder mean even during start-up; the percentiles keep what
      // LightLevelsTake chose.
      lux_[0] = meta.ae.luxMean;
      ProcessSchemeManualWB();
      break;
    default:
      break;
  }
  // Stored last, so that until here `previousLux_` still belongs to the frame processed before.
  previousLux_ = SceneLux();
}

void CAWBAFE::FrameEnd() {
  constexpr std::uint32_t kHalfOfGrid = 128;
  secondGains_ = kUnityGains;
  ProcessRawHistogram();
  ComputeAWBGainsGrayworld(kHalfOfGrid, kHalfOfGrid);
  calculateRGBFromCCT(cct_);
  if (tuning_.spatialCcm) calculateSkinOnlyWBGain(SceneLux());
  seeded_ = false;
}

Ccm CAWBAFE::InterpCCMfromBases(Point white, std::uint32_t lux, const sTuningCurvePoint& strength,
                                const AWBMatrixBases& bases, float desaturation) {
  // The two strengths multiply, so either one at 0 removes the other's effect.
  return CcmFromBases(white, calculateWeightFromTuningTable(strength, lux) * desaturation, bases);
}

// When even a high digital gain leaves the picture too dark, the CCM fades towards the identity to hide colour noise.
void CAWBAFE::LowLightDesaturate(const sMetaData& meta) {
  const auto [gainThreshold, offset, exponent] = tuning_.ccmDesaturation;
  const float reached = meta.ae.curSceneBrightnessEstimate, wanted = meta.ae.targetSceneBrightness;
  lowLightDesaturation_ = 1;
  if (digitalGain_ < gainThreshold || reached > wanted) return;
  const float excess = static_cast<float>(digitalGain_) / gainThreshold;
  // With twice the threshold gain, brightness 110 of 200, offset 10 and exponent 128 (0.5), the
  // base is 100 / 200 / 2 = 0.25 and the saturation 0.5. The floor keeps the base positive when
  // the brightness is below the offset, since a negative one would give NaN.
  const float saturation = std::pow(std::max((reached - offset) / wanted / excess, 3e-5f), FixedToFloat<8>(exponent));
  // Written as a negation so that NaN, too, leaves the CCM unchanged.
  if (!(saturation < 1)) return;
  lowLightDesaturation_ = saturation;
  // Indices 0, 4 and 8 are the diagonal. At saturation 0.5 a diagonal 6000 becomes 5048, and -800
  // beside it becomes -400.
  for (std::size_t i = 0; i < ccm_.size(); ++i)
    ccm_[i] = Saturate<std::int32_t>(Mix(i % 4 == 0 ? kUnity : 0, ccm_[i], saturation));
}

// In darkness the estimate means little, and the report fades to the default.
void CAWBAFE::calculateRGBFromCCT(std::uint32_t cct) {
  static constexpr sTuningCurvePoint kDefaultByLux = {3, {0, 2, 5}, {256, 128, 0}};
  // The weight is that of the default: all of it at level 0, half at 2 and none at 5. `cct_`
  // itself isn't changed.
  const float reported = Mix(cct, kDefaultCct, calculateWeightFromTuningTable(kDefaultByLux, SceneLux()));
  reportedCct_ = Saturate<std::uint16_t>(reported);
  cctColour_ = DaylightColour(reported);
}

// Uses the illuminant for `cct` and a fixed light level, so the current scene's white point and
// brightness play no part.
Ccm CAWBAFE::GetRawRGBtoXYZCCM(std::uint32_t cct) const {
  cct = Clamp(cct, kCctMin, kCctMax);
  const Point white = {GetColorRatioXFromCCT(cct, tuning_.Illuminants()),
                       GetColorRatioYFromCCT(cct, tuning_.Illuminants())};
  return RawToXyz(cct, plane_.GainsAt(white),
                  InterpCCMfromBases(white, tuning_.ccmLuxClip, defaultCCMStrengthTuningTable, tuning_.ccmBases));
}

void CAWBAFE::GetCalibrationMatrix(std::array<std::uint32_t, 2>& ccts, std::array<Ccm, 2>& matrices) const {
  ccts = {2800, 6500};
  matrices = {GetRawRGBtoXYZCCM(ccts[0]), GetRawRGBtoXYZCCM(ccts[1])};
}

// The first frames after a flash still have its exposure, and may be too dark to show any colour. So the end of the
// flash doesn't count as a change that is followed at once.
void CAWBAFE::SetLitByFlash(bool lit) {
  if (lit == IsLitByFlash()) return;
  if (lit) {
    // The presence of `room_` marks the flash as lit, and it holds the state of the ambient light
    // to return to.
    Room& room = room_.emplace();
    room.filtered = filtered_;
    room.estimate = estimate_;
    room.white = white_;
    room.gains = gains_;
    return;
  }
  filtered_ = room_->filtered;
  estimate_ = room_->estimate;
  // The gains are derived anew from the restored white point, which must therefore be set first.
  WhitePointSet(room_->white);
  ComputeChannelGainsfromHistWP();
  // With this cleared, the next report of an unlit flash is no change, and `flashChanged_` stays
  // false.
  flashOn_ = false;
  room_.reset();
}

// Blends the flash's light into the current result. It starts from `relativeGains_` and overwrites
// them, so a second call without a new estimate would project the projected gains again. The
// calibration is passed by value because it is corrected in place.
void CAWBAFE::ProjectFlashWP(float strength, float ratio, eFlashLEDType type, sPerModuleLEDCalibData calibration) {
  if (calibration.valid) {
    const auto correct = [this](float& value, CalibrationIndex index) {
      // Divides out this module's deviation: a factor of 1.25 times kCalibrationOne turns a ratio
      // of 1 into 0.8.
      value = value * kCalibrationOne / calibration_[index];
    };
    auto& [cool, warm] = calibration.led;
    correct(cool.rg, kColdRed);
    correct(cool.bg, kColdBlue);
    correct(warm.rg, kWarmRed);
    correct(warm.bg, kWarmBlue);
  }
  projector_.ParamInit(strength, ratio, type, calibration, tuning_.flash);
  Matrix ccm;
  std::ranges::transform(ccm_, ccm.begin(), [](std::int32_t element) { return FixedToFloat<12>(element); });
  const auto result = projector_.WhitePointProject(ambientLux_, lux_, relativeGains_, ccm);

  relativeGains_ = result.gains;
  if (!flashFrame_) {
    gains_ = relativeGains_.Fixed();
    // Back to 12 fraction bits, so 1.5 becomes 6144; only the upper end is capped.
    std::ranges::transform(result.ccm, ccm_.begin(),
                           [](float element) { return std::min(Rounded(element * kUnity), kCcmElementMax); });
  }
  flashGains_ = result.flashGains.Fixed();
  flashMix_ = result.mix;
  if (type == LED_TYPE_GPIO) stable_ = true;
}
