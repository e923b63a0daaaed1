// A bracket sequence goes to capture as one result, once the last ordinary update has taken effect. Capture appends a
// frame that restores the exposure, so a sequence of n frames takes n + 1 sequence numbers.

#include <algorithm>

#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AEChannel.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorte";

bool IsUnified(std::uint32_t mode) { return mode == kBracketUnified || mode == kBracketUnifiedPair; }

std::uint8_t BracketCount(const sCAERec& rec) {
  const std::uint32_t mode = rec.bracketing.settings.mode;
  if (mode == kBracketUnifiedMultiChannel) return static_cast<std::uint8_t>(rec.multiChannel.numBrackets);
  return IsUnified(mode) ? rec.unified.count : rec.bracketing.settings.count;
}

sAEBracketChannel* BlockOf(sAEMetaDataExt& out, std::uint32_t channel) {
  for (std::uint32_t i = 0; i < out.bktChannelCount; ++i)
    if (out.bktChannel[i].channelId == channel) return &out.bktChannel[i];
  return nullptr;
}

}  // namespace

// Brackets may follow each other at once. A preflash would light those that capture has yet to take.
bool CAEVorte::MayStartSequence(const sCAERec& rec, eAESequence sequence) const {
  const eState state = rec.State();
  if (sequence == AE_SEQUENCE_FLASH) return !rec.stopped && state == kStateNormal && !rec.desc.HasSeries();
  return !rec.stopped && (state == kStateNormal || state == kStateAfterBracketing1 || state == kStateAfterBracketing2);
}

bool CAEVorte::MayStartBrackets(const sCAERec& rec, std::uint32_t count, std::uint32_t channels) const {
  if (count <= kAEBracketsMax && channels <= kAEBracketChannelsMax)
    return MayStartSequence(rec, AE_SEQUENCE_BRACKETS) && count != 0 && channels != 0;
  if (LogsErrors()) FFW_ERROR("%s: too many brackets (%u) or channels (%u)", Name(), count, channels);
  return false;
}

void CAEVorte::BracketingInit(sCAERec& rec) {
  sCAEDesc& desc = rec.desc;
  CAEAFE& algorithm = *rec.algorithm;
  const sAEBracketingSettings& settings = rec.bracketing.settings;
  const std::uint8_t count = BracketCount(rec);
  desc.blockStart = 0;
  desc.blockEnd = std::min<std::uint8_t>(count, kAEBracketsMax);
  desc.framesToWait = 2 * count + 2;
  rec.framesSkipped = 0;
  const bool hasLimits = !IsUnified(settings.mode) && settings.mode != kBracketUnifiedMultiChannel;
  algorithm.SetBracketingConstraints(hasLimits ? settings.maxIntegrationTime : 0,
                                     static_cast<std::int16_t>(hasLimits ? settings.maxGain : 0));
}

void CAEVorte::ProcessBracketing(sCAERec& rec) {
  sCAEDesc& desc = rec.desc;
  sAEMetaDataExt& out = *rec.frame.out;
  EstimateSceneBrightness(rec);
  LeadTake(rec);  // The host may have asked for the series before an ordinary frame could tell.
  PostExposureControlProcess(rec, true);
  const std::uint32_t illuminator = rec.frame.meta->ae.strobe.type;
  const bool hasDots = illuminator != 0 && illuminator != STROBE_FLOOD;
  // A repeating pattern that shows nothing but dots for so long has no other frame.
  const std::uint32_t framesMax = rec.IsEchoed() ? kAEBracketsMax : kSkippedFramesMax;
  if ((hasDots || !rec.IsEchoed()) && ++rec.framesSkipped <= framesMax) {
    ReportWithoutUpdate(rec);
    return OutputPost(rec);
  }

  if (desc.blockStart == 0) {
    // The last frame before the host's request may have been a bracket itself, or lit by a flash.
    desc.bracketingBaseEIT = rec.algorithm->currentEIT();
    rec.algorithm->bracket.savedUpdate = rec.algorithm->eitUpdate;
  }
  TracePoint(KTRACE_EVENT_AE_BRACKETING);
  if (rec.frame.hostAE) rec.frame.hostAE->suspended = false;
  const std::uint32_t mode = rec.bracketing.settings.mode;
  const bool withIR = desc.blockStart < desc.blockEnd && BracketsBuild(rec);
  // A mode that builds no frames takes no numbers, since capture would never echo them.
  const EITUpdateParams& first = mode == kBracketUnifiedMultiChannel ? out.bktChannel[0].records[0] : out.bktPrimary[0];
  desc.seriesInCapture = out.bktCount != 0 && first.updateFlags != 0 ? mode : sCAEDesc::kNoSeries;
  if (desc.HasSeries()) {
    out.sequenceNumber = rec.UpdatesCount(out.bktCount + 1);
  } else {
    out.BracketsClear();
    ReportWithoutUpdate(rec);
  }
  if (rec.channel != kFrontChannel && !withIR) ProcessMatchingSlaveBracketing(rec, mode);

  const std::uint8_t total = BracketCount(rec);
  desc.blockStart = desc.blockEnd;
  desc.blockEnd = std::min<std::uint32_t>(total, desc.blockEnd + kAEBracketsMax);
  if (total <= desc.blockStart) rec.Post(kEventBracketingDone);
  OutputPost(rec);
}

