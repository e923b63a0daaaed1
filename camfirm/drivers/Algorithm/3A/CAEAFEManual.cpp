// Exposures that metering doesn't choose: the host sets them in whole or in part, or they are frozen but for a change
// of the bias.

#include <algorithm>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "drivers/Algorithm/3A/CAEAFE";

constexpr std::uint32_t kFallbackExposureLines = 4;
constexpr std::uint64_t kSifrBlankUs = 16085;

// Returns the product of three gains.
std::uint64_t TotalGain(std::uint16_t analog, std::uint16_t sensorDigital, std::uint16_t isp) {
  return WithGain(WithGain(analog, isp), sensorDigital);
}

// Puts as much of a gain as fits into the analog part.
void Distribute(std::uint64_t total, std::uint16_t& analog, std::uint16_t& isp) {
  analog = Saturate<std::uint16_t>(total);
  isp = total <= UINT16_MAX ? kUnityGain : Saturate<std::uint16_t>(WithoutGain(total, UINT16_MAX));
}

}  // namespace

void CAEAFE::SetManualMode(eAEManualMode mode) {
  if (mode == AE_AUTOMATIC) split.exposureMode = kExposurePeriods;
  if (mode == AE_MANUAL) split.exposureMode = kExposureManual;
  convergence.forceUpdate = true;
}

void CAEAFE::SetIntegrationTime(std::uint32_t microseconds, bool updateEit) {
  split.lastSplit.exposure = Saturate<std::uint32_t>(TicksOf(microseconds));
  convergence.forceUpdate = true;
  if (!updateEit) return;
  eitUpdate.eit =
      WithGain(split.lastSplit.ispGain, split.manualGain) * split.lastSplit.exposure * evMinus.evMinusGain >> 16;
}

void CAEAFE::SetGain(std::uint16_t gain) {
  const std::uint64_t total = WithGain(split.lastSplit.ispGain, std::min<std::uint32_t>(gain, limits.maxHighAGC));
  eitUpdate.eit = total * split.lastSplit.exposure * evMinus.evMinusGain >> 16;
}

void CAEAFE::SetInitialEIT(std::uint32_t eit) {
  eitUpdate.eit = eitUpdate.prevEit = eitUpdate.exposure = eit;
  eitUpdate.analogGain = eitUpdate.ispGain = kUnityGain;
  eitUpdate.vFrameSize = limits.virtFrmHeight;
}

void CAEAFE::SetCurrentEITUpdateParam(const sAEMetaData* applied) {
  const std::uint64_t gain = TotalGain(applied->analogGain, applied->sensorDigitalGain, applied->ispGain);
  eitUpdate.exposure = applied->exposure;
  eitUpdate.eit = WithGain(WithGain(applied->exposure, gain), applied->evMinusGain);
  Distribute(gain, eitUpdate.analogGain, eitUpdate.ispGain);
  if (eitUpdate.eit == 0) {
    if (LogsWarnings()) FFW_WARNING("%s: input meta is invalid! Exp (%d)", Name(), applied->exposure);
    eitUpdate.exposure = Saturate<std::uint32_t>(limits.Lines(kFallbackExposureLines));
    eitUpdate.eit = WithGain(eitUpdate.exposure, gain);
  }
  eitUpdate.prevEit = eitUpdate.eit;

  eitUpdate.sifrOn = applied->sifrOn;
  eitUpdate.sifrHeld = false;
  eitUpdate.sifrBlankLines = applied->sifrBlankLines;
  eitUpdate.sifrExposure = applied->sifrExposure;
  if (!eitUpdate.sifrOn) return;
  Distribute(TotalGain(applied->sifrAnalogGain, applied->sifrSensorDigitalGain, applied->sifrIspGain),
             eitUpdate.sifrAnalogGain, eitUpdate.sifrIspGain);
}

void CAEAFE::SplitFrozen(std::uint64_t eit) {
  if (tables.tableSplitMode() == kTableDefault) {
    SetParamsToMeetTargetEIT(eit, &eitUpdate, 0);
  } else {
    SetParamsToMeetTargetEIT(eit, AE_TABLE_CUSTOM, &eitUpdate);
  }
}

// Divides the exposure that is frozen at `baseEIT`, with the change of the bias since, into time and gains.
void CAEAFE::FrozenExposureApply(const sMetaData& meta, std::uint64_t baseEIT, std::uint32_t context) {
  NoteFrame(meta);
  FollowContext(context);
  const std::uint64_t biased = WithGain(baseEIT, target.exposureBiasStep);
  SplitFrozen(Usable(WithoutGain(biased, evMinus.evMinusGain)));
}

// Applies a change of the bias to an exposure that is otherwise frozen at `baseEIT`.
void CAEAFE::GetMetaDataExpBias(const sMetaData* meta, std::uint64_t baseEIT, sAEMetaDataExt* out,
                                sCIspMetaDataSharedAE* hostAE, const sCIspMetaDataSharedCTMStats* ctm, bool apply) {
  convergence.keepExposureFlag = apply;
  if (apply) {
    FrozenExposureApply(*meta, baseEIT, out->csTransition);
    eitUpdate.eit = ComputeEIT(&eitUpdate, evMinus.evMinusGain);
    eitUpdate.updateFlags |= kAEUpdateRegular;
  } else {
    eitUpdate.updateFlags = out->updateFlags = 0;
  }
  out->BracketsClear();
  GetMetaData(meta, out, hostAE, nullptr, ctm);
}

