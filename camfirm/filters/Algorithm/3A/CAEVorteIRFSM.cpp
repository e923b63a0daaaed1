// The state machine of face identification.

#include <algorithm>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/Algorithm/3A/AEChannel.h"
#include "camfirm/filters/Algorithm/3A/CAEVorteIR.h"

using namespace VUK;

namespace {

// Leads the IR camera through matching, enrolment or attention: posted events move a table-driven
// state machine, and small actions set the exposure mode, start pauses and launch captures. The
// actions share the filter's session_ and waiting_, so an early request stays there until a state
// that can serve it is entered and posts the next event itself. A search swings between lit and
// backed-off states until a request for pairs takes it through calibration to the capture.
// Matching then waits for more pairs or the secret, while enrolment returns to the search.
// kEventStop ends a session in kStateNonVUK, whose entry empties it.
constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorteIR";

// The longer the search for a face lasts, the longer the illuminator pauses.
struct BackOff {
  Ticks pauseMs;
  std::uint32_t timeOuts;  // The last of them already takes the next level's pause.
};
// At level 0 the first four time-outs pause for 100 ms; the fifth moves to level 1 and already
// pauses for 250 ms. The last level's limit of 1 makes each further time-out clear the count and
// stay there, at 800 ms.
constexpr BackOff kBackOffs[] = {{100, 5}, {250, 6}, {400, 7}, {800, 7}, {800, 1}};
constexpr Ticks kSimplePauseMs = 400;
// Even at 0 the timer has to be started, because kEventTimer is what leads from the captured
// states to the next step.
constexpr Ticks kBioCaptureDelayMs = 0;

}  // namespace

// Nested in the filter so that the actions can reach its private members, and static so that each
// fits the plain function type Step, which the table's templates take as an argument.
struct CAEVorteIR::Actions {
  using Step = void (*)(CAEVorteIR&);

  static void ModeSet(CAEVorteIR& f, eAEIRMode mode) { f.OwnModeSet(mode); }

  static void FSMEnterNonVUK(CAEVorteIR& f) {
    f.algorithm_->ResetVUKAEParams();
    f.VUKModeSet(CAEAFEIR::kNoVUKMode);
    f.session_ = {};
    // The bound is the first capture to keep: pairs and secret belong to the face and go, while a
    // series outlasts the session.
    f.CapturesForget(CAPTURE_SERIES);
    f.FaceForget();  // There may be no more results.
    ModeSet(f, AE_IR_IDLE);
  }

  static void FSMEnterFDAE(CAEVorteIR& f) {
    f.algorithm_->ResetVUKAEParams();
    f.session_.fdaeActive = true;
    // Only the frame counts start afresh. Enrolment comes back here after each capture, and its
    // back-off level, time-outs and gmcDoubletDone have to survive that.
    f.session_.litFrames = f.session_.darkFrames = 0;
    f.sendFDStatus(VUK_FACE_SEARCHING);
    ModeSet(f, AE_IR_FACE);
    // A request that came before the search, or during the previous enrolment capture, would
    // otherwise wait for an event that has already passed.
    if (f.waiting_[CAPTURE_PAIRS]) f.VUKPost(kEventBioRequested);
  }

  static void FSMEnterFDAEProjectorOn(CAEVorteIR& f) {
    if (f.session_.mode != kCoaching) return ModeSet(f, AE_IR_FACE);
    // The test of timeOuts comes first so that coaches3DOD is not used up on the first entry. With
    // the flag set, entry at 0 time-outs gives AE_IR_COACHING, the next one after a pause
    // AE_IR_COACHING_FIRST, and later ones AE_IR_COACHING again.
    const bool isFirst = f.session_.timeOuts != 0 && std::exchange(f.session_.coaches3DOD, false);
    ModeSet(f, isFirst ? AE_IR_COACHING_FIRST : AE_IR_COACHING);
  }

  // Runs on a transition from kStateMatchLit into itself. Since that does not enter the state
  // again, AE_IR_LOCKED is not overwritten with the mode set on entry.
  static void FSMFDAEProjectorOnLocked(CAEVorteIR& f) { ModeSet(f, AE_IR_LOCKED); }
  static void FSMSetFDFound(CAEVorteIR& f) { f.sendFDStatus(VUK_FACE_FOUND); }

  static void FSMFDAEProjectorOnTimeOut(CAEVorteIR& f) {
    // The level is raised before the pause is chosen, so the time-out that reaches the limit
    // already waits longer. The cap at the last index keeps later lookups inside kBackOffs.
    if (++f.session_.timeOuts >= kBackOffs[f.session_.backOffLevel].timeOuts) {
      f.session_.timeOuts = 0;
      f.session_.backOffLevel = std::min<std::uint32_t>(f.session_.backOffLevel + 1, std::size(kBackOffs) - 1);
    }
    ModeSet(f, AE_IR_HOLD);
    f.StreamingControl(false);
    f.TimerStart(kBackOffs[f.session_.backOffLevel].pauseMs);
  }

