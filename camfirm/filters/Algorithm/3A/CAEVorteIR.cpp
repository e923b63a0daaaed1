/*
 * Runs exposure for an infrared camera whose scene may be lit by a flood illuminator or a dot
 * projector, and ties it to a face session, to bracketing captures and to a repeating strobe
 * pattern. Host commands, detected faces and processed frames all become events for one state
 * machine, whose state decides when a capture may start. A capture that can't start yet waits in a
 * slot for its kind, and later frames pick it up. A new pattern likewise waits as a request until
 * the last update has taken effect. Messages to capture leave through one output pipe.
 */
#include "camfirm/filters/Algorithm/3A/CAEVorteIR.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "camfirm/bases/ExposureMessages.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/Algorithm/3A/AECommandTable.h"
#include "camfirm/filters/DCN/DetectorRecords.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"
#include "camfirm/service/CMotionService.h"

using namespace VUK;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorteIR";

constexpr std::uint64_t kStackBytes = 8192;
constexpr std::uint32_t kEventRing = 32;

// Outside kStateMatchFDAE, 2 lit frames in a row post the lock event and 3 or more the time-out.
// kLitFramesToLock must therefore stay below this limit, or those states would get no lock event.
constexpr std::uint32_t kLitFramesMax = 3;
constexpr std::uint32_t kLitFramesToLock = 2;
// Frame rates have 8 fractional bits: 30 << 8 is 7680 and stands for 30 frames per second, which
// is why the log divides a rate by 256.
constexpr std::uint32_t kEnrollmentSafeRate = 30 << 8;  // Up to this the illuminator needs no pause.
constexpr std::uint32_t kProximityRate = 20 << 8;
constexpr std::uint8_t kTarvekModeSlow = 3;
constexpr std::uint16_t kCaptureErrorThrottle = 0x100;

// The options of a start.
constexpr std::uint32_t kOptionGMCDoublet = 1, kOptionGMCDoubletAlternative = 2, kOption3DOD = 3;

// The mode is the index, so the strings must keep the order of the mode values. A mode of 4 or
// more gives "INVALID".
const char* ModeName(std::uint32_t mode) {
  constexpr const char* kNames[] = {"AUTHENTICATION", "ENROLLMENT", "ATTENTION", "AUTHENTICATION_COACHING_3DOD"};
  return mode < std::size(kNames) ? kNames[mode] : "INVALID";
}

void TolvinCommand(eTolvinCmd command) {
  if (CMotionCaptureXWQ::instance) CMotionCaptureXWQ::instance->SendTolvinCmdToXWQ(command);
}

// The order of the tests matters: `state` is read only after the service exists and has filled it.
// If either fails, the answer is no and the usual frame rate stays.
bool ProximityAsksForSlowFrames() {
  sTarvekState state;
  return CMotionService::instance &&
         CMotionService::instance->GetLatestTarvekState(&state, TARVEK_MESSAGE_DETECTION_MODE) == 0 &&
         state.mode == kTarvekModeSlow;
}

bool AreWaiting(std::span<const std::optional<sAEBracketingParams>> captures) {
  return std::ranges::any_of(captures, [](const auto& capture) { return capture.has_value(); });
}

// Lets the constructor bind `rec_` in its initializer list, where a reference must be bound, and
// still check the pointer first.
sCAERec& Existing(sCAERec* rec) {
  FFW_ASSERT(rec);
  return *rec;
}

}  // namespace

CAEVorteIR::CAEVorteIR(const char* name, CObject* parent, int priority, std::uint64_t channel,
                       eAEMultiChUseCase useCase)
    : CAEVorte(name, parent, priority, useCase), rec_(Existing(Record(channel))) {
  char child[kNameBytes];
  // The record and this class point to the same algorithm; this class keeps its own pointer for
  // the infrared operations.
  rec_.algorithm = algorithm_ = new CAEAFEIR(NameAppend(child, "AEIR"), this);
  FFW_ASSERT(algorithm_);
  algorithm_->SetOneFrameAEEnable(false);
  vukFsm_ = CFSM::instance->Create(vukFSMDefinition, NameAppend(child, "FSMVUK"), this, kStateNonVUK, kEventRing,
                                   kEventRing, kDbgErrors);
  FFW_ASSERT(vukFsm_);
  timer_ = CTimerPool::instance->Acquire();
  timerExpired_ = TriggerAcquire();
  ChannelReset(rec_);
  // Comes last, so that the state machine, the timer and the semaphore exist before the task can
  // use them.
  Spawn(kStackBytes, 1, &timerExpired_, true);
}

