// Brackets in the unified formats, in which each frame has its own kind, step and second exposure.

#include <algorithm>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/Algorithm/3A/BracketRecord.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AE;

namespace {

constexpr std::uint32_t kFrameExtensionUs = 15'000;
constexpr float kManualSifrRatio = 0.25f;
constexpr std::uint32_t kAnyFrameSize = 1;  // The other cameras' frames are longer, and the longest is shared.

// Stream frames use the custom table. Other kinds pick one of three consecutive tables starting at
// AE_TABLE_BRACKET, and camera numbers from 2 up share the third: camera 1 gets offset 1, camera 5
// gets offset 2. A board with the flag moves the wide camera to the third table as well.
eCAETableType BracketTable(std::uint8_t camera, std::uint8_t kind) {
  if (kind == kBracketKindStream) return AE_TABLE_CUSTOM;
  const bool sharesThirdTable = camera == kWideChannel && ThisBoard().hasThirdBracketTableForWide;
  return static_cast<eCAETableType>(AE_TABLE_BRACKET + (sharesThirdTable ? 2 : std::min<std::uint8_t>(camera, 2)));
}

// On the target curve, both exposures of a frame have the same gain.
void ShareGainOnCurve(const sAEUnifiedBracket& bracket, EITUpdateParams& record) {
  if (bracket.kind == kBracketKindOnCurve || bracket.kind == kBracketKindMeteredOnCurve)
    record.sifrAnalogGain = record.analogGain;
}

}  // namespace

std::uint32_t CAEAFE::UnifiedFrameSize(const sMetaData& meta) const {
  return meta.ae.sifrEnabled ? limits.virtFrmHeight : meta.ae.requestedFrameSize;
}

// Leaves its result in `eitUpdate`, and the callers then add the EIT, tag and stamp before they
// copy it. UBTargetEIT has already limited the EIT and then taken `evMinusGain` out of it, so the
// value may lie outside the plain limits, and the clamp is switched off here to keep it.
void CAEAFE::SplitUnifiedBracket(const sMetaData& meta, std::uint8_t camera, const sAEUnifiedBracket& wanted,
                                 std::uint64_t baseEIT, int sifrMode) {
  // A positive ratio step counts as 0. A frame without a valid ratio takes the current
  // `sifr.sifrRatio`.
  const float ratio =
      wanted.sifrRatioValid ? StopsToFactor(std::min<std::int16_t>(wanted.sifrRatioEV, 0)) : sifr.sifrRatio;
  SetParamsToMeetTargetEIT(UBTargetEIT(camera, wanted.evOffset, wanted.kind, baseEIT),
                           BracketTable(camera, wanted.kind), &eitUpdate,
                           {.noFrameLimit = true,
                            .noEITClamp = true,
                            .frameSize = UnifiedFrameSize(meta),
                            .sifrRatio = ratio,
                            .sifrMode = sifrMode});
  eitUpdate.updateFlags = kAEUpdateRegular;
}

// Changes the gain by `scale` if that leaves at least unity, and else the time.
void CAEAFE::ScaleForPartner(float scale, std::uint32_t& exposure, std::uint16_t& gain) const {
  // Gains are in 1/256. A gain of 512 scaled by 0.75 becomes 384 and the time stays. A gain of 300
  // scaled by 0.5 would be 150, below unity, so a time of 10000 ticks shrinks to about 5859 and
  // the gain becomes 256.
  const float scaledGain = gain * scale;
  if (scaledGain >= kUnityGain) {
    gain = Saturate<std::uint16_t>(scaledGain);
    return;
  }
  const std::uint64_t eit = Scaled(exposure, scaledGain / kUnityGain);
  std::uint64_t time = eit;
  // From one flicker period up, the time is put on whole periods to avoid banding, and the gain is
  // worked out again as EIT over time, which keeps the brightness. Shorter times cannot hold a
  // whole period and stay as they are.
  if (flicker.flickerPeriod != 0 && eit >= flicker.flickerPeriod) {
    const FlickerGrid grid = FlickerGridAt(flicker.flickerFreq);
    time = grid.Ticks(std::max<std::uint16_t>(grid.Periods(eit), 1));
  }
  exposure = Saturate<std::uint32_t>(time);
  gain = time == eit ? kUnityGain : Saturate<std::uint16_t>(GainFor(eit, time));
}