  // The pause for states that stay where they are while they wait for a capture. It has a fixed
  // length and leaves the search's back-off level and count alone; FSMSimpleIRTimeOutDone ends it.
  static void FSMSimpleIRTimeOut(CAEVorteIR& f) {
    ModeSet(f, AE_IR_HOLD);
    f.TimerStart(kSimplePauseMs);
  }
  static void FSMSimpleIRTimeOutDone(CAEVorteIR& f) { ModeSet(f, f.session_.fdaeActive ? AE_IR_FACE : AE_IR_NORMAL); }

  // The calibration frame normally goes in front of the first biometric capture, if it is wanted at all.
  static void GMCStart(CAEVorteIR& f, bool wantsDoublet) {
    FSMSetFDFound(f);
    f.algorithm_->StoreVUKAEParams(f.session_.fdaeActive);
    // A request can arrive in the middle of a back-off pause. If its timer ran on, kEventTimer
    // would reach the calibration or doublet state and be taken for the end of a simple pause.
    KS_stop_timer(f.timer_);
    f.StreamingControl(true);
    if (f.waiting_[CAPTURE_PAIRS]) {
      // The exchange is reached only if the doublet is wanted, and marks it as done for the
      // session. In enrolment the first request therefore goes to kStateEnrollGMCDoublet, and the
      // second finds the mark and goes to kStateEnrollDoublet.
      const bool isNeeded = wantsDoublet && !std::exchange(f.session_.gmcDoubletDone, true);
      return f.VUKPost(isNeeded ? kEventGMCDoubletNeeded : kEventGMCComplete);
    }
    if (f.LogsErrors()) FFW_ERROR("%s: Match flow enter GMC without biocapture. Should not happen.\n", f.Name());
    // Without waiting pairs the calibration is captured on its own, as a single frame, and the
    // state is left only when both FSMGMCCaptureDone and FSMGMCDone have run.
    f.rec_.bracketing.settings = {.mode = kBracketVukCalibration, .count = 1};
    f.SessionSet(true);
    f.rec_.Post(AE::kEventBracketingStart);
    f.session_.gmcCaptured = f.session_.gmcDone = false;
  }
  static void FSMEnterGMC(CAEVorteIR& f) {
    // Matching forgets its back-off once a face is found. Enrolment does not, so its next search
    // goes on with the pauses it had reached.
    f.session_.backOffLevel = 0;
    GMCStart(f, f.session_.wantsGMCDoublet);
  }
  static void FSMEnterGMCEnrollment(CAEVorteIR& f) { GMCStart(f, true); }
  // The captured frame and the finished calibration are reported separately. Each handler sets its
  // own flag and checks the other's, so whichever comes second posts kEventGMCComplete, in either
  // order.
  static void FSMGMCCaptureDone(CAEVorteIR& f) {
    f.session_.gmcCaptured = true;
    if (f.session_.gmcDone) f.VUKPost(kEventGMCComplete);
  }
  static void FSMGMCDone(CAEVorteIR& f) {
    f.session_.gmcDone = true;
    if (f.session_.gmcCaptured) f.VUKPost(kEventGMCComplete);
  }

  static void FSMEnterBioMetricDoublet(CAEVorteIR& f) {
    // This happens after a calibration on its own: no capture is about to take over the exposure,
    // so it goes back to metering in the meantime.
    if (!f.waiting_[CAPTURE_PAIRS]) FSMSimpleIRTimeOutDone(f);
    f.BracketingCaptureStart(CAPTURE_PAIRS);
  }
  static void FSMEnterBioMetricGMCDoublet(CAEVorteIR& f) {
    // Turns the waiting request into one capture that holds the calibration and the pairs. It has
    // to be changed before BracketingCaptureStart takes it.
    if (f.waiting_[CAPTURE_PAIRS]) f.waiting_[CAPTURE_PAIRS]->settings.mode = kBracketVukCalibrationAndPairs;
    f.BracketingCaptureStart(CAPTURE_PAIRS);
  }
  static void FSMBioMetricCaptured(CAEVorteIR& f) {
    ModeSet(f, AE_IR_HOLD);
    f.TimerStart(kBioCaptureDelayMs);
  }
  static void FSMEnterBioMetricDone(CAEVorteIR& f) {
    // If both are waiting, the secret's event is posted first. kStateSecret has no transition for
    // kEventBioRequested, so pairs do not interrupt it.
    if (f.waiting_[CAPTURE_SECRET]) f.VUKPost(kEventSecretRequested);
    if (f.waiting_[CAPTURE_PAIRS]) f.VUKPost(kEventBioRequested);
  }

