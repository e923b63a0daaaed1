// The IR camera's brackets and repeating patterns, in which each frame has its own illuminator.

#include <algorithm>
#include <utility>

#include "camfirm/bases/FloodPulses.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/BracketRecord.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFEIR.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "drivers/Algorithm/3A/CAEAFEIR";

constexpr std::uint32_t kSequenceLinesMax = 0xffff;

// The projector's patterns for each of the host's profiles.
struct PowerProfile {
  std::uint32_t evenPair;
  std::uint32_t calibration;
  std::uint32_t oddPair;
};
constexpr PowerProfile kPowerProfiles[] = {{6, 6, 6}, {5, 5, 5}, {6, 7, 7}, {5, 4, 4}, {6, 7, 6}, {5, 4, 5}};
constexpr std::uint32_t kProbeProfiles[] = {6, 5, 7, 4};

bool HasDots(std::uint32_t illuminator) { return illuminator != 0 && illuminator != STROBE_FLOOD; }

bool IsIRMode(std::uint32_t mode) {
  return (mode >= kBracketVukManual && mode <= kBracketProjectorManual) || mode == kBracketVukCalibrationAndPairs;
}

}  // namespace

// Builds one request's frames.
class CAEAFEIR::Sequence {
 public:
  Sequence(CAEAFEIR& ae, const BracketRequest& request, const sAEBracketingParams& params)
      : ae_(ae), request_(request), params_(params), light_(params.projector.illumination) {}

  // Returns the number of frames.
  std::uint32_t Build() {
    switch (params_.settings.mode) {
      case kBracketVukManual:
        Listed();
        break;
      case kBracketVukProbePairs:
      case kBracketVukCalibrationAndPairs:
        ProbePairs(params_.settings.mode == kBracketVukCalibrationAndPairs);
        break;
      case kBracketVukSecret:
        Secret();
        break;
      case kBracketVukCalibration:
        total_ = 1;
        Calibration();
        break;
      default:
        WithProjectorModes();
    }
    return built_;
  }

 private:
  // `chosen` is null for a profile that leaves the choice to the face's distance.
  std::uint32_t Pattern(const std::uint32_t* chosen) const {
    if (ae_.allPatternSix_) return kStrobeCoaching;
    const std::uint32_t distance = ae_.vuk_.vukValid ? ae_.vuk_.vukFaceMeasure : ae_.FaceDistance();
    const std::uint32_t pattern = chosen ? *chosen : distance > kFarFaceDistance ? STROBE_DENSE : STROBE_SPARSE;
    return pattern == STROBE_DENSE && ae_.patternFourOff_ ? STROBE_SPARSE : pattern;
  }
  std::uint32_t PowerPattern(std::uint32_t PowerProfile::*use) const {
    const std::uint32_t index = light_.powerProfile - 1u;
    return Pattern(index < std::size(kPowerProfiles) ? &(kPowerProfiles[index].*use) : nullptr);
  }
  std::uint32_t PairPattern(std::uint32_t pair) const {
    if (light_.probePattern[pair] == 0)
      return PowerPattern(pair % 2 == 0 ? &PowerProfile::evenPair : &PowerProfile::oddPair);
    const std::uint32_t index = light_.probeProfile - 1u;
    return Pattern(index < std::size(kProbeProfiles) ? &kProbeProfiles[index] : nullptr);
  }

  void Add(std::uint32_t mode, std::uint32_t exposure, std::uint16_t gain, const sAEStrobe& strobe,
           std::uint32_t extraUs = 0) {
    const std::uint64_t lines = Quotient(std::uint64_t{exposure} + ae_.NearestTicks(extraUs), ae_.limits.virtFrmWidth);
    const auto frameSize =
        std::min<std::uint64_t>(std::max<std::uint64_t>(ae_.limits.virtFrmHeight, lines), kSequenceLinesMax);
    ae_.SetUpBktProjectorEitUpdateParam(exposure, frameSize, gain, built_, total_, request_.baseEIT, mode);
    request_.out.bktPrimary[built_] = ae_.eitUpdate;
    request_.out.bktStrobe[built_++] = strobe;
  }

