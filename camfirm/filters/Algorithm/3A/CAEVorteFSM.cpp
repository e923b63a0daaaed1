// The state machine of a channel, and the steps of a flash sequence.
//
// Before a flash the exposure converges without bias and is saved. Each of up to two preflashes is then metered in
// single steps. The main flash's exposure follows from the difference, and the first ordinary frame after it restores
// the saved exposure.

#include <utility>

#include "camfirm/filters/Algorithm/3A/AEChannel.h"

using namespace AE;

namespace {

constexpr std::uint32_t kConvergeFramesMax = 4;
constexpr std::uint16_t kFramesWithRestore = 3;

void SuspendMarkClear(const sCAERec& rec) {
  if (rec.frame.hostAE) rec.frame.hostAE->suspended = false;
}

// Counts a frame. Returns true if the exposure has settled, cannot go further, or has had all its frames.
bool ConvergenceStep(sCAERec& rec) {
  sCAEDesc& desc = rec.desc;
  if (desc.minFramesLeft != 0) --desc.minFramesLeft;
  if (desc.maxFramesLeft != 0) --desc.maxFramesLeft;
  return desc.minFramesLeft == 0 && (rec.algorithm->HasConverged() || desc.maxFramesLeft == 0);
}

}  // namespace

struct CAEVorte::Actions {
  template <void (*action)(CAEVorte&, sCAERec&)>
  static int Do(void* context) {
    sCAERec& rec = *static_cast<sCAERec*>(context);
    action(rec.filter, rec);
    return 0;
  }

  static void FSMProcess(CAEVorte& filter, sCAERec& rec) {
    filter.Process(rec, Run::kNormally);
    filter.OutputPost(rec);
  }
  static void FSMSkipFrame(CAEVorte& filter, sCAERec& rec) {
    filter.Process(rec, Run::kNever);
    filter.OutputPost(rec);
  }
  static void FSMSkipFrameUnderMainFlash(CAEVorte& filter, sCAERec& rec) {
    filter.Process(rec, Run::kNever);
    SuspendMarkClear(rec);
    filter.OutputPost(rec);
  }

  static void FSMInitForPreflash1(CAEVorte& filter, sCAERec& rec) { filter.PreflashStart(rec, true); }
  static void FSMInitForPreflash2(CAEVorte& filter, sCAERec& rec) { filter.PreflashStart(rec, false); }
  static void FSMProcessPreflash(CAEVorte& filter, sCAERec& rec) { filter.ProcessPreflash(rec); }
  static void FSMCalcParamsMainFlash(CAEVorte& filter, sCAERec& rec) { filter.MainFlashSend(rec); }
  static void FSMFlashRestore(CAEVorte& filter, sCAERec& rec) {
    filter.FlashBiasRestore(rec);
    filter.Restore(rec, true);
  }
  static int CheckAEDone(void* context, eEvent done) {
    sCAERec& rec = *static_cast<sCAERec*>(context);
    if (rec.frame.out->preflashDone == kAEPreflashRunning) return 0;
    rec.Post(done);
    rec.algorithm->convergence.oneStepConvergence = false;
    return 0;
  }
  static int FSMCheckAEDone1(void* context, int) { return CheckAEDone(context, kEventPreflash1Done); }
  static int FSMCheckAEDone2(void* context, int) { return CheckAEDone(context, kEventPreflash2Done); }
  static void FSMForceToStable(CAEVorte& filter, sCAERec& rec) { filter.ForceToStable(rec); }

  static void FSMBracketingInit(CAEVorte& filter, sCAERec& rec) { filter.BracketingInit(rec); }
  static void FSMBracketingProcess(CAEVorte& filter, sCAERec& rec) { filter.ProcessBracketing(rec); }
  static void FSMBracketingRestore(CAEVorte&, sCAERec& rec) {
    rec.algorithm->RestoreBracketingConstraints();
    rec.algorithm->eitUpdate = rec.algorithm->bracket.savedUpdate;
    HeldExposureRestored(rec);
  }

