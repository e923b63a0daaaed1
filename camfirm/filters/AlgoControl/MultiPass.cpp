// A still can go through the engine in several passes, and a pass may wait for what other filters make of the one
// before it. Any frame, or one of a still's passes, can also be split into steps that run back to back.

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/WhiteBalanceReflow.h"
#include "camfirm/filters/AlgoControl/hostmeta/LtmReport.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"

#include "camfirm/service/CPipelineDecimationService.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControl";

// A bracket makes its hue map one pass earlier.
bool StepsStartInThisPass(const MultiPassInfo& passes, eMultiStepMode steps) {
  if (passes.mode == MULTI_PASS_BRACKET && steps == MULTI_STEP_HUE_MAP && passes.passId == kPassLocalTone) return true;
  return passes.passId == kPicturePass[passes.mode];
}

// UpdateHostMetaData leaves local tone mapping out for these stills, since they report before its result is there.
void LateLtmReport(const sAlgoControlChDescr& ch, const sLTMMetaData& ltm) {
  if (!ch.passStillEntry) return;
  const HostMetaData host = HostMetaDataOf(ch.passStillEntry->buffers[QuorlithOutSlot::kHostMetaData]);
  if (auto* section = host.Get<sCIspMetaDataSharedLtm>())
    LtmGridReport(*section, LtmGridView::Of(ltm), ltm, ch.ltm.ltmMetaDataEnable);
  if (auto* colour = host.Get<sCIspMetaDataSharedColorProc>()) {
    colour->ltmReportF = 0;
    if (ltm.gridEnable) LtmCurveReport(*colour, ltm);
    if (ltm.gridEnable && ch.ltm.ltmRgbToneCurveEnable)
      std::copy_n(ltm.rgbToneCurve, sLTMMetaData::kTableEntries, colour->toneCurve);
  }
  if (auto* awb = host.Get<sCIspMetaDataSharedAWB>()) awb->ltmReport = ltm.gamutBoundaryRatio;
}

}  // namespace

void CAlgoControl::SetMultiPassDataDependency() {
  dataDependency_ = {};
  dataDependency_[MULTI_PASS_FLASH] = {0, kDataAwb, kDataLtm, kDataToneCurve};
  dataDependency_[MULTI_PASS_HELD_OUTPUT] = dataDependency_[MULTI_PASS_BRACKET] = {0, 0, kDataLtm, 0};
}

void CAlgoControl::MultiPassInfoInit(Channel& ch, eMultiPassMode mode, std::uint32_t frame, bool startAtPassZero,
                                     bool awbReflowRequest, std::uint32_t altFrame) {
  MultiPassInfo& passes = ch.mpInfo;
  passes.mode = mode;
  passes.going = mode != MULTI_PASS_NONE;
  passes.frame = passes.awbFrame = frame;
  passes.altFrame = altFrame;
  passes.passId = mode > MULTI_PASS_RAW_FIRST && !startAtPassZero;
  passes.dataDependency = dataDependency_[mode];
  passes.dataAct = 0;
  passes.ltmBufMultiPass.Reset();
  passes.toneCurveOfFlash.Reset();

  const std::optional<sAWBMetaData>& record = ch.awbReflowRecord;
  if (mode == MULTI_PASS_FLASH) {
    // White balance looks at the first frame that the main flash has lit, and the still is the last.
    const std::uint32_t litFrames = std::max<std::uint32_t>(StillInPasses(ch).flash.frameCount, 1);
    passes.awbFrame -= std::min(frame, litFrames - 1);
    const bool hasBalance = record && (passes.TakesBalanceOf(record->frameNumber) ||
                                       (altFrame != kNoFrame && record->frameTag == altFrame));
    if (hasBalance) {
      WhiteBalanceReplace(StillInPasses(ch), *record);
      passes.dataDependency[kPassLocalTone] = 0;
    }
    if (ch.ltm.ltmRgbToneCurveEnable) passes.dataDependency[kPicturePass[MULTI_PASS_FLASH]] = kDataLtm;
  } else if (mode == MULTI_PASS_BRACKET && awbReflowRequest && !StillInPasses(ch).awb.suspended) {
    if (!record || record->frameNumber < frame) {
      passes.dataDependency[kPassLocalTone] = kDataAwb;
    } else {
      if (record->frameNumber > frame)
        FFW_WARNING("Reflow: ch %zu is using awb from frame %u instead this frame %u awb\n", ch.channel,
                    record->frameNumber, frame);
      ReflowMerge(ch, *record);
    }
  }
  // No white balance would come for this frame: the back end measures previews only, no unit measures a frame in the
  // sensor's own context for stills, and white balance sends records of frames that the flash has lit, but of a night's
  // only on request.
  const bool unlit = mode == MULTI_PASS_FLASH && kNightMode.Get(StillInPasses(ch).passStepModes) && !awbReflowRequest;
  const bool unmeasured = std::ranges::any_of(ch.stat, &StatInstance::statEnable) ||
                          (passes.going && StillInPasses(ch).frameType == sMetaData::kFrameTypeNone);
  if (unmeasured && mode == MULTI_PASS_FLASH && StillInPasses(ch).flashActive)
    WhiteBalanceMerge(StillInPasses(ch), StillInPasses(ch).awb);  // As white balance has foreseen it.
  if (unlit || unmeasured)
    for (std::uint32_t& awaited : passes.dataDependency) awaited &= ~kDataAwb;
  passes.dataExp = passes.dataDependency[passes.passId];
}