  // A stream that starts now has metered the face. Without a search, only the next capture needs light.
  static void FSMBioMetricDoneLit(CAEVorteIR& f) { ModeSet(f, AE_IR_HOLD); }

  static void FSMEnterSecret(CAEVorteIR& f) {
    f.SessionSet(true);
    f.BracketingCaptureStart(CAPTURE_SECRET);
  }
  // The transition leads to kStateNonVUK, so the secret ends the session, and another search needs
  // a new start event.
  static void FSMSecretCaptured(CAEVorteIR& f) { ModeSet(f, AE_IR_IDLE); }

  // A transition from a state into itself does not enter it again.
  template <Step entry>
  static constexpr sCFSMElem In(eState state, const char* label) {
    // The action is a template argument, so the lambda captures nothing and can become a plain
    // function pointer in a constant table. The void pointer must have been made from a CAEVorteIR
    // pointer, not from one to a base class, or the cast back is invalid.
    const auto enter = [](void* filter, int selfTransitions) {
      if (selfTransitions == 0) entry(*static_cast<CAEVorteIR*>(filter));
      return 0;
    };
    return sCFSMElem::State(state, enter, nullptr, label);
  }
  static constexpr sCFSMElem In(eState state, const char* label) {
    return sCFSMElem::State(state, nullptr, nullptr, label);
  }
  template <Step action>
  static constexpr sCFSMElem On(eEvent event, eState next) {
    // Unlike the entry wrapper, this one has no check for self-transitions, so an action can
    // change the exposure mode while the state stays the same.
    return sCFSMElem::Transition(event, next, [](void* filter) {
      action(*static_cast<CAEVorteIR*>(filter));
      return 0;
    });
  }
  static constexpr sCFSMElem On(eEvent event, eState next) { return sCFSMElem::Transition(event, next); }
};

