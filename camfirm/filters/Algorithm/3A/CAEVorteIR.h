#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/bases/ExposureCommands.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFEIR.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"

struct _clkblk;

// Face identification.
namespace VUK {

enum eMode : std::uint32_t { kAuthentication, kEnrollment, kAttention, kCoaching };

enum eState : int {
  kStateNonVUK,
  kStateMatchFDAE,
  kStateMatchLit,
  kStateMatchBackedOff,
  kStateMatchGMC,
  kStateMatchDoublet,
  kStateMatchGMCDoublet,
  kStateMatchCaptured,
  kStateMatchNextRequested,
  kStateMatchDone,
  kStateSecret,
  kStateSecretRequested,
  kStateEnrollFDAE = 13,
  kStateEnrollLit,
  kStateEnrollBackedOff,
  kStateEnrollGMC,
  kStateEnrollDoublet,
  kStateEnrollGMCDoublet,
  kStateEnrollCaptured,
  kStateAttentionFDAE,
  kStateAttentionLit,
  kStateAttentionBackedOff,
};

enum eEvent : int {
  kEventAuthenticate,
  kEventEnroll,
  kEventAttend,
  kEventStop,
  kEventLitFrame,
  kEventTimeOut,  // Too many lit frames in a row.
  kEventFaceFound,
  kEventTimer,
  kEventGMCCaptured = 9,
  kEventGMCDone,
  kEventBioCaptured,
  kEventSecretCaptured,
  kEventGMCComplete,
  kEventGMCDoubletNeeded,
  kEventBioRequested,
  kEventSecretRequested,
  kEventLitFrameLocked,
};

}  // namespace VUK

// Auto-exposure of the IR camera. A second state machine leads it through face identification: a search for the face
// under the flood illuminator (FDAE), with growing pauses for the illuminator; the projector's calibration (GMC); pairs
// of a flood and a projector frame for the biometric capture; and the secret capture.
class CAEVorteIR : public CAEVorte {
 public:
  CAEVorteIR(const char* name, CObject* parent, int priority, std::uint64_t channel, eAEMultiChUseCase useCase);
  ~CAEVorteIR() override;
  using CObject::Info;
  int Info() const override;

  void ChannelStopped(std::uint64_t channel) override;
  void Stopped() override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int SignalProcessor(SemaphoreId semaphore) override;
  // Runs in the caller's task, before the channel streams. `exposure` is the flood pulse's length in microseconds.
  void CaptureStartInit(std::uint64_t channel, std::uint32_t exposure) override;

  VUK::eState VUKState() const { return static_cast<VUK::eState>(CFSM::instance->Get(vukFsm_)); }

 protected:
  const AE::CommandRow* CommandFind(std::int32_t code) const override;
  bool RequestOutputBuffer(sCAERec& rec) override;
  bool RunProcess(sCAERec& rec, Run run) override;
  void ProcessFDInput(sCAERec&) override {}  // The faces come on a pin.
  void CounterReset(sCAERec& rec) override;
  void ProcessRepeatSequence(sCAERec& rec) override;
  void PostExposureControlProcess(sCAERec& rec, bool skipped) override;
  void PreExposureControlProcess(sCAERec& rec) override;
  void OperationModeTake(sCAERec&, std::uint32_t mode) override { OwnModeSet(static_cast<eAEIRMode>(mode)); }

 private:
  struct Actions;

  // A search for a face as the host has started it, and how far it is. Its end empties this.
  struct FaceSession {
    std::uint32_t mode = CAEAFEIR::kNoVUKMode;
    std::uint32_t argument = 0;
    bool wantsGMCDoublet = false;
    bool coaches3DOD = false;

    bool fdaeActive = false;
    std::uint32_t litFrames = 0;  // In a row, as are the dark ones.
    std::uint32_t darkFrames = 0;
    std::uint32_t backOffLevel = 0;
    std::uint32_t timeOuts = 0;  // At this level.
    bool gmcCaptured = false;
    bool gmcDone = false;
    bool gmcDoubletDone = false;
  };

  // The captures that the host may ask for. A series is for no face, and outlasts the session.
  enum eCapture { CAPTURE_PAIRS, CAPTURE_SECRET, CAPTURE_SERIES, CAPTURES };

  static const sCFSMElem vukFSMDefinition[];

  static bool BioMetricAllowed(VUK::eState state);
  void VUKPost(VUK::eEvent event) { CFSM::instance->PostCallback(vukFsm_, event, nullptr); }
  const char* VUKLabel() const { return CFSM::instance->GetLabel(vukFsm_); }
  void TimerStart(Ticks milliseconds);

  void CmdVUKStart(AECmd::VUKStart& command);
  void CmdVUKStop();
  static eCapture CaptureOf(std::uint32_t mode);
  void CmdBracketingParamsSet(AECmd::BracketingParamsSet& command);
  void CaptureRefuse(const sAEBracketingSettings& settings) const;
  bool MayCapture(eCapture capture) const;
  bool BracketingCaptureStart(eCapture capture);
  void CapturesForget(eCapture end);
  void SeriesFollow();
  bool HasCaptureAhead() const;
  void CaptureEnded(std::uint32_t mode);
  void ProcessFDInput(CBuffer* buffer);
  void FaceForget();
  void FDAEAuthentication(VUK::eState state, bool isLit);
  void FirstLitFrame();
  void GMCDoneNotification() { VUKPost(VUK::kEventGMCDone); }

  bool PatternRuns() const { return given_.count != 0; }
  bool PatternIsPending() const;
  void OwnModeSet(eAEIRMode mode);
  void ModeFollow();
  void PatternGiven(const sAEProjectorRepeatSequenceParams& pattern);
  void PatternSettle();
  void PatternEnd();
  void ManualLightEnd();

  void VUKModeSet(std::uint32_t mode);
  void sendFDStatus(eVUKFaceDetectionStatus status);
  void SessionSet(bool on);
  void UpdateTolvinSessionState(std::uint32_t signal, bool on);
  void StreamingControl(bool on);
  void DataPost(std::uint32_t first, std::uint32_t second = 0, std::uint32_t third = 0, std::uint32_t fourth = 0);

  sCAERec& rec_;
  CAEAFEIR* algorithm_ = nullptr;  // The record owns it.
  CFSM::Machine* vukFsm_ = nullptr;
  _clkblk* timer_ = nullptr;
  SemaphoreId timerExpired_ = 0;

  FaceSession session_;
  // One capture of each kind may wait for the one before it, or for the face session. CapturesForget() ends them.
  std::optional<sAEBracketingParams> waiting_[CAPTURES];
  double requestSeconds_ = 0;  // Of the last one that the host has asked for.

  bool radarSession_ = false;            // As capture has been told.
  bool faceIsLit_ = false;               // The illuminator has shown the face that exposure measures.
  std::uint32_t lastLitExposureUs_ = 0;  // A stream hands it to the next one.

  // The repeating pattern of illuminators, as the host wants it and as capture has it. A change waits while a series
  // has the illuminators.
  sAEProjectorRepeatSequenceParams repeat_;
  sAEProjectorRepeatSequenceParams given_;
  bool seriesHolds_ = false;          // A series without exposures of its own takes the current one.
  eAEIRMode ownMode_ = AE_IR_NORMAL;  // The host's or the face session's.
  std::uint16_t messages_ = 0;
};