CAEVorteIR::~CAEVorteIR() {
  // The timer must be stopped before it goes back to the pool, or it could still expire for its
  // next owner.
  KS_stop_timer(timer_);
  CTimerPool::instance->Return(timer_);
  CFSM::instance->Delete(vukFsm_);
}

int CAEVorteIR::Info() const {
  CAEVorte::Info();
  return CFSM::instance->Log(vukFsm_, outputter_);
}

// The preview keeps the light that it was exposed with, but a search for a face has ended.
void CAEVorteIR::ChannelStopped(std::uint64_t channel) {
  if (!PatternRuns() && algorithm_->target.aeMode != AE_IR_NORMAL) DataPost(EXPOSURE_MESSAGE_LIGHT_END);
  // Read before the base class stops the channel, which may change both the series and the state.
  const bool isCut = rec_.desc.HasSeries() || rec_.State() == AE::kStateBracketing;
  CAEVorte::ChannelStopped(channel);
  CapturesForget(CAPTURES);
  if (isCut) CaptureEnded(rec_.bracketing.settings.mode);  // The face session would wait for its frames.
  // PatternSettle must see the request while it still differs from the pattern in effect. The next
  // line then drops the request, so that nothing is pending when the stream starts again.
  PatternSettle();
  repeat_ = given_;
  ManualLightEnd();
}

void CAEVorteIR::Stopped() {
  CapturesForget(CAPTURES);
  if (rec_.framesProcessed == 0 && LogsWarnings())
    FFW_WARNING("%s: AE-IR[%zu] did not process any frame", Name(), std::size_t{rec_.channel});
  SessionSet(false);
  CAEVorte::Stopped();
}

// A coaching start begins with a projector frame, which capture numbers by itself.
void CAEVorteIR::CounterReset(sCAERec& rec) { rec.sequenceNumber = session_.mode == kCoaching; }

bool CAEVorteIR::RequestOutputBuffer(sCAERec& rec) { return OutputBufferGet(rec, sizeof(sAEMetaDataIR)); }

// Sends four words, 16 bytes, whatever the kind of message. Without a capture pipe the message is
// dropped, and `messages_` doesn't advance.
void CAEVorteIR::DataPost(std::uint32_t first, std::uint32_t second, std::uint32_t third, std::uint32_t fourth) {
  CPipe* pipe = Output(OutputIndexGet(rec_.channel, 0, OUTPUT_CAPTURE));
  if (!pipe) return;
  const std::uint32_t words[] = {first, second, third, fourth};
  ffwMsg message = {};
  message.WordSet(MsgWord(sizeof words, messages_++, eMsgClass::Data));
  std::memcpy(message.data, words, sizeof words);
  pipe->Post(&message, 0);
}

void CAEVorteIR::UpdateTolvinSessionState(std::uint32_t signal, bool on) {
  DataPost(EXPOSURE_MESSAGE_SESSION | signal, on);
}

// Only a change is sent, so this may be called on every frame without flooding capture.
void CAEVorteIR::SessionSet(bool on) {
  if (radarSession_ != on) UpdateTolvinSessionState(0, on);
  radarSession_ = on;
}

// The flag travels in the lowest bit of the message word.
void CAEVorteIR::StreamingControl(bool on) { DataPost(EXPOSURE_MESSAGE_STREAMING | on); }

// `repeat_` is what the host has asked for and `given_` is what is in effect. Only the count and
// the strobe pattern are compared, so a request that equals the running pattern in both starts
// nothing.
bool CAEVorteIR::PatternIsPending() const {
  return repeat_.count != given_.count || !std::ranges::equal(repeat_.strobePattern, given_.strobePattern);
}

// Decides the algorithm's mode: a series comes first, then the pattern, then the host or the face session. Beside a
// pattern, the session has to do with the pattern's flood frames.
void CAEVorteIR::ModeFollow() {
  algorithm_->SetOperationMode(seriesHolds_ ? AE_IR_HOLD : PatternRuns() ? AE_IR_REPEAT : ownMode_);
}

// The mode is remembered even while a series or a pattern overrides it, so that ModeFollow can
// return to it afterwards.
void CAEVorteIR::OwnModeSet(eAEIRMode mode) {
  ownMode_ = mode;
  ModeFollow();
}