// Applies what the host has set of an exposure that is otherwise frozen at `baseEIT`. The frame is as long as that
// needs.
void CAEAFE::GetMetaDataExpParts(const sMetaData* meta, std::uint64_t baseEIT, sAEMetaDataExt* out,
                                 const CAEManualExposureGainSet& manual, sCIspMetaDataSharedAE* hostAE) {
  FrozenExposureApply(*meta, baseEIT, out->csTransition);
  if (manual.parts & kAEManualTime) eitUpdate.exposure = Saturate<std::uint32_t>(TicksOf(manual.manualTimeUs));
  if (manual.parts & kAEManualAnalogGain) eitUpdate.analogGain = manual.analogGain;
  if (manual.parts & kAEManualIspGain) eitUpdate.ispGain = manual.ispGain;
  const std::uint64_t period = Quotient(std::uint64_t{limits.eitClock} << 8, manual.frameRate);
  ComputeFrameSize(&eitUpdate, Saturate<std::uint32_t>(Quotient(period, limits.virtFrmWidth)), /*noFrameLimit=*/true);
  eitUpdate.updateFlags |= kAEUpdateRegular;
  eitUpdate.eit = ComputeEIT(&eitUpdate, evMinus.evMinusGain);

  out->BracketsClear();
  out->sensorDigitalGain = manual.sensorDigitalGain;
  out->aeSequenceMode = kAESequenceManual;
  GetMetaData(meta, out, hostAE, nullptr, nullptr);
  if (manual.parts != kAEManualFrameRate) out->exposureBias = kUnityGain;  // As below.
}

void CAEAFE::GetMetaDataExpManual(const sMetaData* meta, sAEMetaDataExt* out, CAEManualExposureGainSet* request,
                                  sCIspMetaDataSharedAE* hostAE, const sCIspMetaDataSharedCTMStats* ctm,
                                  const SensorConfigParams* sensor) {
  FollowContext(out->csTransition);
  if (request->frameRate != 0)
    request->frameRate = Clamp(request->frameRate, sensor->minFrameRate, sensor->maxFrameRate);
  const std::uint32_t rate = request->frameRate;
  const std::uint64_t periodUs = rate != 0 ? (kMicrosecondsPerSecond << 8) / rate : UINT64_MAX;
  const std::uint64_t timeUs = std::min<std::uint64_t>(request->manualTimeUs, periodUs);
  const auto ticks = [sensor](std::uint64_t microseconds) {
    return Saturate<std::uint32_t>(QuotientNearest(microseconds * sensor->clock, kMicrosecondsPerSecond));
  };
  const auto linesAt = [sensor](std::uint32_t frameRate) {
    return Quotient(Quotient(std::uint64_t{sensor->clock} << 8, frameRate), sensor->lineLength);
  };

  const bool hasRoom = meta->ae.sifrEnabled && timeUs + kSifrBlankUs < periodUs;
  eitUpdate.exposure = ticks(timeUs);
  eitUpdate.analogGain = request->analogGain;
  eitUpdate.ispGain = request->ispGain;
  eitUpdate.sifrExposure = hasRoom ? ticks(std::min(timeUs / 4, kSifrBlankUs)) : 0;
  eitUpdate.sifrBlankLines = hasRoom ? Saturate<std::uint32_t>(Quotient<float>(kSifrBlankUs, sensor->lineTime)) : 0;
  eitUpdate.sifrOn = eitUpdate.sifrExposure != 0;
  eitUpdate.sifrHeld = false;
  eitUpdate.sifrAnalogGain = eitUpdate.sifrOn ? request->analogGain : 0;
  eitUpdate.sifrIspGain = eitUpdate.sifrOn ? request->ispGain : 0;

  // The second exposure has the frame's last lines to itself.
  const std::uint64_t needed = eitUpdate.sifrBlankLines + Quotient(eitUpdate.exposure, sensor->lineLength);
  const std::uint64_t longest = sensor->minFrameRate != 0 ? linesAt(sensor->minFrameRate) : limits.maxVirtFrmHeight;
  eitUpdate.vFrameSize =
      Saturate<std::uint32_t>(rate != 0 ? linesAt(rate) : Clamp(needed, sensor->frameLines, longest));
  eitUpdate.updateFlags |= kAEUpdateRegular;
  eitUpdate.eit = ComputeEIT(&eitUpdate, evMinus.evMinusGain);

  out->BracketsClear();
  out->hostTag = request->hostTag;
  out->sensorDigitalGain = request->sensorDigitalGain;
  out->sifrSensorDigitalGain = eitUpdate.sifrOn ? request->sensorDigitalGain : 0;
  out->aeSequenceMode = kAESequenceManual;
  GetMetaData(meta, out, hostAE, nullptr, ctm);
  out->exposureBias = kUnityGain;  // The host's compensation is meant for automatic exposure.
}