// The camera that delivers the preview is computed, and the other derived from it.
void CAEAFE::BuildUnifiedBracket(const BracketRequest& request, const sAEUnifiedBracketingParams& params,
                                 std::uint32_t index, int sifrMode) {
  const sMetaData& meta = request.meta;
  const bool hasPartner = params.mode == kBracketUnifiedPair && !params.irFixed;
  // Whichever camera leads, `primary` receives this camera's record and `secondary` the partner's.
  // Only the order in which they are worked out changes.
  const bool partnerLeads = hasPartner && !meta.prevMS;
  const sAEUnifiedBracket &own = params.primary[index], &other = params.secondary[index];
  // A request may cover part of the bracket, so records are stored from slot 0 while `index` still
  // selects the settings. With `first` at 4, index 5 goes to slot 1.
  const std::uint32_t slot = index - request.first;
  EITUpdateParams &primary = request.out.bktPrimary[slot], &secondary = request.out.bktSecondary[slot];

  // The base EIT belongs to this camera, so a leading partner needs it in its own scale. With a
  // partner scale of 2 the base doubles here, and the step back to this camera below uses 0.5.
  const std::uint64_t baseEIT = partnerLeads ? Scaled(request.baseEIT, request.partnerScale) : request.baseEIT;
  // For a leading partner the comparison itself yields the camera number: 0 if this camera is the
  // tele one, otherwise 1.
  SplitUnifiedBracket(meta, partnerLeads ? meta.chIndex != kTeleChannel : meta.chIndex, partnerLeads ? other : own,
                      baseEIT, sifrMode);
  eitUpdate.eit = ComputeEIT(&eitUpdate, evMinus.evMinusGain);
  // Needs the EIT from the line above and the base in the leader's scale. The record derived for
  // the other camera inherits the outcome.
  RelateTo(baseEIT, eitUpdate);
  Stamp(eitUpdate, index, params.count);
  eitUpdate.bktTag = (partnerLeads ? other : own).tag;
  (partnerLeads ? secondary : primary) = eitUpdate;

  if (params.irFixed) {
    // Overwrites `eitUpdate` in place, so the primary record must have been stored before this.
    MakeFixedIR(eitUpdate, kAnyFrameSize, evMinus.evMinusGain);
    request.out.bktStrobe[slot] = StrobeOf(params.irWord[index]);
    request.out.irFixedExposure = kFixedIRExposure;
    secondary = eitUpdate;
  } else if (hasPartner) {
    const float scale = partnerLeads ? Quotient(1.f, request.partnerScale) : request.partnerScale;
    // `eitUpdate` still holds the leader's record, so the follower inherits whatever is not scaled
    // or replaced here. The EIT must be computed again after the scaling.
    ScaleForPartner(scale, eitUpdate.exposure, eitUpdate.analogGain);
    if (eitUpdate.sifrOn || eitUpdate.sifrHeld)
      ScaleForPartner(scale, eitUpdate.sifrExposure, eitUpdate.sifrAnalogGain);
    eitUpdate.eit = ComputeEIT(&eitUpdate, evMinus.evMinusGain);
    eitUpdate.bktTag = (partnerLeads ? own : other).tag;
    (partnerLeads ? primary : secondary) = eitUpdate;
  }

  // Comes after the scaling, which treats the two exposures of a frame separately and can leave
  // them with different gains.
  if (meta.ae.sifrEnabled) ShareGainOnCurve(own, primary);
  if (meta.ae.sifrEnabled && hasPartner) ShareGainOnCurve(other, secondary);
  if (params.mode == kBracketUnifiedPair) ShareFrameSize(primary, secondary, kBracketFrameLinesMax);
}