// After a pattern, only a face session lights the scene.
void CAEVorteIR::PatternGiven(const sAEProjectorRepeatSequenceParams& pattern) {
  // Taken before `given_` is replaced, to tell a pattern that ends from one that never ran.
  const bool ran = PatternRuns();
  given_ = pattern;
  if (ran && !PatternRuns() && VUKState() == kStateNonVUK) ownMode_ = AE_IR_IDLE;
  if (ran || PatternRuns()) ModeFollow();
}

// While exposure is stopped or paused, no frame brings the change of a pattern, and the old one must not fire on.
void CAEVorteIR::PatternSettle() {
  if (PatternIsPending() && (rec_.stopped || rec_.paused)) PatternEnd();
}

// The light of a manual exposure ends with its stream, or when the host decides on a repeating pattern.
void CAEVorteIR::ManualLightEnd() {
  if (!rec_.manual.HasProjector()) return;
  rec_.ManualLightForget();
  DataPost(EXPOSURE_MESSAGE_LIGHT_END);
}

// Ends the pattern at once, without a frame of exposure's.
void CAEVorteIR::PatternEnd() {
  // `repeat_` is left alone, so a new pattern that the host has asked for stays pending and can
  // still start once frames run again.
  DataPost(EXPOSURE_MESSAGE_PATTERN_END);
  if (PatternRuns()) rec_.isNumberOwn = false;  // No frame may show the last update.
  PatternGiven({});
}

// The session's argument goes along with the mode, so it must be set before this call, as
// CmdVUKStart does.
void CAEVorteIR::VUKModeSet(std::uint32_t mode) {
  session_.mode = mode;
  const sAEIRMiscParam param = {sAEIRMiscParam::kVUKMode, mode, session_.argument};
  algorithm_->SetMiscAEParams(&param);
}

void CAEVorteIR::sendFDStatus(eVUKFaceDetectionStatus status) {
  const sAEIRMiscParam param = {sAEIRMiscParam::kFaceStatus, status};
  algorithm_->SetMiscAEParams(&param);
}

// Stopping first makes a new wait replace one that is still running.
void CAEVorteIR::TimerStart(Ticks milliseconds) {
  KS_stop_timer(timer_);
  KS_start_timer(timer_, milliseconds, 0, timerExpired_);
}

// Semaphores other than the timer's belong to the base class. On expiry, capture is told to stream
// whatever the state machine makes of the event.
int CAEVorteIR::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore != timerExpired_) return CAEVorte::SignalProcessor(semaphore);
  VUKPost(kEventTimer);
  StreamingControl(true);
  return 0;
}

void CAEVorteIR::CaptureStartInit(std::uint64_t, std::uint32_t exposure) {
  // The assignment inside the call empties the request as well. Otherwise it would differ from
  // `given_` and start the old pattern again.
  if (PatternRuns() && !rec_.paused) PatternGiven(repeat_ = {});  // It has ended with its stream, but outlasts a pause.
  if (VUKState() == kStateNonVUK) return;
  std::uint32_t rate = algorithm_->VsizeToFrameRate(rec_.minFrameSize);
  if (ProximityAsksForSlowFrames()) {
    rate = kProximityRate;
    const std::uint32_t lines = algorithm_->FrameRateToVsize(rate);
    // The last size is raised to `lines` if necessary, so that it can't be shorter than the frame
    // the slow rate needs.
    algorithm_->SetVirtualFrameSize(algorithm_->limits.virtFrmWidth, lines, std::max(lines, rec_.maxFrameSize), 0);
  }

  const bool coaches = session_.mode == kCoaching;
  // The last exposure that was seen under flood light is the best guess for the first one. Without
  // it, half of the given exposure is used: 4000 becomes 2000.
  const std::uint32_t floodUs = lastLitExposureUs_ != 0 ? lastLitExposureUs_ : exposure / 2;
  // Limited to 16 bits because the time shares a message word with the frame rate.
  const auto timeUs = Saturate<std::uint16_t>(coaches ? CAEAFEIR::kProjectorExposureUs : floodUs);
  const eAEIRMode mode = coaches ? AE_IR_COACHING : AE_IR_FACE;
  OwnModeSet(mode);
  // The second word has the time in its lower half and the rate in its upper half: 2000 us at 20
  // frames per second (5120) gives 0x140007D0. The first word likewise carries the mode from bit
  // 16 upwards, above the gain.
  DataPost(EXPOSURE_MESSAGE_FIRST_SETTINGS | mode << 16 | kUnityGain,
           timeUs | std::uint32_t{Saturate<std::uint16_t>(rate)} << 16, session_.mode, coaches);
  session_.fdaeActive = true;
  algorithm_->initVUKAEParams(timeUs, kUnityGain, STROBE_FLOOD);
}

