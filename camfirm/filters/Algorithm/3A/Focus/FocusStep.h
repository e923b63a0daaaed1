#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusState.h"

class CSensorTuningParam;

namespace af {

// The records of one frame.
struct FocusInputs {
  // Gives nothing if the channel's slots lack the frame's record or sound statistics. The tiles of the dense grid are
  // many, and only made visible for a step that reads them.
  static std::optional<FocusInputs> Of(sCAFCameraFocusState& state, bool readsTiles);

  const sMetaData& meta;
  const _FE_3A_Stats_Tq11& statistics;
  const sFEStatsSections sections;
  const _FE_3A_Stats_Tq11* secondStatistics;  // this and the next two may be null
  const CPDAFResult* pdaf;
  const sBlurMOutput* blur;
  HostMetaData host;
};

// The focus filter's work on one frame of one channel. It may also change the state of the other channels.
//
// What is waited for, and what ends the wait if it doesn't come:
//
//   a search or move, for the echo of its last step      32 frames
//   a search, for the blur measure of its lens position  32 frames, after which it does without
//   continuous focus, for phase detection                32 frames, after which contrast takes over
//   a bracket, for the lens to rest (bracketSuspend...)  243 ms; 1 s for a silent camera; 0.3 s if all are silent
//   a held lens, for the bracket's end (bracketHold)     10 s, the end of exposure, or a stop of the camera
//   a search or manual move, for a held lens             the end of the hold
//   a flash, for its search (flash)                      whatever ends the search
//   the slave, for its master's position                 its next frame
//   an open search, for a lens that it may move          the end of the flash, lock or hold; phase detection; a stop
//   a request to focus now (focusNowPending)             its time-out
class FocusStep {
 public:
  FocusStep(FocusShared& shared, sCAFCameraFocusState& state, const FocusInputs& inputs, sAFMetaData& result,
            std::uint64_t firstChannel);

  void Trigger();  // takes the inputs in, and decides whether a search starts
  void Act();      // lets one activity take its step, and completes the result
  void Report();   // fills the host's metadata

 private:
  enum eActivity { kOneShot, kPeakTracking, kManual, kFollow, kPhaseDetection };
  enum eSearchRange { kWholeRange, kAroundPdaf };

  static constexpr std::uint32_t kSilentFrames = 32;  // after which an input isn't waited for any longer

  // Trigger.
  void InputsTake();
  void PdafTake(const CPDAFResult& fresh);
  void RolesFollow();
  std::optional<_sVector3d> Gravity() const;
  void PanningDetect();
  void OptionsReport();
  std::uint32_t GainLevel() const;
  void FlashBegin(sCAFCameraFocusState& channel);
  void FlashRequestServe();
  void FlashLightFollow();
  void BracketServe();
  void HintPrepare();
  bool HintEvaluate();
  void RefocusFromHint();
  bool HintTimerServe();
  void PairPropagate();
  void ContinuousTrigger(bool timedOut);
  void ScanStart();
  eAFDirection PdafDirection() const;
  void WindowTrack();
  SearchFrame SearchFrameGet() const;
  void SearchRestart(eSearchRange range);
  void RangeKeep();
  void ScanRequest(eSearchRange range);

  // Act.
  bool IsSlave() const;
  bool KnowsPosition(const sCAFCameraFocusState& channel) const;
  void SlaveAct();
  void SlaveSearchStart();
  void SlaveSearchStep();
  void SlaveFollow();
  int SlaveScale(std::int32_t position) const;
  void LensAssign();
  void MoveAct(eActivity activity);
  void ContrastAct();
  void PairHandOver();
  void PdafAct();
  void SlaveWindowsSet(std::int32_t window);
  void SlaveSearchAsk();
  bool IsRunning(eActivity activity) const;
  void StepTake(eActivity activity);
  void ActivityReport(eActivity activity);
  void MetaDataGet(eActivity activity, bool stepTaken);
  void RegionsReport();
  bool IsReadyForFlash(const sCAFCameraFocusState& channel) const;
  void FlashComplete();
  void FocusingReport();
  sOneShotOptions OneShotOptions() const;

  // Report.
  void FocusNowComplete();
  void HostSectionFill();

  bool IsSearching() const { return IsRunning(kOneShot) || IsRunning(kPeakTracking); }
  bool IsDazzled() const;
  void SearchGiveUp();
  void EchoTake();
  bool IsLastMoveApplied() const;
  bool IsLensFree() const;
  bool IsContinuous() const;
  bool PdafIs(PDAF::Status status) const { return pdaf_.status == status; }
  bool IsFollower(const sCAFCameraFocusState& other) const;
  bool IsSilent(const sCAFCameraFocusState& channel) const;
  std::uint64_t IndexIf(bool role) const { return role ? state_.channel : 0; }
  std::uint32_t MicrosecondsSince(std::uint64_t time) const;

  FocusShared& shared_;
  sCAFCameraFocusState& state_;
  sCAFCameraFocusState& pair_;
  CAFAFE& driver_;
  FocusHint& hint_;
  CPDAFResult& pdaf_;
  const sCIspCmdVorteChAFFocusNow& focusNow_;
  const FocusInputs& inputs_;
  const sMetaData& meta_;
  sAFMetaData& result_;
  const sAFHostSections host_;
  const std::uint64_t camera_;  // the absolute channel
  const std::uint64_t now_;
  CSensorTuningParam* const tuning_;  // may be null
};

}  // namespace af