void CAEAFE::GetMetaDataUnifiedBracketing(const BracketRequest& request, const sAEUnifiedBracketingParams& params) {
  eitUpdate.bktMode = static_cast<std::uint8_t>(params.mode);
  eitUpdate.bktFocusMove = eitUpdate.bktExtendFrame = eitUpdate.bktFocusPos = eitUpdate.bktUser0 = eitUpdate.bktUser1 =
      0;
  // Read once before the loop, because each frame overwrites `eitUpdate`. Read inside it, the
  // state left by one frame could decide the mode of the next. A valid pending update takes
  // precedence.
  const int sifrMode = (updates.pendingUpdateValid ? updates.pendingUpdate : eitUpdate).sifrOn;
  sAEMetaDataExt& out = request.out;
  // Cleared before the loop, since BuildUnifiedBracket sets it again when the infrared exposure is
  // fixed.
  out.irFixedExposure = 0;
  if (params.mode == kBracketUnified || params.mode == kBracketUnifiedPair) {
    for (std::uint32_t i = request.first; i < request.end; ++i) BuildUnifiedBracket(request, params, i, sifrMode);
    LinkRatios(out.bktPrimary, request.Count());
  } else {
    // No records are built for such a mode, but the header and the common metadata are still
    // written.
    LogWrongBracketMode(params.mode);
  }
  BracketHeaderWrite(out, params.mode, request.Count(), params.captureFlag);
  out.irParameter = kNoIRParameter;
  GetMetaData(&request.meta, &out, request.hostAE, nullptr, nullptr);
}

// `aim` is the EIT that decides on the second exposure. Times are in this camera's ticks, also for another camera:
// capture converts the records of all that follow.
void CAEAFE::BuildManualBracket(const sMetaData& meta, const sCIspCmdChChannelBracketingParams::Entry& entry,
                                std::uint64_t aim) {
  double timeUs = entry.manualTimeUs, gain = entry.manualTotalGain;
  // The flicker frequency has 15 fractional bits, so a stored 100 << 15 gives a period of 10000
  // us.
  const double periodUs = Quotient<double>(kMicrosecondsPerSecond << 15, flicker.flickerFreq);
  if (entry.flickerRound && periodUs != 0) {
    const double light = gain * timeUs;
    double periods = std::trunc(timeUs / periodUs + 0.5);
    // Dropping a period keeps the gain from falling below unity. For 26000 us at gain 1 and a
    // period of 10000 us, rounding gives 3 periods, but 26000 is less than 30000, so 2 remain:
    // 20000 us at gain 1.3.
    if (light < periods * periodUs) --periods;
    timeUs = std::max(periods, 1.) * periodUs;
    gain = light / timeUs;
  }
  eitUpdate.exposure = Saturate<std::uint32_t>(timeUs * limits.eitClock / kMicrosecondsPerSecond + 0.5);
  eitUpdate.analogGain = Saturate<std::uint16_t>(gain * kUnityGain + 0.5);
  eitUpdate.ispGain = kUnityGain;

  DecideSifr(aim, eitUpdate);
  // A held second exposure counts only while an update is pending.
  eitUpdate.sifrHeld = eitUpdate.sifrHeld && updates.pendingUpdateValid;
  if (eitUpdate.sifrOn || eitUpdate.sifrHeld) {
    SetSifrParam(&eitUpdate, kManualSifrRatio);
  } else {
    eitUpdate.sifrExposure = eitUpdate.sifrAnalogGain = 0;
  }
  // Follows both exposures, so that the frame size is worked out from their final values.
  ComputeFrameSize(&eitUpdate, UnifiedFrameSize(meta), true);
  eitUpdate.updateFlags = kAEUpdateRegular;
}