// The rows here are searched first, so they replace those of the base class for the same command;
// other codes fall through to it.
const AE::CommandRow* CAEVorteIR::CommandFind(std::int32_t code) const {
  using AE::OnChannel;
  static constexpr auto self = [](sCAERec& rec) -> CAEVorteIR& { return static_cast<CAEVorteIR&>(rec.filter); };
  static constexpr AE::CommandRow kCommands[] = {
      OnChannel<AECmd::BracketingParamsSet>([](sCAERec& rec, auto& c) { self(rec).CmdBracketingParamsSet(c); }),
      OnChannel<AECmd::SequenceAllowedGet>([](sCAERec&, auto& c) { c.allowed = true; }),  // It keeps them for later.
      OnChannel<AlgorithmCmd::Reset>([](sCAERec& rec, auto&) {
        self(rec).ChannelReset(rec);
        self(rec).repeat_ = self(rec).given_ = {};
        // The hold and the patterns are cleared before OwnModeSet, whose ModeFollow would
        // otherwise still let them override AE_IR_NORMAL.
        self(rec).seriesHolds_ = false;
        self(rec).OwnModeSet(AE_IR_NORMAL);
        if (self(rec).VUKState() != kStateNonVUK) self(rec).CmdVUKStop();  // The host has to ask again.
      }),
      OnChannel<AECmd::VUKStart>([](sCAERec& rec, auto& c) { self(rec).CmdVUKStart(c); }),
      OnChannel<AECmd::VUKStop>([](sCAERec& rec, auto&) { self(rec).CmdVUKStop(); }),
      OnChannel<AECmd::ProjectorRepeatParamsSet>([](sCAERec& rec, auto& c) {
        self(rec).ManualLightEnd();
        // This only stores the request. BufferProcessor notices the difference and posts the start
        // once the state is normal.
        self(rec).repeat_ = *c.value;
        self(rec).PatternSettle();
        if (c.value->count == 0 && !self(rec).PatternRuns()) self(rec).PatternEnd();  // It always reaches capture.
      }),
      OnChannel<AECmd::PauseSet>([](sCAERec& rec, auto& c) {
        // The pause must be taken first, because PatternSettle looks at `paused`. Pairs and secret
        // captures are given up, while an ordinary series keeps waiting.
        self(rec).PauseTake(rec, c.value);
        self(rec).CapturesForget(CAPTURE_SERIES);
        self(rec).PatternSettle();
      }),
  };
  const AE::CommandRow* row = AE::RowOf(kCommands, code);
  return row ? row : CAEVorte::CommandFind(code);
}

void CAEVorteIR::CmdVUKStart(AECmd::VUKStart& command) {
  if (VUKState() != kStateNonVUK) {
    if (LogsErrors())
      FFW_ERROR("%s: Receive VUKStart for %s during active %s flow! New command ignored!\n", Name(),
                ModeName(command.mode), ModeName(session_.mode));
    // Repeating the mode of the active session isn't a refusal, though it changes nothing. A start
    // for another mode is refused.
    command.isRefused = command.mode != session_.mode;
    return;
  }
  session_.argument = command.argument;
  session_.wantsGMCDoublet = command.option == kOptionGMCDoublet || command.option == kOptionGMCDoubletAlternative;
  session_.coaches3DOD = command.mode == kCoaching && command.option == kOption3DOD;
  VUKModeSet(command.mode);
  TolvinCommand(TOLVIN_CMD_DETECTION_MODE_SUBSCRIBE);
  // Indexed by the mode. Coaching, mode 3, starts with the same event as authentication, mode 0;
  // the code tells them apart by `session_.mode`.
  constexpr eEvent kStarts[] = {kEventAuthenticate, kEventEnroll, kEventAttend, kEventAuthenticate};
  if (command.mode < std::size(kStarts)) VUKPost(kStarts[command.mode]);
}

void CAEVorteIR::CmdVUKStop() {
  TolvinCommand(TOLVIN_CMD_DETECTION_MODE_UNSUBSCRIBE);
  // Emptied before the stop event is posted, so that its handling finds nothing left of the old
  // session.
  session_ = {};
  VUKPost(kEventStop);
}

// Lists the states in which a capture may begin. kStateNonVUK is among them, so captures also work
// without a face session.
bool CAEVorteIR::BioMetricAllowed(eState state) {
  constexpr eState kStates[] = {kStateNonVUK,       kStateMatchDoublet,      kStateMatchGMCDoublet,
                                kStateSecret,       kStateEnrollDoublet,     kStateAttentionFDAE,
                                kStateAttentionLit, kStateAttentionBackedOff};
  return std::ranges::find(kStates, state) != std::end(kStates);
}