  void Listed() {
    const sAEBracketingExposures& lists = params_.exposures;
    total_ = request_.Count();
    for (std::uint32_t i = request_.first; i < request_.end; ++i) {
      sAEStrobe strobe = StrobeOf(light_.strobePattern[i]);
      std::uint32_t exposure = ae_.projectorExposure_;
      std::uint16_t gain = kUnityGain;
      if (HasDots(strobe.type)) {
        strobe.value = lists.probe[i];
      } else {
        exposure = lists.time[i] != 0 ? ae_.NearestTicks(std::min(lists.time[i], ae_.IlluminatorLimitUs()))
                                      : ae_.vuk_.vukExposure;
        gain = lists.gain[i] != 0 ? lists.gain[i] : ae_.vuk_.vukGain;
      }
      Add(kBracketVukManual, exposure, gain, strobe, light_.extraTime[i]);
    }
  }

  void Calibration() {
    Add(kBracketVukCalibration, ae_.projectorExposure_, kUnityGain, StrobeOf(PowerPattern(&PowerProfile::calibration)));
  }

  // Both frames of a pair carry its pattern and its number.
  void Flood(std::uint32_t mode, std::uint32_t pair) {
    const VUKExposure& vuk = ae_.vuk_;
    const bool isLit = vuk.vukValid ? vuk.vukIlluminator != 0 : ae_.irMeta.nextIlluminator != 0;
    Add(mode, vuk.vukExposure, vuk.vukGain, {isLit ? STROBE_FLOOD : 0u, PairPattern(pair), 0, ae_.probeCount_});
  }
  void Dots(std::uint32_t mode, std::uint32_t pair) {
    const std::uint32_t pattern = PairPattern(pair);
    Add(mode, ae_.projectorExposure_, kUnityGain, {pattern, pattern, light_.probePattern[pair], ae_.probeCount_});
  }

  void ProbePairs(bool calibrates) {
    const std::uint32_t pairs = std::min<std::uint32_t>(request_.Count(), kAEBracketsMax - calibrates) / 2;
    total_ = 2 * pairs + calibrates;
    if (calibrates) Calibration();
    auto random = static_cast<std::uint32_t>(light_.randomOrder ? IspTimeCodeGet() : 0);
    for (std::uint32_t pair = 0; pair < pairs; ++pair, ++ae_.probeCount_) {
      random = random * 1664525 + 1013904223;
      const bool dotsFirst = light_.randomOrder ? random >> 31 : light_.projectorFirst[pair] != 0;
      if (dotsFirst) Dots(kBracketVukProbePairs, pair);
      Flood(kBracketVukProbePairs, pair);
      if (!dotsFirst) Dots(kBracketVukProbePairs, pair);
    }
  }

  void Secret() {
    total_ = request_.Count();
    if (total_ != 1 && total_ != 2) {
      if (ae_.LogsErrors()) FFW_ERROR("%s: secret probe capture count incorrect: %u\n", ae_.Name(), total_);
      return;
    }
    if (total_ == 2) Flood(kBracketVukSecret, 0);
    Dots(kBracketVukSecret, 0);
    ++ae_.probeCount_;
  }

  void WithProjectorModes() {
    const sAEBracketingExposures& lists = params_.exposures;
    total_ = request_.Count();
    for (std::uint32_t i = request_.first; i < request_.end; ++i) {
      static_cast<sAEMetaDataIR&>(request_.out).bktProjector[built_] = ae_.projectorMode_ = params_.projector.modes[i];
      const std::uint64_t exposure = std::max<std::uint64_t>(ae_.NearestTicks(lists.time[i]), ae_.limits.minEIT);
      Add(kBracketProjectorManual, Saturate<std::uint32_t>(exposure), lists.gain[i], {});
    }
  }

  CAEAFEIR& ae_;
  const BracketRequest& request_;
  const sAEBracketingParams& params_;
  const sAEBracketingIllumination& light_;
  std::uint32_t total_ = 0;
  std::uint32_t built_ = 0;
};

void CAEAFEIR::SetUpBktProjectorEitUpdateParam(std::uint32_t exposure, std::uint32_t frameSize, std::uint16_t gain,
                                               std::uint32_t index, std::uint32_t count, std::uint64_t baseEIT,
                                               std::uint32_t mode) {
  SetUpBktEitUpdateParam(exposure, frameSize, gain, index, count, baseEIT);
  eitUpdate.bktMode = static_cast<std::uint8_t>(mode);
  eitUpdate.updateFlags |= mode == kBracketProjectorManual ? kAEUpdateProjectorMode : kAEUpdateStrobe;
  if (frame.curMetaData && LogsFrames(*frame.curMetaData))
    CLogger::Print("IRBkt mode %d, exp/v/g (%dus/%dus/0x%x), #%d\n", mode, ExposureToExpTimeUS(exposure),
                   ExposureToExpTimeUS(limits.Lines(frameSize)), gain, index);
}