void CAEAFE::BuildChannelBracket(const BracketRequest& request, std::uint8_t camera,
                                 const sCIspCmdChChannelBracketingParams::Entry& entry) {
  const sAEUnifiedBracket& wanted = entry.bracket;
  if (wanted.kind == kBracketKindManual) {
    // For a manual frame UBTargetEIT applies just the step and the limits, without metering or a
    // curve. The result does not set the exposure, which comes from the entry.
    BuildManualBracket(request.meta, entry, UBTargetEIT(camera, wanted.evOffset, wanted.kind, request.baseEIT));
  } else {
    SplitUnifiedBracket(request.meta, camera, wanted, request.baseEIT, updates.pendingUpdate.sifrOn);
  }
  eitUpdate.eit = ComputeEIT(&eitUpdate, evMinus.evMinusGain);
  RelateTo(request.baseEIT, eitUpdate);
  eitUpdate.bktExtendFrame = wanted.extendFrame;
  eitUpdate.bktUser0 = entry.userWord0;
  eitUpdate.bktUser1 = entry.userWord1;
  // Only the value 1 lengthens the frame. The division rounds up, so the extension is never short:
  // 360000 ticks at 7000 ticks a line are 51.4 lines and add 52. This must follow the frame size
  // calculation, which would overwrite it.
  if (wanted.extendFrame == 1) eitUpdate.vFrameSize += QuotientUp(TicksOf(kFrameExtensionUs), limits.virtFrmWidth);
}

// Fills one channel's block per call. `slot` indexes both the settings and the output, so it must
// be valid for both arrays.
void CAEAFE::GetMetaDataMultiChUnifiedBracketing(const BracketRequest& request,
                                                 const sAEMultiChUnifiedBracketingParams& params, std::uint32_t slot) {
  const sCIspCmdChChannelBracketingParams& block = params.channel[slot];
  const bool isIR = block.channelId == kInfraredChannel;
  const std::uint32_t count = std::min<std::uint32_t>(params.numBrackets, kAEBracketsMax);
  sAEMetaDataExt& out = request.out;
  eitUpdate.bktMode = kAEBracketModeMultiChannel;
  eitUpdate.bktFocusMove = eitUpdate.bktFocusPos = 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto& entry = block.entries[i];
    if (isIR) {
      MakeFixedIR(eitUpdate, kAnyFrameSize, evMinus.evMinusGain);
      // `eitUpdate` is shared by successive frames and calls, so an infrared frame clears the
      // fields that BuildChannelBracket would have set, or old values would be copied into its
      // record.
      eitUpdate.bktExtendFrame = eitUpdate.bktUser0 = eitUpdate.bktUser1 = 0;
      // In an infrared entry `evOffset` carries the strobe word, not an exposure step.
      out.bktStrobe[i] = StrobeOf(entry.bracket.evOffset);
    } else {
      BuildChannelBracket(request, static_cast<std::uint8_t>(block.channelId), entry);
    }
    eitUpdate.bktTag = entry.bracket.tag;
    Stamp(eitUpdate, i, count);
    out.bktChannel[slot].records[i] = eitUpdate;
  }
  LinkRatios(out.bktChannel[slot].records, count);

  BracketHeaderWrite(out, kAEBracketModeMultiChannel, count, params.captureFlag);
  out.bktChannel[slot].channelId = block.channelId;
  out.bktChannelCount = params.numChannels;
  if (isIR) out.irFixedExposure = kFixedIRExposure;
  out.irParameter = kNoIRParameter;
  GetMetaData(&request.meta, &out, request.hostAE, nullptr, nullptr);
}

// Run this once the blocks of all channels are filled, as it compares frame i across the cameras.
// Sizes of 3000, 1 and 3200 all become 3200, so the cameras stay in step, and the 1 of an infrared
// frame never decides.
void CAEAFE::MultiChBracketingSetFrameTime(sAEMetaDataExt* out) {
  if (out->bktMode != kAEBracketModeMultiChannel) return;
  const std::span blocks(out->bktChannel, std::min(out->bktChannelCount, kAEBracketChannelsMax));
  for (std::uint32_t i = 0; i < std::min<std::uint32_t>(out->bktCount, kAEBracketsMax); ++i) {
    std::uint32_t longest = 0;
    for (const sAEBracketChannel& block : blocks) longest = std::max(longest, block.records[i].vFrameSize);
    for (sAEBracketChannel& block : blocks) block.records[i].vFrameSize = longest;
  }
}