CAEVorteIR::eCapture CAEVorteIR::CaptureOf(std::uint32_t mode) {
  return mode == kBracketVukProbePairs ? CAPTURE_PAIRS : mode == kBracketVukSecret ? CAPTURE_SECRET : CAPTURE_SERIES;
}

// Modes other than these three are refused without a log line.
void CAEVorteIR::CaptureRefuse(const sAEBracketingSettings& settings) const {
  if (!LogsErrors()) return;
  if (settings.mode == kBracketVukProbePairs) {
    FFW_ERROR("%s: BioCapture in progress (prev %f cur %f). Ignored! VUK %s, # %u", Name(), requestSeconds_,
              IspSecondsGet(), VUKLabel(), settings.count);
  } else if (settings.mode == kBracketVukSecret) {
    FFW_ERROR("%s: SecretCapture in progress (prev %f, cur %f). Ignored! VUK %s, # %u", Name(), requestSeconds_,
              IspSecondsGet(), VUKLabel(), settings.count);
  } else if (settings.mode == kBracketVukManual) {
    FFW_ERROR("%s: Bracketing capture in progress. AE_BRACKETING_PRJ_VUK_MANUAL Ignored!", Name());
  }
}

// A changed pattern waits until the capture is over. A secret capture ends the session, so it waits for the end of the
// pair that goes out, and nothing overtakes it there.
bool CAEVorteIR::MayCapture(eCapture capture) const {
  const eState state = VUKState();
  const bool isPairGoingOut = state == kStateMatchDoublet || state == kStateMatchGMCDoublet;
  const bool isBehindSecret = waiting_[CAPTURE_SECRET] && rec_.desc.HasSeries();
  if (isPairGoingOut && (capture == CAPTURE_SECRET || isBehindSecret)) return false;
  return MayStartSequence(rec_, AE_SEQUENCE_BRACKETS) || rec_.State() == AE::kStateRepeatSequence;
}

// The host may ask for the next capture as soon as it has the last one, which exposure may not yet know to be over.
void CAEVorteIR::CmdBracketingParamsSet(AECmd::BracketingParamsSet& command) {
  const sAEBracketingSettings& settings = command.settings;
  const eCapture capture = CaptureOf(settings.mode);
  const bool isNext = BioMetricAllowed(VUKState()) && MayCapture(capture);
  // An enrolment has no state that would take a secret capture later.
  const bool isTooEarly = capture == CAPTURE_SECRET && session_.mode == kEnrollment && !isNext;
  // Each kind of capture has one waiting slot. A second request of a kind is refused while the
  // first waits, even if it could start now, but another kind may still queue.
  command.isRefused = waiting_[capture] || isTooEarly;
  if (command.isRefused) return CaptureRefuse(settings);
  // A count of 0 or above kAEBracketsMax is dropped with a warning only: `isRefused` is already
  // false here, so the host sees no refusal.
  if (settings.count == 0 || settings.count > kAEBracketsMax) {
    if (LogsWarnings())
      FFW_WARNING("%s: BracketingParamsSet ignored in %s, bkt count %u", Name(), VUKLabel(), settings.count);
    return;
  }

  requestSeconds_ = IspSecondsGet();
  // A capture that can start is written straight into the record, and any other into its slot, so
  // a waiting request doesn't disturb the settings in use.
  sAEBracketingParams& params = isNext ? rec_.bracketing : waiting_[capture].emplace();
  params.settings = settings;
  params.settings.rgbIr = false;
  params.exposures = *command.exposures;
  params.projector = *command.projector;

  if (isNext) {
    rec_.Post(AE::kEventBracketingStart);
    if (settings.mode != kBracketVukManual) {
      // The hold lasts until RunProcess gets its next normal run.
      seriesHolds_ = true;
      ModeFollow();
    }
  } else if (capture != CAPTURE_SERIES) {
    // These two kinds need the state machine to move on. An ordinary series just waits until
    // SeriesFollow finds a state that allows it.
    VUKPost(capture == CAPTURE_SECRET ? kEventSecretRequested : kEventBioRequested);
  }
}