  static void FSMRepeatSequenceProcess(CAEVorte& filter, sCAERec& rec) {
    filter.EstimateSceneBrightness(rec);
    filter.ProcessRepeatSequence(rec);
  }

  template <void (*action)(CAEVorte&, sCAERec&)>
  static constexpr sCFSMElem On(eEvent event, eState next) {
    return sCFSMElem::Transition(event, next, Do<action>);
  }
  static constexpr sCFSMElem On(eEvent event, eState next) { return sCFSMElem::Transition(event, next); }
};

// What ends each state. A stop of automatic exposure ends any of them. In a pause no frames come: the host can start
// nothing then, and the first frame after it ends what still goes on.
//
//   state                   goes on until                        and if that doesn't come
//   Normal                  the host or capture begins one
//   Preflash..., MainFlash  capture takes its next step          capture cancels, and its next frame restores exposure
//   Bracketing              a frame shows the last update        the brackets go out after kSkippedFramesMax
//   AfterBracketing...      the next frame
//   ForceToStable           exposure settles or its time is up    the state is saved after kSkippedFramesMax
//   RepeatSequence          the last update takes effect
constinit const sCFSMElem CAEVorte::m_staAEFSMDefinition[] = {
    sCFSMElem::Header(),

    sCFSMElem::State(kStateCreated),
    Actions::On(kEventStart, kStateNormal),
    Actions::On(kEventStop, kStateCreated),

    sCFSMElem::State(kStateNormal),
    Actions::On<Actions::FSMProcess>(kEventFrame, kStateNormal),
    Actions::On<Actions::FSMInitForPreflash1>(kEventPreflash1Frame, kStatePreflash1),
    Actions::On<Actions::FSMBracketingInit>(kEventBracketingStart, kStateBracketing),
    Actions::On(kEventConverge, kStateForceToStable),
    Actions::On(kEventRepeatStart, kStateRepeatSequence),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStatePreflash1, Actions::FSMCheckAEDone1),
    Actions::On<Actions::FSMProcessPreflash>(kEventPreflash1Frame, kStatePreflash1),
    Actions::On(kEventPreflash1Done, kStatePreflash1Done),
    Actions::On<Actions::FSMCalcParamsMainFlash>(kEventMainFlashFrame, kStateMainFlash),
    Actions::On<Actions::FSMFlashRestore>(kEventFrame, kStateNormal),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStatePreflash1Done),
    Actions::On<Actions::FSMSkipFrame>(kEventPreflash1Frame, kStatePreflash1Done),
    Actions::On<Actions::FSMSkipFrame>(kEventPreflash1Done, kStatePreflash1Done),
    Actions::On<Actions::FSMInitForPreflash2>(kEventPreflash2Frame, kStatePreflash2),
    Actions::On<Actions::FSMCalcParamsMainFlash>(kEventMainFlashFrame, kStateMainFlash),
    Actions::On<Actions::FSMFlashRestore>(kEventFrame, kStateNormal),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStatePreflash2, Actions::FSMCheckAEDone2),
    Actions::On<Actions::FSMProcessPreflash>(kEventPreflash2Frame, kStatePreflash2),
    Actions::On(kEventPreflash2Done, kStatePreflash2Done),
    Actions::On<Actions::FSMCalcParamsMainFlash>(kEventMainFlashFrame, kStateMainFlash),
    Actions::On<Actions::FSMFlashRestore>(kEventFrame, kStateNormal),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStatePreflash2Done),
    Actions::On<Actions::FSMSkipFrame>(kEventPreflash2Frame, kStatePreflash2Done),
    Actions::On<Actions::FSMSkipFrame>(kEventPreflash2Done, kStatePreflash2Done),
    Actions::On<Actions::FSMCalcParamsMainFlash>(kEventMainFlashFrame, kStateMainFlash),
    Actions::On<Actions::FSMFlashRestore>(kEventFrame, kStateNormal),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStateMainFlash),
    Actions::On<Actions::FSMSkipFrameUnderMainFlash>(kEventMainFlashFrame, kStateMainFlash),
    Actions::On<Actions::FSMFlashRestore>(kEventFrame, kStateNormal),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStateBracketing),
    Actions::On<Actions::FSMBracketingProcess>(kEventFrame, kStateBracketing),
    Actions::On<Actions::FSMBracketingRestore>(kEventBracketingDone, kStateAfterBracketing1),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStateAfterBracketing1),
    Actions::On<Actions::FSMSkipFrame>(kEventFrame, kStateAfterBracketing2),
    Actions::On<Actions::FSMBracketingInit>(kEventBracketingStart, kStateBracketing),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStateAfterBracketing2),
    Actions::On<Actions::FSMSkipFrame>(kEventFrame, kStateNormal),
    Actions::On<Actions::FSMBracketingInit>(kEventBracketingStart, kStateBracketing),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStateForceToStable),
    Actions::On<Actions::FSMForceToStable>(kEventFrame, kStateForceToStable),
    Actions::On(kEventConverged, kStateNormal),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::State(kStateRepeatSequence),
    Actions::On<Actions::FSMRepeatSequenceProcess>(kEventFrame, kStateRepeatSequence),
    Actions::On<Actions::FSMBracketingInit>(kEventBracketingStart, kStateBracketing),  // The pattern comes afterwards.
    Actions::On(kEventRepeatDone, kStateNormal),
    Actions::On(kEventStop, kStateNormal),

    sCFSMElem::End(),
};

