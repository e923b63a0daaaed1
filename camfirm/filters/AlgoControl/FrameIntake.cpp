// Frames from the frame history are checked, get their passes and steps, and enter the queue of their channel.

#include <algorithm>

#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/OrderTag.h"
#include "camfirm/service/CPipelineDecimationService.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControl";

// After this result the buffers still belong to the caller.
constexpr int kRefused = 1;

// The entries of sMetaData::decimationReady: who wants a pyramid of this frame.
enum PyramidUser { kOdometry, kDetection, kOnRequest };
constexpr std::uint32_t kSlotDetection = 23;
constexpr std::uint32_t kSlotOnRequest = 25;

// The host can hand back frames with any metadata. What passes here is safe as an index.
bool IsWithinLimits(const sMetaData& meta) {
  // The pass mode later indexes passCountOfMode, and bktIndex indexes the entries of the
  // bracketing tuning.
  return PassModeOf(meta) < kMultiPassModes && meta.ae.bktIndex < sCIspBracketingTuningInfo::kEntries;
}

bool UsesSubBandNoiseReduction(const sAlgoControlChDescr& ch, const sMetaData& meta, bool still) {
  // Bracketing tuning takes precedence and does not look at mbnrHwEnable. Otherwise the mode and
  // the hardware switch of the use must both agree.
  if (IsBracketTuned(ch, meta)) return ch.bracketingTuning.entries[meta.ae.bktIndex].mbnrMode == kMbnrModeSubBand;
  // takesReference matters for stills alone, since a preview is sorted out first.
  const UseCase use = !still ? kUsePreview : meta.takesReference ? kUseAlternative : kUseStill;
  return ch.noise.mbnr[use].mbnrMode == kMbnrModeSubBand && ch.noise.mbnrHwEnable[use];
}

void PendingOutputsEnable(Topic<OutputFields>& out, std::uint32_t frame) {
  for (std::size_t output = 0; output < kOutputs; ++output) {
    // An output waits for its frame number and is also switched on by a later one, in case that
    // very frame never arrives. With 120 requested, 119 leaves it pending, and 120 or 121 enables
    // it.
    if (!out.besOutEnablePending[output] || out.besOutEnableFrame[output] > frame) continue;
    out.besOutEnablePending[output] = false;
    out.besOutEnable[output] = true;
    // Worked out again after each output that is switched on, because it needs both of them and
    // they may be due on different frames.
    out.besAuxDecimate = out.besOutEnable[kOutVideo] && out.besOutEnable[kOutAux];
    out.outputConfigChanged = true;
  }
  if (out.yccEnablePending && out.yccEnableFrame <= frame) {
    out.yccEnablePending = false;
    out.yccEnable = out.yccOutDisabled = true;
  }
}

void PyramidUsersAsk(const sAlgoControlChDescr& ch, sMetaData& meta) {
  // IsSlotDue would call each slot due without a service. Leaving here keeps the entries as they
  // came in the metadata instead.
  if (!CPipelineDecimationService::instance) return;
  if (ch.out.vioEnable) meta.decimationReady[kOdometry] = IsSlotDue(CPipelineDecimationService::kOdometry, meta, 1.0f);
  // prevMS is tested first, so the service is not asked about a slot that the frame cannot use.
  // The next line does the same with blurMAssistReport.
  meta.decimationReady[kDetection] = meta.prevMS && IsSlotDue(kSlotDetection, meta, meta.decimationStep);
  meta.decimationReady[kOnRequest] = meta.af.blurMAssistReport && IsSlotDue(kSlotOnRequest, meta, meta.decimationStep);
}

}  // namespace