// Begins a capture that has waited. Returns false if there is none, or if it has to wait for another one.
bool CAEVorteIR::BracketingCaptureStart(eCapture capture) {
  if (!waiting_[capture] || !MayCapture(capture)) return false;
  rec_.bracketing = *waiting_[capture];
  // The slot is freed as soon as its content is copied, so the host can queue another capture of
  // this kind.
  waiting_[capture].reset();
  SessionSet(true);
  rec_.Post(AE::kEventBracketingStart);
  return true;
}

// Ends the wait of the captures before `end`, and with it that of the face session.
void CAEVorteIR::CapturesForget(eCapture end) {
  // Relies on the order of eCapture: pairs and secret captures come before CAPTURE_SERIES, so
  // passing that value spares the ordinary series.
  const std::span captures(waiting_, end);
  if (LogsWarnings() && AreWaiting(captures)) {
    FFW_WARNING("%s: Pending bio capture not finished (prev %f, cur %f) ", Name(), requestSeconds_, IspSecondsGet());
    CFSM::instance->Log(vukFsm_, outputter_);
  }
  for (auto& capture : captures) {
    if (!capture) continue;
    // The mode is saved because the reset destroys it. The reset must precede CaptureEnded, or
    // HasCaptureAhead would still count this capture and the secret state would not be left.
    const std::uint32_t mode = capture->settings.mode;
    capture.reset();
    CaptureEnded(mode);
  }
}

void CAEVorteIR::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                                 void* context) {
  // Every channel has kInputs pins in a row, so the remainder is the kind of input. Faces and
  // pattern changes are dealt with before the base class processes the buffer.
  if (pin % kInputs == INPUT_ATTENTION && count != 0) ProcessFDInput(buffers[0]);
  if (pin % kInputs == INPUT_DEPTH) GMCDoneNotification();
  if (PatternIsPending() && rec_.State() == AE::kStateNormal) rec_.Post(AE::kEventRepeatStart);
  CAEVorte::BufferProcessor(pin, count, buffers, contextLength, context);
}

void CAEVorteIR::FaceForget() {
  // The exchange makes the algorithm hear of the loss once, not on every further frame without a
  // face.
  if (std::exchange(rec_.faceHeader.faceCount, 0u) != 0) algorithm_->SetFaceData(&rec_.faceHeader, rec_.faces, nullptr);
}

// A face that the illuminator has shown is not gone because a dark frame doesn't show it.
void CAEVorteIR::ProcessFDInput(CBuffer* buffer) {
  const HostMetaData host = HostMetaDataOf(buffer);
  // Only the part in front of `details` is asked for, since nothing behind it is read here.
  const auto* list = reinterpret_cast<const sCIspMetaDataSharedFDDCN*>(
      host.Bytes(kHostMetaFaces, offsetof(sCIspMetaDataSharedFDDCN, details)));
  if (!list) return;
  // The count comes from metadata, so it is limited before it becomes the length of the span.
  const std::span faces(list->faces, std::min<std::uint32_t>(list->acceptedCount, kDetectorFacesMax));
  const auto chosen = std::ranges::find_if(faces, [](const auto& face) { return face.selected != 0; });
  const auto* projector = host.Get<sCIspMetaDataSharedProjector>();
  const bool isLit = projector && projector->fired;
  if (chosen == faces.end()) {
    // A lit frame without a face is proof enough. A dark one counts only if the last face was also
    // seen in the dark.
    if (isLit || !faceIsLit_) FaceForget();
    return;
  }

  faceIsLit_ = isLit;
  rec_.faceHeader.faceCount = 1;
  rec_.faceHeader.irDistance = Saturate<std::uint32_t>(chosen->distance);
  // The origin may be negative, so it is limited as a signed number and then keeps its bits: -5 is
  // stored as 0xFFFFFFFB.
  rec_.faces[0].rect = {static_cast<std::uint32_t>(Saturate<std::int32_t>(chosen->box.x)),
                        static_cast<std::uint32_t>(Saturate<std::int32_t>(chosen->box.y)),
                        Saturate<std::uint32_t>(chosen->box.width), Saturate<std::uint32_t>(chosen->box.height)};
  algorithm_->SetFaceData(&rec_.faceHeader, rec_.faces, host.Get<sCIspMetaDataSharedAE>());
  VUKPost(kEventFaceFound);
}