// Returns true if the IR camera takes part.
bool CAEVorte::BracketsBuild(sCAERec& rec) {
  // Without a partner in the session, the first camera stands in.
  const sCAERec* partner = nullptr;
  ForEachPartner(rec, [&](const sCAERec& other) { partner = partner ? partner : &other; });
  if (!partner) partner = Record(0) ? Record(0) : &rec;

  const sCAEDesc& desc = rec.desc;
  const BracketRequest request = {desc.bracketingBaseEIT,
                                  desc.blockStart,
                                  desc.blockEnd,
                                  *rec.frame.meta,
                                  *rec.frame.out,
                                  rec.frame.hostAE,
                                  Quotient(partner->sensor.baseExposureScale, rec.sensor.baseExposureScale)};
  const sAEBracketingSettings& settings = rec.bracketing.settings;
  if (settings.mode == kBracketUnifiedMultiChannel) return MultiChannelBracketsBuild(rec, request);
  if (IsUnified(settings.mode)) {
    rec.algorithm->GetMetaDataUnifiedBracketing(request, rec.unified);
    return rec.unified.irFixed;
  }
  if (settings.rgbIr) {
    rec.algorithm->GetMetaDataRGBIRBracketing(request, rec.bracketing);
  } else {
    rec.algorithm->GetMetaDataBracketing(request, rec.bracketing);
  }
  rec.algorithm->AdjustBracketingVsizeForFocus(request, rec.bracketing);
  return settings.rgbIr;
}

bool CAEVorte::MultiChannelBracketsBuild(sCAERec& rec, const BracketRequest& request) {
  const sAEMultiChUnifiedBracketingParams& params = rec.multiChannel;
  for (std::uint32_t slot = 0; slot < params.numChannels; ++slot) {
    const sCAERec* other = Record(params.channel[slot].channelId);
    const SensorConfigParams& sensor = other && other->sensor.clock != 0 ? other->sensor : rec.sensor;
    BracketRequest block = request;
    block.baseEIT = Scaled(request.baseEIT, Quotient(sensor.currentExposureScale, rec.sensor.currentExposureScale));
    rec.algorithm->GetMetaDataMultiChUnifiedBracketing(block, params, slot);
  }

  sAEMetaDataExt& out = request.out;
  const sAEBracketChannel* colour = BlockOf(out, kFrontChannel);
  sAEBracketChannel* infrared = BlockOf(out, kInfraredChannel);
  const bool withIR = params.numChannels == 2 && colour && infrared;
  for (std::uint32_t i = 0; withIR && i < out.bktCount; ++i) infrared->records[i].bktTag = colour->records[i].bktTag;

  // The cameras of the session that the host has left out keep step with the first.
  ForEachPartner(rec, [&](const sCAERec& other) {
    if (!rec.IsInSession() || out.bktChannelCount == kAEBracketChannelsMax || BlockOf(out, other.channel)) return;
    sAEBracketChannel& block = out.bktChannel[out.bktChannelCount++];
    std::ranges::copy(out.bktChannel[0].records, block.records);
    block.channelId = other.channel;
    for (EITUpdateParams& record : block.records) record.bktUser1 = 0;
  });
  CAEAFE::MultiChBracketingSetFrameTime(&out);
  return withIR;
}