// A tone mapper that is stopped drops its statistics, so nobody waits for it.
bool CAlgoControl::HasPassData(const Channel& ch) {
  const std::uint32_t missing = ch.mpInfo.dataExp & ~ch.mpInfo.dataAct;
  return missing == 0 || (missing == kDataLtm && ch.toneMapper && ch.toneMapper->IsStopped());
}

// The modes with three steps skip the hue map, unless it is asked for.
void CAlgoControl::MultiStepInfoInit(Channel& ch, eMultiStepMode mode, std::uint32_t frame, bool keepFirstStep) {
  const bool skipsFirst = (mode == MULTI_STEP_HUE_MAP_PYRAMID || mode == kStepsTwoPassWarp) && !keepFirstStep;
  ch.msInfo = {.mode = mode, .step = skipsFirst, .frame = frame, .going = mode != MULTI_STEP_NONE};
}

void CAlgoControl::ReflowMerge(Channel& ch, const sAWBMetaData& record) {
  sMetaData& meta = StillInPasses(ch);
  if (!meta.awbReflowMerge) return;
  WhiteBalanceMerge(meta, record);
  AdjustAWBForHR(ch, meta);
}

void CAlgoControl::MultiPassUpdateData(Channel& ch, eCAlgoControlInputPin pin, CBuffer* data) {
  const eMultiPassMode mode = ch.mpInfo.mode;
  const bool reportsLate = mode == MULTI_PASS_HELD_OUTPUT || mode == MULTI_PASS_BRACKET;
  if (pin == CALGOCONTROL_INPUT_AWB) {
    const sAWBMetaData& record = *BufferRecord<sAWBMetaData>(data);
    if (mode == MULTI_PASS_FLASH) WhiteBalanceReplace(StillInPasses(ch), record);
    if (reportsLate) ReflowMerge(ch, record);
  } else if (pin == CALGOCONTROL_INPUT_LTM) {
    if (mode == MULTI_PASS_FLASH) ch.ltm.ltmBufStill = ch.mpInfo.ltmBufMultiPass = CBufferRef::Share(data);
    if (reportsLate) LateLtmReport(ch, BufferRecord<sLTMMetaDataBuffer>(data)->meta);
  }
}

void CAlgoControl::ChannelMultiPassProcessInit(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  ch.vision.pdeFromScaler = ch.vision.pdeGdcTableValid = ch.vision.visUseBeifSource = false;
  ch.vision.visEnables = {};
  RoleUpdate(frame);

  ch.frame.statsRunSlot18 = ch.frame.statsAny = true;
  ch.frame.statsRun = {};
  if (CPipelineDecimationService::instance && !ch.frame.cropReportHold && meta.frameNumber != 0 &&
      !ch.frame.stillInProgress && ch.pair.msSyncMaster)
    ch.frame.statsRun.statsRunSlot11Copy = IsSlotDue(kSlotToneCurve, meta, meta.decimationStep);
  ch.frame.dmaEnableCurrent = {};
  if (!ch.frame.multiPassActive) return;

  MultiPassInfo& passes = ch.mpInfo;
  const eMultiStepMode steps = StepModeOf(meta);
  if (steps != MULTI_STEP_NONE && !ch.msInfo.going && StepsStartInThisPass(passes, steps)) {
    ch.frame.multiStepActive = true;
    MultiStepInfoInit(ch, steps, meta.frameNumber, false);
  }

  // What the next pass waits for can arrive as soon as this one's last job has left.
  if (!IsLastPass(passes.mode, passes.passId) && IsLastStep(ch.msInfo.mode, ch.msInfo.step)) {
    passes.dataExp = passes.dataDependency[passes.passId + 1];
    passes.dataAct = 0;
  }
}

void CAlgoControl::ChannelMultiPassProcess(const Frame& frame) {
  Channel& ch = frame.ch;
  sMetaData& meta = frame.meta;
  const MultiPassInfo& passes = ch.mpInfo;
  ch.frame.gdcOn = ch.Warps(ch.frame.stillInProgress);
  FieldSet(meta.passStepModes, kPassIndex, ch.frame.multiPassActive ? passes.passId : 0);

  if (ch.frame.multiStepActive) {
    FieldSet(meta.passStepModes, kPassInputKind, 0);
    FieldSet(meta.stepWord, kStepIndex, ch.msInfo.step);
    ChannelMultiStepProcess(frame);
    return;
  }
  FieldSet(meta.passStepModes, kPassInputKind, passes.passId == 0);
  if (passes.passId != kPicturePass[passes.mode]) ch.frame.gdcOn = false;
  if (passes.mode == MULTI_PASS_HELD_OUTPUT && IsLastPass(passes.mode, passes.passId))
    frame.extra.flags &= ~kFlagNoiseReduction;
  ChannelProcess(frame);
}