bool CAEVorteIR::RunProcess(sCAERec& rec, Run run) {
  // The exchange is reached only in a normal run, so the hold of a series survives the other kinds
  // of run.
  if (run == Run::kNormally && std::exchange(seriesHolds_, false)) ModeFollow();
  const sMetaData& meta = *rec.frame.meta;
  const bool isPartMissing = rec.IsPartlyApplied() && rec.framesWithoutEcho < kSkippedFramesMax;
  // The first frame has no earlier update to wait for. Later ones wait until the last update
  // shows; a held exposure goes ahead regardless, unless the run is forced.
  const bool isWaiting = !rec.firstFrame && (isPartMissing || !rec.IsEchoed());
  const bool isForced = run == Run::kEvenIfSuspended || run == Run::kInThisContext;
  if (isWaiting && (!rec.held || isForced)) return false;
  if (run == Run::kNever || rec.frame.captureKind == sFrameExtraInfo::kKindStill) return false;
  // Under a pattern, only flood frames are measured, and the bracketing tests below don't apply.
  if (PatternRuns()) return meta.ae.strobe.type == STROBE_FLOOD;
  // A coaching start shows only the projector's dots until the first update brings the flood illuminator.
  const bool startsCoaching = rec.firstFrame && session_.mode == kCoaching;
  // Frames of a series, and the one right before it, are left out.
  return rec.frame.IsActive() && !meta.ae.bktValid && !meta.ae.bktStartsNext &&
         (meta.ae.strobe.type == 0 || meta.ae.strobe.type == STROBE_FLOOD || startsCoaching);
}

void CAEVorteIR::PostExposureControlProcess(sCAERec& rec, bool skipped) {
  const sMetaData& meta = *rec.frame.meta;
  const sAEStrobe& strobe = meta.ae.strobe;
  const bool isLit = strobe.type == STROBE_FLOOD, isDark = strobe.type == 0;
  if (rec.assumesFace && AreWaiting(waiting_)) VUKPost(kEventFaceFound);
  if (isLit || isDark) {
    // A strobe that is neither flood nor off leaves both counts alone: flood, flood, projector,
    // flood counts 3 lit frames. A dark frame sets that count back to 0.
    session_.litFrames = isLit ? session_.litFrames + 1 : 0;
    session_.darkFrames = isDark ? session_.darkFrames + 1 : 0;
  }
  const auto* input = rec.frame.host.Get<sCIspMetaDataSharedInput>();
  if (input && (input->captureErrors & kCaptureErrorThrottle)) {
    const sAEIRMiscParam throttled = {sAEIRMiscParam::kThrottled, true};
    algorithm_->SetMiscAEParams(&throttled);
  }
  const std::uint32_t rate = algorithm_->VsizeToFrameRate(meta.ae.vFrameSize);
  if (algorithm_->LogsFrames(meta))
    CLogger::Print("AEIR-PE:# %u, fps %f (%u, %u) vuk %s, expT %d (%d), pat %d(%d), prb %d, skip %d\n",
                   meta.frameNumber, rate / 256.0, session_.litFrames, session_.darkFrames, VUKLabel(),
                   meta.ae.exposureTime, meta.ae.exposure, strobe.type, strobe.type2, strobe.value, skipped);

  SeriesFollow();
  // A locked exposure has no update that would put out the light of a face session that is over.
  if (isLit && rec.held && !PatternRuns() && !rec.manual.HasProjector() && algorithm_->target.aeMode == AE_IR_IDLE)
    DataPost(EXPOSURE_MESSAGE_LIGHT_END);
  if (skipped) return;
  if (isDark) SessionSet(false);
  // Kept for CaptureStartInit, which begins the next face session with this time.
  if (isLit) lastLitExposureUs_ = meta.ae.exposureTime;

  const eState state = VUKState();
  if (session_.mode == kAuthentication || session_.mode == kCoaching) return FDAEAuthentication(state, isLit);
  // At 60 frames per second the rate is 15360, above the limit of 7680, so the third lit frame in
  // a row posts the time-out. At exactly 30 it doesn't.
  const bool isEnrollingFast = (state == kStateEnrollLit || state == kStateEnrollDoublet) && rate > kEnrollmentSafeRate;
  if ((isEnrollingFast || state == kStateAttentionLit) && session_.litFrames >= kLitFramesMax) VUKPost(kEventTimeOut);
  if ((state == kStateEnrollFDAE || state == kStateAttentionFDAE) && isLit) FirstLitFrame();
}