// Each state is followed by its own transitions, up to the next state, so the order of the rows
// matters. Every state but kStateNonVUK accepts kEventStop, and a new state needs that row too, or
// the host could not end the session from there. Matching loops between kStateMatchDone and
// kStateMatchDoublet without a new search; enrolment goes from kStateEnrollCaptured back to
// kStateEnrollFDAE for each capture. Attention has no capture states and only reports the face. A
// request that comes during kStateMatchCaptured is remembered by a state of its own until the
// timer fires.
constinit const sCFSMElem CAEVorteIR::vukFSMDefinition[] = {
    sCFSMElem::Header(),

    Actions::In<Actions::FSMEnterNonVUK>(kStateNonVUK, "NonVUK"),
    Actions::On(kEventAuthenticate, kStateMatchFDAE),
    Actions::On(kEventEnroll, kStateEnrollFDAE),
    Actions::On(kEventAttend, kStateAttentionFDAE),

    Actions::In<Actions::FSMEnterFDAE>(kStateMatchFDAE, "MatchFDAE"),
    Actions::On(kEventLitFrame, kStateMatchLit),
    Actions::On(kEventBioRequested, kStateMatchGMC),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterFDAEProjectorOn>(kStateMatchLit, "MatchLit"),
    Actions::On<Actions::FSMFDAEProjectorOnLocked>(kEventLitFrameLocked, kStateMatchLit),
    Actions::On<Actions::FSMFDAEProjectorOnTimeOut>(kEventTimeOut, kStateMatchBackedOff),
    Actions::On(kEventBioRequested, kStateMatchGMC),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In(kStateMatchBackedOff, "MatchBackedOff"),
    Actions::On(kEventBioRequested, kStateMatchGMC),
    Actions::On(kEventTimer, kStateMatchLit),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterGMC>(kStateMatchGMC, "MatchGMC"),
    Actions::On<Actions::FSMGMCCaptureDone>(kEventGMCCaptured, kStateMatchGMC),
    Actions::On<Actions::FSMGMCDone>(kEventGMCDone, kStateMatchGMC),
    Actions::On(kEventGMCComplete, kStateMatchDoublet),
    Actions::On(kEventGMCDoubletNeeded, kStateMatchGMCDoublet),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterBioMetricDoublet>(kStateMatchDoublet, "MatchDoublet"),
    Actions::On<Actions::FSMBioMetricCaptured>(kEventBioCaptured, kStateMatchCaptured),
    Actions::On<Actions::FSMSimpleIRTimeOut>(kEventTimeOut, kStateMatchDoublet),
    Actions::On<Actions::FSMSimpleIRTimeOutDone>(kEventTimer, kStateMatchDoublet),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterBioMetricGMCDoublet>(kStateMatchGMCDoublet, "MatchGMCDoublet"),
    Actions::On<Actions::FSMBioMetricCaptured>(kEventBioCaptured, kStateMatchCaptured),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In(kStateMatchCaptured, "MatchCaptured"),
    Actions::On(kEventTimer, kStateMatchDone),
    Actions::On(kEventBioRequested, kStateMatchNextRequested),
    Actions::On(kEventSecretRequested, kStateSecretRequested),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In(kStateMatchNextRequested, "MatchNextRequested"),
    Actions::On(kEventTimer, kStateMatchDoublet),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterBioMetricDone>(kStateMatchDone, "MatchDone"),
    Actions::On(kEventBioRequested, kStateMatchDoublet),
    Actions::On(kEventSecretRequested, kStateSecret),
    Actions::On<Actions::FSMBioMetricDoneLit>(kEventTimeOut, kStateMatchDone),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterSecret>(kStateSecret, "Secret"),
    Actions::On<Actions::FSMSecretCaptured>(kEventSecretCaptured, kStateNonVUK),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In(kStateSecretRequested, "SecretRequested"),
    Actions::On(kEventTimer, kStateSecret),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterFDAE>(kStateEnrollFDAE, "EnrollFDAE"),
    Actions::On(kEventLitFrame, kStateEnrollLit),
    Actions::On(kEventBioRequested, kStateEnrollGMC),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterFDAEProjectorOn>(kStateEnrollLit, "EnrollLit"),
    Actions::On<Actions::FSMFDAEProjectorOnTimeOut>(kEventTimeOut, kStateEnrollBackedOff),
    Actions::On(kEventBioRequested, kStateEnrollGMC),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In(kStateEnrollBackedOff, "EnrollBackedOff"),
    Actions::On(kEventBioRequested, kStateEnrollGMC),
    Actions::On(kEventTimer, kStateEnrollLit),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterGMCEnrollment>(kStateEnrollGMC, "EnrollGMC"),
    Actions::On<Actions::FSMGMCCaptureDone>(kEventGMCCaptured, kStateEnrollGMC),
    Actions::On<Actions::FSMGMCDone>(kEventGMCDone, kStateEnrollGMC),
    Actions::On(kEventGMCComplete, kStateEnrollDoublet),
    Actions::On<Actions::FSMSimpleIRTimeOut>(kEventTimeOut, kStateEnrollGMC),
    Actions::On<Actions::FSMSimpleIRTimeOutDone>(kEventTimer, kStateEnrollGMC),
    Actions::On(kEventGMCDoubletNeeded, kStateEnrollGMCDoublet),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterBioMetricDoublet>(kStateEnrollDoublet, "EnrollDoublet"),
    Actions::On<Actions::FSMBioMetricCaptured>(kEventBioCaptured, kStateEnrollCaptured),
    Actions::On<Actions::FSMSimpleIRTimeOut>(kEventTimeOut, kStateEnrollDoublet),
    Actions::On<Actions::FSMSimpleIRTimeOutDone>(kEventTimer, kStateEnrollDoublet),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterBioMetricGMCDoublet>(kStateEnrollGMCDoublet, "EnrollGMCDoublet"),
    Actions::On<Actions::FSMBioMetricCaptured>(kEventBioCaptured, kStateEnrollCaptured),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In(kStateEnrollCaptured, "EnrollCaptured"),
    Actions::On(kEventTimer, kStateEnrollFDAE),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterFDAE>(kStateAttentionFDAE, "AttentionFDAE"),
    Actions::On(kEventLitFrame, kStateAttentionLit),
    Actions::On<Actions::FSMSetFDFound>(kEventFaceFound, kStateAttentionFDAE),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In<Actions::FSMEnterFDAEProjectorOn>(kStateAttentionLit, "AttentionLit"),
    Actions::On<Actions::FSMFDAEProjectorOnTimeOut>(kEventTimeOut, kStateAttentionBackedOff),
    Actions::On<Actions::FSMSetFDFound>(kEventFaceFound, kStateAttentionLit),
    Actions::On(kEventStop, kStateNonVUK),

    Actions::In(kStateAttentionBackedOff, "AttentionBackedOff"),
    Actions::On(kEventTimer, kStateAttentionLit),
    Actions::On<Actions::FSMSetFDFound>(kEventFaceFound, kStateAttentionBackedOff),
    Actions::On(kEventStop, kStateNonVUK),

    sCFSMElem::End(),
};