// The sender waits until the state is saved. During another sequence the command does nothing.
void CAEVorte::ConvergeAndSave(sCAERec& rec, bool inOneFrame) {
  if (!rec.stopped && rec.State() != kStateNormal) return;
  CAEAFE& algorithm = *rec.algorithm;
  std::uint16_t bias;
  algorithm.GetExposureBias(&bias);
  algorithm.StoreAEParamsAmbient();
  if (rec.stopped || rec.paused || (!rec.held && !inOneFrame && bias == kUnityGain))
    return algorithm.StoreAEParamsWithFlashOff();

  rec.desc.awaitsFlash = true;
  BiasApply(rec, kUnityGain);
  rec.desc.minFramesLeft = 0;
  rec.desc.maxFramesLeft = inOneFrame ? 0 : kConvergeFramesMax;
  algorithm.convergence.oneStepConvergence = true;
  rec.Post(kEventConverge);
  CmdDefer(kConvergeToken + rec.channel);
}

// A flash is metered without the host's bias, which the main flash then has.
void CAEVorte::FlashBiasRestore(sCAERec& rec) {
  rec.desc.awaitsFlash = false;
  BiasApply(rec, rec.algorithm->target.hostExposureBias);
}

// The flash has been cancelled before exposure has seen a frame of it.
void CAEVorte::FlashForgo(sCAERec& rec) {
  FlashBiasRestore(rec);
  rec.algorithm->EndFlashSequence(rec.algorithm->flash.flashOffParams);
}

void CAEVorte::ForceToStable(sCAERec& rec) {
  const bool hasRun = Process(rec, Run::kInThisContext);
  const bool willNeverRun = !rec.frame.IsActive() || rec.framesSkipped >= kSkippedFramesMax;
  if (hasRun ? ConvergenceStep(rec) : willNeverRun) {
    if (rec.desc.awaitsFlash) rec.algorithm->StoreAEParamsWithFlashOff();
    rec.Post(kEventConverged);
    rec.algorithm->convergence.oneStepConvergence = false;
    CmdAcknowledgeDeferred(kConvergeToken + rec.channel);
  }
  if (!hasRun) return;
  if (rec.desc.maxFramesLeft + 1 == rec.preflashFrames[0].max) rec.frame.out->updateFlags |= kAEUpdateRegular;
  OutputPost(rec);
}

// The scene may have changed since the host's request, above all if a torch has gone out.
void CAEVorte::SceneSave(sCAERec& rec) {
  std::uint16_t bias;
  rec.algorithm->GetExposureBias(&bias);
  if (bias == kUnityGain) rec.algorithm->StoreAEParamsAmbient();
  rec.algorithm->StoreAEParamsWithFlashOff();
}