// A series may end unseen, since some frames are left out of the statistics. Those after it show the update behind it.
void CAEVorteIR::SeriesFollow() {
  sCAEDesc& desc = rec_.desc;
  // The series is cleared in the record before CaptureEnded runs, so its end is reported once.
  if (desc.HasSeries() && (rec_.frame.meta->ae.bktLast || rec_.IsEchoed()))
    return CaptureEnded(std::exchange(desc.seriesInCapture, sCAEDesc::kNoSeries));
  const eState state = VUKState();
  if (!BioMetricAllowed(state) && state != kStateEnrollGMCDoublet) return;
  // Pairs go before the secret capture, which ends the session. At most one capture starts per
  // frame.
  for (const eCapture next : {CAPTURE_PAIRS, CAPTURE_SECRET, CAPTURE_SERIES})
    if (BracketingCaptureStart(next)) return;
}

// Tells whether a pair or a secret capture waits or has yet to go out.
bool CAEVorteIR::HasCaptureAhead() const {
  const bool isPrepared = rec_.State() == AE::kStateBracketing;
  return AreWaiting({waiting_, CAPTURE_SERIES}) ||
         (isPrepared && CaptureOf(rec_.bracketing.settings.mode) != CAPTURE_SERIES);
}

// A secret capture ends the session, but only after the pairs that the host has asked for meanwhile, which need light.
void CAEVorteIR::CaptureEnded(std::uint32_t mode) {
  if (VUKState() == kStateSecret) {
    if (!HasCaptureAhead()) VUKPost(kEventSecretCaptured);
  } else if (mode == kBracketVukManual || mode == kBracketVukProbePairs || mode == kBracketVukCalibrationAndPairs) {
    VUKPost(kEventBioCaptured);
  } else if (mode == kBracketVukCalibration) {
    VUKPost(kEventGMCCaptured);
    // After a calibration the exposure is held as the own mode, so it stays held when a series or
    // a pattern ends.
    OwnModeSet(AE_IR_HOLD);
  }
}

void CAEVorteIR::FirstLitFrame() {
  session_.fdaeActive = true;
  VUKPost(kEventLitFrame);
}

void CAEVorteIR::FDAEAuthentication(eState state, bool isLit) {
  if (state == kStateMatchFDAE) {
    // If a second lit frame comes while the state is still kStateMatchFDAE, both events are
    // posted, the lit one first. `state` was read before either, so the branch doesn't change
    // midway.
    if (isLit) FirstLitFrame();
    if (session_.litFrames < kLitFramesToLock) return;
    if (algorithm_->LogsFrames(*rec_.frame.meta))
      CLogger::Print("AEIR-match: first frame missed AE, post PRJ_ON_LOCK_AE\n");
    VUKPost(kEventLitFrameLocked);
  } else if ((state == kStateMatchLit || state == kStateMatchDoublet || state == kStateMatchDone) &&
             session_.litFrames >= kLitFramesToLock) {
    VUKPost(session_.litFrames >= kLitFramesMax ? kEventTimeOut : kEventLitFrameLocked);
  }
}

void CAEVorteIR::PreExposureControlProcess(sCAERec& rec) {
  const sAEMetaDataExt& out = *rec.frame.out;
  // The session is announced before the light comes on: the update must both carry a strobe and be
  // flagged to apply it.
  if (out.strobe.type != 0 && (out.updateFlags & kAEUpdateStrobe)) SessionSet(true);
}

// Starts, replaces or ends the repeating pattern once the last update has taken effect.
void CAEVorteIR::ProcessRepeatSequence(sCAERec& rec) {
  // Passed as skipped, so the frame still counts as lit or dark and still moves a series on, but
  // drives no face events for its light.
  PostExposureControlProcess(rec, true);
  sAEMetaDataExt& out = *rec.frame.out;
  const bool starts = repeat_.count != 0;
  const bool hasWork = starts || PatternRuns();
  // With no pattern asked for and none running, there is nothing to wait for and the state is left
  // at once. Otherwise the done event waits for the echo, and until then each frame is reported
  // without an update.
  const bool isDue = !hasWork || rec.IsEchoed();
  if (hasWork && isDue) {
    // Must precede PatternGiven, which makes the request the pattern in effect.
    algorithm_->SetProjectorRepeatSequence(repeat_, &out, rec.frame.hostAE, rec.frame.meta);
    if (starts) rec.UpdatesCount(repeat_.floodCount);
  } else {
    ReportWithoutUpdate(rec);
  }
  if (isDue) {
    PatternGiven(repeat_);
    rec.Post(AE::kEventRepeatDone);
  }
  out.flickerFreq = AE::Flicker::k60Hz;
  out.csTransition = kAENoContextTransition;
  // Read after UpdatesCount, which may have moved the number on for the pattern's flood frames.
  out.sequenceNumber = rec.sequenceNumber;
  OutputPost(rec);
}