// Returns 0 if the queue has taken over the buffers and cleared them in `buffers`.
int CAlgoControl::ProcInputFrame(Buffers buffers, Bytes side) {
  // The metadata slot must exist before it is read, and the list must fit into the fixed array
  // that it is copied to.
  if (buffers.size() <= QuorlithOutSlot::kMetaData || buffers.size() > kFrameSlots) return kRefused;
  sMetaData* found = BufferRecord<sMetaData>(buffers[QuorlithOutSlot::kMetaData]);
  // The limits are checked before the frame can reach a channel, so the code below can use the
  // pass mode and bktIndex as indexes without checking again.
  Channel* target = found && IsWithinLimits(*found) ? ChannelAt(found->chIndex) : nullptr;
  if (!target || !target->IsConnected() || target->State() == kStopped) return kRefused;
  sMetaData& meta = *found;
  Channel& ch = *target;
  // Slots that the caller did not supply stay null, and the queue gets kFrameSlots entries for any
  // frame.
  std::array<CBuffer*, kFrameSlots> slots = {};
  std::ranges::copy(buffers, slots.begin());

  // Frames refused above are not counted, but those refused below for a full queue are.
  ++ch.counters.bufRecvdCount;
  meta.algoArrivalTime = IspTimeCodeGet();
  auto extra = RecordFrom<sFrameExtraInfo>(side);
  // For a reprocessed frame the kind in the side data is overruled by the filter's own setting,
  // and this alone decides whether it is a still.
  if (meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess)
    extra.kind = stillForReprocessType_ ? sFrameExtraInfo::kKindStill : 0;
  const bool still = extra.kind == sFrameExtraInfo::kKindStill;
  if (still) {
    group_.stillPairMask = extra.stillMask;
    CLogger::Log(
        "Algo: ch=%ld,frame=%d,StatMS=%d,prevMS=%d,syncTag=%d,flash=%d,hrOn=%d,state=%d,mpOnGoing=%d,msOnGoing=%d\n",
        ch.channel, meta.frameNumber, meta.statMS, meta.prevMS, meta.SyncTag(), meta.flashActive, meta.hrActive,
        ch.State(), ch.mpInfo.going, ch.msInfo.going);
  }
  // Must come before SequencePlan, which chooses the steps by the final hrActive.
  HighlightRecoveryDecide(ch, meta, slots, still);

  CMsgQueue& queue = ch.Queue(still);
  // This is the last point at which a frame can be refused. The counters for stills and the order
  // tag come after it, because a refused still would otherwise stay counted in
  // stillFramesInFlight_ and leave a tag without a frame.
  if (queue.Count() >= queueDepth_ || msgPool_->Count() == 0) {
    ALGO_ERROR("Input queue full,ch=%ld,frame=%d,still=%d\n", ch.channel, meta.frameNumber, still);
    return kRefused;
  }
  if (still) {
    ++stillFramesInFlight_;
    ++ch.counters.stillReqCount;
  }
  // The tag is put into the FIFO ahead of the frame, so it is there by the time the frame can be
  // taken from the queue.
  if (ch.orderSync && LeavesInOrder(meta)) orderFifo_[PathOf(still)]->Put(OrderTagOf(meta));

  // A flag that came with the side data does not count. It is cleared and decided afresh from the
  // tuning.
  extra.flags &= ~kFlagNoiseReduction;
  if (UsesSubBandNoiseReduction(ch, meta, still)) extra.flags |= kFlagNoiseReduction;
  // Pending outputs are timed by zoomSequence and not by frameNumber, so a requested frame number
  // has to be in that count.
  PendingOutputsEnable(ch.out, meta.zoomSequence);
  // Face detection and odometry must not see a foreign picture.
  if (extra.kind != sFrameExtraInfo::kKindHostSettings) PyramidUsersAsk(ch, meta);
  // Reads the decimationReady entries that PyramidUsersAsk has just written, and must run before
  // the frame is queued.
  SequencePlan(ch, meta, still);

  ISPPowerControl();
  queue.Put(ch.channel, slots.size(), slots.data(), sizeof extra, &extra);
  std::ranges::fill(buffers, nullptr);
  FrameStart(ch, still);
  return 0;
}