// Chooses the exposure of the sequence's flood frames.
void CAEAFEIR::SourceExposureTake() {
  if (std::exchange(secondValid_, false)) {
    vuk_.vukExposure = NearestTicks(second_.expTimeUs);
    vuk_.vukGain = second_.analogGain;
    return;
  }
  SetParamsToMeetTargetEIT(0, &eitUpdate, 0);
  vuk_.vukExposure = eitUpdate.exposure;
  vuk_.vukGain = eitUpdate.analogGain;
}

// A sequence's flood pulse may come after a whole run of them, and more may follow. So that none is refused, each is
// far enough from the last one to begin a run of its own.
void CAEAFEIR::SequenceRest(sAEMetaDataExt& out, std::uint32_t count) const {
  bool followsFlood = IsFloodLit();
  std::uint32_t lastExpTimeUs = irMeta.curExpTimeUs;
  for (std::uint32_t i = 0; i < count; ++i) {
    EITUpdateParams& entry = out.bktPrimary[i];
    const std::uint32_t expTimeUs = ExposureToExpTimeUS(entry.exposure);
    const bool isFlood = out.bktStrobe[i].type == STROBE_FLOOD;
    if (isFlood && followsFlood)
      entry.vFrameSize = WithIlluminatorRest(entry.vFrameSize, expTimeUs, lastExpTimeUs, kLastingFloodPeriodUs);
    followsFlood = isFlood;
    lastExpTimeUs = expTimeUs;
  }
}

void CAEAFEIR::GetMetaDataBracketing(const BracketRequest& request, const sAEBracketingParams& params) {
  SourceExposureTake();
  if (params.settings.manual || !IsIRMode(params.settings.mode)) return CAEAFE::GetMetaDataBracketing(request, params);

  sAEMetaDataExt& out = request.out;
  const std::uint32_t count = Sequence(*this, request, params).Build();
  SequenceRest(out, count);
  LinkRatios(out.bktPrimary, count);
  BracketHeaderWrite(out, params.settings.mode, count, params.settings.multiChannel);
  out.irFixedExposure = vuk_.vukExposure;
  out.irParameter = vukMode_;
  CAEAFE::GetMetaData(&request.meta, &out, request.hostAE, nullptr, nullptr);
  ReportIR(out, request.hostAE);
}

// The IR camera has neither a lens to move nor a second exposure.
void CAEAFEIR::AdjustBracketingVsizeForFocus(const BracketRequest& request, const sAEBracketingParams&) {
  for (const auto records : {std::span(request.out.bktPrimary), std::span(request.out.bktSecondary)})
    for (EITUpdateParams& record : records) record.bktFocusMove = record.bktTag = record.sifrOn = record.sifrHeld = 0;
  request.out.bktFocusMoveCount = 0;
}

void CAEAFEIR::SetProjectorRepeatSequence(const sAEProjectorRepeatSequenceParams& params, sAEMetaDataExt* out,
                                          sCIspMetaDataSharedAE* hostAE, const sMetaData* meta) {
  SetParamsToMeetTargetEIT(0, &eitUpdate, 0);
  eitUpdate.updateFlags = kIRUpdate;
  out->bktCount = std::min<std::uint8_t>(params.count, kAEBracketsMax);
  for (std::uint32_t i = 0; i < out->bktCount; ++i) {
    out->bktPrimary[i] = eitUpdate;
    out->bktPrimary[i].exposure = HasDots(params.strobePattern[i])
                                      ? projectorExposure_
                                      : std::min(eitUpdate.exposure, NearestTicks(kRepeatFloodUsMax));
    out->bktStrobe[i] = StrobeOf(params.strobePattern[i]);
  }
  out->aeSequenceMode = params.count != 0 ? kAESequenceRepeatIR : kAESequenceRepeatIRCancel;
  out->bktHostByte = params.floodCount;
  out->irParameter = vukMode_;
  CAEAFE::GetMetaData(meta, out, hostAE, nullptr, nullptr);
  ReportIR(*out, hostAE);
}