void CAEVorte::PreflashStart(sCAERec& rec, bool first) {
  sCAEDesc& desc = rec.desc;
  const sAEPreflashFrames frames = rec.preflashFrames[first ? 0 : 1];
  desc.minFramesLeft = frames.min;
  desc.maxFramesLeft = frames.max;
  desc.mainFlashRatio = rec.frame.meta->flash.preflashStrength;
  desc.mainFlashScale = rec.frame.meta->flash.flashGain;
  desc.firstPreflash = first;
  if (first) SceneSave(rec);
  rec.algorithm->convergence.oneStepConvergence = true;
  ProcessPreflash(rec);
}

void CAEVorte::ProcessPreflash(sCAERec& rec) {
  if (!Process(rec, Run::kEvenIfSuspended)) return;
  sAEMetaDataExt& out = *rec.frame.out;
  const sCAEDesc& desc = rec.desc;
  const bool hasConverged = ConvergenceStep(rec), isManual = rec.manualFlash.strobeManualOverride != 0;
  if (hasConverged && !isManual) {
    rec.algorithm->StoreAEParamsWithPreflash();
    rec.algorithm->GetBrightnessDiff(desc.mainFlashRatio, desc.mainFlashScale, desc.firstPreflash,
                                     rec.configurationInfo);
    rec.algorithm->GetMainFlashBrightnessInfo(out.flashParams.result[0], out.flashParams.result[1]);
  }
  out.preflashDone = hasConverged || isManual ? kAEPreflashDone : kAEPreflashRunning;
  out.updateFlags |= kAEUpdateFlashParams;
  OutputPost(rec);
}

void CAEVorte::MainFlashSend(sCAERec& rec) {
  SuspendMarkClear(rec);
  if (rec.IsPartlyApplied() || !rec.IsEchoed()) return;
  sAEMetaDataExt& out = *rec.frame.out;
  CAEAFE& algorithm = *rec.algorithm;
  FlashBiasRestore(rec);
  algorithm.AdjustParamsForMainFlash(&out);
  algorithm.GetMetaData(rec.frame.meta, &out, rec.frame.hostAE, nullptr, nullptr);
  algorithm.ManualFlashExposureOverride(&out);
  // Capture keeps only the last block of flash parameters, so this one repeats the preflash's results.
  algorithm.GetMainFlashBrightnessInfo(out.flashParams.result[0], out.flashParams.result[1]);
  out.preflashDone = kAEMainFlashFollows;
  out.updateFlags = kAEUpdateRegular | kAEUpdateFlashParams;
  out.sequenceNumber = rec.UpdatesCount(out.flashParams.timedPulse ? kFramesWithRestore : 1);

  if (out.flashParams.timedPulse) {
    algorithm.AddRestoreParamsForMainFlash(&out, rec.SavedIfHeld());
    HeldExposureRestored(rec);
    ProcessMatchingSlaveBracketing(rec, out.bktMode);
  } else {
    rec.desc.mainFlashDone = true;
    ProcessMatchingSlave(rec);
  }
  OutputPost(rec);
}

void CAEVorte::Restore(sCAERec& rec, bool flashOff) {
  FrameInWork& frame = rec.frame;
  EstimateSceneBrightness(rec);
  SuspendMarkClear(rec);
  if (flashOff)
    rec.algorithm->RestoreFlashOffAEParams(frame.meta, frame.out, frame.hostAE, rec.SavedIfHeld(), &frame.meta->flash);
  if (std::exchange(rec.desc.mainFlashDone, false)) {
    rec.desc.restorePending |= flashOff;
    frame.out->updateFlags |= kAEUpdateRegular;
    rec.UpdatesCount(1);
    HeldExposureRestored(rec);
  } else {
    frame.out->updateFlags = 0;
    frame.out->evMinusGain = kUnityGain;
  }
  frame.out->sequenceNumber = rec.sequenceNumber;
  ProcessMatchingSlave(rec);
  OutputPost(rec);
}