void CAlgoControl::HighlightRecoveryDecide(Channel& ch, sMetaData& meta, Buffers buffers, bool still) {
  if (!meta.ae.sifrOn) {
    // Without sifrOn, highlight recovery is switched off with a log entry, and the frame goes on.
    if (meta.hrActive) ALGO_ERROR("ch %zu HR cannot be on for non SIFR config!!", ch.channel);
    meta.hrActive = 0;
  } else {
    const bool hasInputs = buffers[QuorlithOutSlot::kSecondRaw] && buffers[QuorlithOutSlot::kHueMap];
    const bool bracketAllows = !IsBracketTuned(ch, meta) || ch.bracketingTuning.entries[meta.ae.bktIndex].hrEnable;
    // A request survives if the second raw image and the hue map are both present, the tuning for
    // still or preview allows it, and a bracketing entry, where one applies, allows it too.
    // Nothing here turns recovery on by itself.
    meta.hrActive = meta.hrActive && hasInputs && ch.raw.hrEnable[still ? kUseStill : kUsePreview] && bracketAllows;
  }
  if (const auto* shading = BufferRecord<sLensShadingMeta>(buffers[QuorlithOutSlot::kShading])) {
    meta.lscGainSaved = shading->adjustedProfile.normalization;
    meta.shadingGain = shading->baseProfile.normalization;
  }
  // Runs after hrActive is settled and the gains are stored, also for frames without recovery.
  AdjustAWBForHR(ch, meta);
}

// Writes into the metadata how many passes and steps the frame takes. Only stills can wait between passes.
void CAlgoControl::SequencePlan(Channel& ch, sMetaData& meta, bool still) {
  const eMultiStepMode steps = StepModeChoose(ch, meta, still);
  meta.stepWord = kStepMode.Of(steps) | kStepCount.Of(stepCountOfMode[steps]);
  // Has to precede the lookup of the pass count, which reads the mode back from the same word.
  if (!still) FieldSet(meta.passStepModes, kPassMode, MULTI_PASS_NONE);
  FieldSet(meta.passStepModes, kPassCount, passCountOfMode[PassModeOf(meta)]);
  FieldSet(meta.passStepModes, kPassIndex, 0);
}

eMultiStepMode CAlgoControl::StepModeChoose(Channel& ch, sMetaData& meta, bool still) {
  const auto& tileGdc = ch.gdc.tileGdc;
  const bool twoPassWarp = ch.Warps(still) && tileGdc[still ? GdcFields::kStillTwoPass : GdcFields::kVideoTwoPass];
  meta.genHue = meta.hrActive != 0;
  // A two-pass warp takes precedence over the hue map, but genHue stays set from hrActive either
  // way.
  eMultiStepMode mode = twoPassWarp ? kStepsTwoPassWarp : meta.hrActive ? MULTI_STEP_HUE_MAP : MULTI_STEP_NONE;
  // Without recovery, a request for the side data step replaces even a two-pass warp.
  if (!meta.hrActive && meta.hrStepRequest) mode = kStepsSideData;

  const bool hasSource = ch.out.besOutEnable[kOutVideo] || ch.out.besOutEnable[kOutAux] || ch.out.yccEnable;
  // Pyramids are for previews with prevMS set, and need at least one enabled output as their
  // source and one user that is due.
  meta.pyramidWord = !still && ch.out.auxPyrEnable && meta.prevMS && hasSource && OkToGeneratePyramid(ch, meta);
  // A pyramid replaces the mode chosen so far if its size passes the check. If not, pyramidWord
  // stays set and the mode stays as it was.
  if (meta.pyramidWord && AuxPyramidSizeCheck(ch, meta)) mode = MULTI_STEP_HUE_MAP_PYRAMID;
  // Replay runs without steps, although genHue and pyramidWord keep what was decided above.
  return ch.out.vioReplayEnable ? MULTI_STEP_NONE : mode;
}

bool CAlgoControl::OkToGeneratePyramid(const Channel& ch, const sMetaData& meta) const {
  // The entry for odometry is written only while vioEnable is set, so it is not trusted without
  // that switch.
  return meta.decimationReady[kOnRequest] || meta.decimationReady[kDetection] ||
         (meta.decimationReady[kOdometry] && ch.out.vioEnable);
}
