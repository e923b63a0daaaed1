#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "camfirm/bases/PDAFTypes.h"
#include "camfirm/drivers/Algorithm/3A/Focus/ScoreHistory.h"
#include "camfirm/drivers/Algorithm/3A/Focus/StepSize.h"
#include "camfirm/drivers/Algorithm/3A/Focus/WindowSearch.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct _AF_Stat_Elem_Tq10;
struct _FE_3A_Stats_Tq11;
struct _TILE_Stat_Elem;
struct CPDAFResult;
struct sAFMetaData;
struct sCIspMetaDataSharedAF;
struct sCIspMetaDataSharedBlurAFDebug;
struct sCIspMetaDataSharedCBAFDebug;
struct sFEStatsSections;
struct sMetaData;

// The host sees the numbers of these states.
enum eOneShotAFState : std::uint32_t {
  ONE_SHOT_IDLE = 0,
  ONE_SHOT_SCANNING = 1,
  ONE_SHOT_FINAL_MOVE = 2,
  ONE_SHOT_DONE = 3,
  ONE_SHOT_REQUESTED = 4,
  ONE_SHOT_DIRECTION = 5,
};

enum ePeakTrackingAFState : std::uint32_t {
  TRACKING_IDLE = 0,
  TRACKING_START = 1,
  TRACKING_PLAN_REVERSED = 2,
  TRACKING_PLAN_FURTHER = 3,
  TRACKING_PROBING = 4,
  TRACKING_GIVING_UP = 5,
  TRACKING_CLIMB_FROM_PROBES = 6,
  TRACKING_CLIMB_FROM_END = 7,
  TRACKING_CLIMBING = 8,
  TRACKING_LANDING = 9,
  TRACKING_ARRIVED = 10,
  TRACKING_FINISHED = 11,
};

enum eAFPeakTrackingType : std::uint32_t { TRACKING_TYPE_CONTRAST = 0, TRACKING_TYPE_WITH_PDAF = 2 };
enum eAFDirection : std::uint32_t { AF_DIRECTION_ANY = 0, AF_DIRECTION_UP = 1, AF_DIRECTION_DOWN = 2 };

// The variants of a one-shot search. All but the first two need the long history.
struct sOneShotOptions {
  bool multiFilter = false;  // scores and decides with the filter bank
  bool brovix = false;       // scans the whole range, and lets the brovix search decide
  bool adaptive = false;     // adapts its steps instead of walking the list of positions
  bool direction = false;    // an adaptive search first probes for its direction
  bool edgeReject = false;   // also uses the tiles of a face
  bool blurM = false;
  bool hint = false;  // scans in small steps around the hyperfocal position
};

// The variants of peak tracking. The first four need the long history.
struct sPeakTrackingOptions {
  bool filterBank = false;
  bool adaptive = false;
  bool faceTiles = false;
  bool blurMeasure = false;
  bool pdafFocused = false;    // the peak is near: takes smaller steps
  bool useDesignated = false;  // tracks the floating window instead of the weighted score
  bool abort = false;          // goes back to where the lens last settled
  eAFDirection direction = AF_DIRECTION_ANY;
  std::uint32_t speed = 0;  // a row of the speed table; with any of bits 8-11, the low byte is the climb's step
};

// The sections of the host's metadata that focus writes. Each may be absent.
struct sAFHostSections {
  sCIspMetaDataSharedAF* af = nullptr;
  sCIspMetaDataSharedCBAFDebug* cbafDebug = nullptr;
  sCIspMetaDataSharedBlurAFDebug* blurDebug = nullptr;
};

// The contrast focus of one camera. It has no task and no lock, and does not move the lens itself.
//
// For every frame its filter hands over the statistics and has the scores computed. If the frame shows the lens where
// the driver last asked for it, the filter lets one activity take a step: the one-shot search, peak tracking, or a
// move to a position that the host, the other camera or phase detection gave. The activity's Get...MetaData then tells
// where the lens is to go next.
class CAFAFE : public CObject {
 public:
  static constexpr std::int32_t kNoWindow = -1;
  static constexpr std::uint16_t kMatrixMode = 1;  // a focus mode

  CAFAFE(const char* name, CObject* parent);
  using CObject::Info;
  int Info() const override;

  void Reset();       // the host's settings, and then Initialize
  void Initialize();  // every activity and measurement
  // Any length but 0 allocates the long history, and 0 frees it. Returns false if the heap is exhausted.
  bool AllocateAFHistoryBuffers(std::uint32_t length);

  // Settings.
  void SetInitialPosition(std::uint16_t position) { position_ = position; }
  void SetWindowWeight(const std::uint8_t* weights);
  void GetWindowWeight(std::uint8_t* weights) const;
  void SetOneShotJitterWinWeights(const float* a, const float* b, std::uint32_t count);
  // Ignores a count of 0 or above 256.
  void SetSearchPosition(const std::uint8_t* positions, std::uint16_t count);
  void GetSearchPosition(std::uint8_t* positions, std::uint16_t& count) const;
  bool CanSetOneShotSearchPositions() const;
  void SetScanPosition(std::span<const std::uint8_t> positions);  // of the search that has been started
  void SetEarlyOutParam(const sAFEarlyOutParams& params) { earlyOut_ = params; }
  sAFEarlyOutParams GetEarlyOutParam() const { return earlyOut_; }
  void FocusPosOverride(std::uint16_t position) { positionOverride_ = position; }  // above 255: none
  void PeakPredictionEnable(bool on) { peakPrediction_ = on; }
  void FocusModeSet(std::uint16_t mode) { focusMode_ = mode; }
  std::uint16_t FocusModeGet() const { return focusMode_; }
  void SetSlaveWindowID(std::int32_t window) { slaveWindow_ = lastSlaveWindow_ = window; }
  void ResetSlaveWindowID() { slaveWindow_ = kNoWindow; }
  void EnableContinuousFocus(bool on);
  // The table must outlive the driver.
  void SetPeakTrackingSpeedTable(const sFocusPeakTrackingSpeedTable* table) { speedTable_ = table; }

  // The searches over several windows.
  void MatrixModeConfigSet(const sAFMatrixModeConfig& config);
  sAFMatrixModeConfig MatrixModeConfigGet() const { return search_.params; }
  void TensorModeConfigSet(const af::TensorParameters& params, std::span<const std::uint8_t> positions);
  const sAFMatrixModeDebug& MatrixModeDebugGet() const { return search_.debug; }
  std::int32_t MatrixModeWindowIDGet() const { return search_.selectedWindow; }
  void MatrixModeWindowIDReset() { search_.selectedWindow = kNoWindow; }
  void MatrixModeOverrideDefaultPosition(std::int16_t position) { search_.defaultOverride = position; }
  bool MatrixModeUsedOverrideDefaultPosition() const { return search_.fellBack; }
  std::int32_t GetSingleAFRoiType();

  // The frame's inputs. They are read until the next call; the secondary statistics may be null.
  void SetStats(const _FE_3A_Stats_Tq11* primary, const _FE_3A_Stats_Tq11* secondary, const sFEStatsSections& sections);
  void SetBlurMStats(const sBlurMOutput* result) { blurResult_ = result; }
  virtual void ComputeWeightedAFScore(const sAFHostSections& host, const sMetaData& meta, bool newStats, bool afTiles,
                                      bool blurM);

  // The activities. Starting one ends the others.
  // A search over `positions`, of which there are at most 256, leaves those that the host has set alone.
  void SingleAF(bool flash, std::span<const std::uint8_t> positions = {});
  void ProcessSingleAF(sOneShotOptions options, const sMetaData& meta, eAFDirection direction);
  void PeakTrackingAFStart(eAFPeakTrackingType type);
  void ProcessPeakTrackingAF(sPeakTrackingOptions options, const sMetaData& meta);
  void ManualPositionSet(std::uint32_t requestId, std::uint16_t position, bool clearHistories);
  void ProcessManualPosition(bool multiFilter);
  void FollowPositionSet(std::uint16_t position, bool clearHistories);
  void ProcessFollowPosition(bool multiFilter);
  void UpdatePDAF(const CPDAFResult& result);
  void ProcessPDAF(const CPDAFResult& result);
  void ResetPdafState(PDAF::Status status);
  void AbortFocus();

  bool IsOneShotFocusInProcess() const { return oneShot_.state != ONE_SHOT_IDLE; }
  bool IsPeakTrackingFocusInProcess() const { return tracker_.state != TRACKING_IDLE; }
  bool IsPDAFInProcess() const { return IsPdafSteering() && pdaf_.active; }
  // The picture's mean level of green before the ISP's gain, which doesn't raise the scores. 0 if it isn't measured.
  float RawBrightness(const sMetaData& meta) const;
  // Tells whether the picture is less sharp than the last search has found it.
  bool HasSubjectMoved() const;
  bool IsManualPositionInProcess() const { return manual_.state != kMoveIdle; }
  bool IsFollowPositionInProcess() const { return follow_.state != kMoveIdle && follow_.state != kMoveDone; }

  // The results of an activity. GetMetaData, that of the one-shot search, reports its end once and makes it idle.
  // `host` may be null.
  void GetMetaData(sAFMetaData& result, sCIspMetaDataSharedAF* host, bool adaptive, bool direction);
  void GetPeakTrackingMetaData(sAFMetaData& result, sCIspMetaDataSharedAF* host);
  void GetPDAFMetaData(sAFMetaData& result, sCIspMetaDataSharedAF* host);
  void GetManualPositionMetaData(sAFMetaData& result, sCIspMetaDataSharedAF* host);

  // The last scan. `positions` has room for 256.
  void ScanHistoryGet(std::uint32_t* count, std::uint16_t* positions, sCIspAFScoreHistory* history) const;
  void GetScanHistoryMetaData(sCIspMetaDataSharedAF* host) const;
  void GetNewStatsScanHistoryMetaData(const sAFHostSections& host, const sAFMetaData& lastResult,
                                      const sOneShotOptions& options) const;
  void GetAFScanTimes(std::uint64_t* start, std::uint64_t* end, std::uint32_t* durationUs);
  float GetAfMaxScanAngle() const { return scan_.maxAngle; }

 protected:
  static constexpr std::uint32_t kGravitySteps = 65;
  static constexpr std::uint32_t kReportedSteps = 16;
  static constexpr std::uint32_t kChannelMeans = 5;
  static constexpr std::uint16_t kNoPosition = 0xffff;

  // The face window and the floating window of the statistics.
  struct SpecialWindows {
    bool hasSingle = false;
    std::uint16_t single = 0;
    bool hasDesignated = false;
    std::uint16_t designated = 0xffff;
  };

  // What the running or last activity visited.
  struct ScanRecord {
    std::uint32_t stepCount;
    std::uint16_t positions[af::kSteps];
    af::Scores scores[kReportedSteps];
    _sVector3d gravity[kGravitySteps];
    float maxAngle;
  };

  // The progress of one curve towards its early end.
  template <typename T>
  struct PeakWatch {
    T best;
    T previous;
    T threshold;
    std::uint16_t bestStep;
    std::uint8_t fallingSteps;
  };

  struct OneShotScan {
    af::Scores curve[af::kSteps];
    float brightness[af::kSteps];  // the picture's at each step
    PeakWatch<std::uint64_t> weighted;
    PeakWatch<std::uint64_t> filter[af::kFilters];
    PeakWatch<double> sharpness[2];
  };

  struct OneShot {
    eOneShotAFState state = ONE_SHOT_IDLE;
    bool scanning = false;
    bool flash = false;
    int step = -1;  // the one that was measured last
    int nextStep = -1;
    std::array<std::uint16_t, 5> savedWindows = {};
    bool restartedOnce = false;
  };

  // The three probes before an adaptive search.
  struct Jitter {
    enum eStart { kFromLastProbe, kFromLowEnd, kFromHighEnd, kContinue };

    std::uint32_t phase = 0;  // 0 plans the probes; 1 to 3 measure them
    bool ran = false;
    int step = af::StepSize::kInitialStep;
    std::uint16_t duration = af::StepSize::kInitialStep;  // only reported
    int direction = 1;
    std::uint16_t positions[af::kProbes] = {};
    std::uint16_t nextPosition = 0;
    eStart start = kFromLastProbe;
    bool reused = false;  // the probes are the scan's first steps, and the last of them is yet to be judged
  };

  struct Sample {
    af::Scores scores;
    double blur[af::kMeasures];
  };

  struct Tracker {
    static constexpr std::uint32_t kHillMax = kGravitySteps;

    ePeakTrackingAFState state;
    eAFPeakTrackingType type;
    int probeStep;
    int climbStep;
    int step;
    int directClimbStep;  // 0: none
    int direction;
    std::uint8_t replans;
    std::uint8_t reversals;
    std::uint16_t planStart;
    std::uint16_t target;
    bool returnWithoutSaving;
    std::uint32_t climbFrames;
    Sample now;
    Sample previous;
    Sample reference;

    std::uint32_t probeCount;
    int probe;
    std::uint16_t probeTarget;
    std::uint16_t planned[af::kProbes];
    af::Scores probes[af::kProbes];
    Sample highest;
    Sample lowest;

    std::uint32_t hillCount;
    std::uint16_t hillPositions[kHillMax];
    af::Scores hill[kHillMax];
  };

  enum eMoveState : std::uint32_t { kMoveIdle, kMoveSet, kMoveMeasure, kMoveDone };
  struct Move {
    eMoveState state = kMoveIdle;
    std::uint16_t target = 0;
  };

  struct Pdaf {
    static constexpr float kNoEstimate = -1;

    PDAF::Status status = PDAF::Status::kNotAvailable;
    bool active = false;
    float confidence = 0;
    float estimate = 0;
    float filtered = kNoEstimate;
    std::int16_t target = -1;
    std::uint16_t previousPosition = 0;
  };

  void ScoresFinish(sCIspMetaDataSharedAF* host);

  // Inputs.
  const _FE_3A_Stats_Tq11* stats_ = nullptr;
  const _AF_Stat_Elem_Tq10* windowStats_ = nullptr;
  const std::uint8_t* tileStats_ = nullptr;
  std::span<const _TILE_Stat_Elem> pictureStats_;
  const sBlurMOutput* blurResult_ = nullptr;
  SpecialWindows special_;
  std::uint8_t configuredWindows_ = 0;

  std::uint8_t weights_[af::kWindows];
  std::int32_t slaveWindow_ = kNoWindow;
  af::FrameScores frame_;
  float channelMeans_[kChannelMeans][af::kWindows];
  bool normalised_[af::kWindows];  // for the rest of a flash scan, the window's scores are divided by its brightness
  OneShot oneShot_;

 private:
  enum class Undefined { kRises, kFalls };

  bool IsPdafSteering() const;
  bool IsMatrixSearch() const;
  bool decideAFTile4FD(bool enable) const;
  bool decideBlurMDataValid(const sMetaData& meta) const;
  void SetBlurMObjectIdForAf();
  void GravityRecord(std::uint32_t step);
  void MaxAngleRecord(std::uint32_t steps);
  void PositionList(std::uint16_t position);
  void ActivitiesEnd();
  af::Scan ScanOf(af::Positions positions, bool edgeReject) const;
  af::Scores af::FrameScores::*CurveSource() const;
  void ExpectationRaise(af::Scores af::FrameScores::*source);
  void MatrixExpectationSet();
  void Vote(bool blurM, int step, Undefined undefined);
  std::uint16_t BlurPosition(const af::Scan& scan, bool retry);
  bool IsFacePosition(std::uint16_t position) const;
  std::uint16_t FacePosition(const af::Scan& scan);
  std::uint16_t SinglePositionOrAll(std::uint16_t peak, const af::Scan& scan);
  bool IsDoubtful(std::uint16_t position) const;

  // The one-shot search.
  void StartSingleAF();
  void RestartSingleAF(bool flash, const sOneShotOptions& options, std::uint16_t lux);
  void FirstStateChoose(const sOneShotOptions& options, std::uint16_t lux);
  std::array<std::uint16_t, 5> WindowConfiguration() const;
  void FocusObjectRecord();
  bool StepMeasure(const sOneShotOptions& options, const sMetaData& meta);
  bool PeakTrack(const sOneShotOptions& options);
  void StepSizeAdapt(const sOneShotOptions& options, const sMetaData& meta);
  void ScanStartWithoutJitter(const sOneShotOptions& options, const sMetaData& meta);
  void FinalPositionChoose(const sOneShotOptions& options);
  bool IsLightSteady(int firstStep, int lastStep) const;
  bool IsPeakCertain() const;
  std::optional<std::uint16_t> SharpestEnd(af::Positions positions) const;
  std::uint16_t MatrixPosition(const sOneShotOptions& options, const af::Scan& scan);
  std::uint16_t PredictedPosition(const sOneShotOptions& options, const af::Scan& scan);
  std::uint16_t WeightedPeak(const af::Scores* curve, af::Positions positions);
  void NextPositionChoose(const sOneShotOptions& options);
  af::Positions MeasuredPositions() const;
  void UpdateOneShotScanData(std::uint32_t step, const sMetaData& meta, const sOneShotOptions& options);
  void UpdateOneShotBlurMScanData(std::uint32_t step);
  void UpdateScanPrevMeasurement(std::uint32_t step, bool multiFilter);
  void UpdateScanPrevBlurMMeasurement(std::uint32_t step);
  void UpdateWeightedSumModeDataPerFilter();
  template <typename T>
  bool BestUpdate(PeakWatch<T>& watch, T score);
  template <typename T>
  bool HasFallen(PeakWatch<T>& watch, T score);
  bool peakPredictEarlyOut();
  bool peakPredictTensorEarlyOut(bool useFilter3);
  bool peakPredictTensorBlurMEarlyOut();

  // Its direction phase.
  void GetScanDirectionFromFocusCurve(const sMetaData& meta, eAFDirection request, const sOneShotOptions& options);
  void GetScanDirectionFromBlurCurve(const sMetaData& meta, eAFDirection request, const sOneShotOptions& options);
  void JitterPlan(const sMetaData& meta, eAFDirection request, const sOneShotOptions& options);
  void JitterRecord(std::uint32_t probe, const sMetaData& meta, const sOneShotOptions& options);
  void JitterDecide(int position);
  void ScanFromEnd(int direction);
  void InitScanAfterJitter(const sMetaData& meta, const sOneShotOptions& options, bool hint);

  // Peak tracking.
  bool ProcessSinglePeakTrackingAF(const sPeakTrackingOptions& options, const sMetaData& meta);
  int TableStep(const sPeakTrackingOptions& options, const sMetaData& meta, std::uint32_t speed, int column) const;
  int LimitedStep(const sPeakTrackingOptions& options, const sMetaData& meta, int step, int column) const;
  void TrackingBegin(const sPeakTrackingOptions& options, const sMetaData& meta);
  void ProbesPlan(const sPeakTrackingOptions& options, const sMetaData& meta);
  void ProbeRecord(const sPeakTrackingOptions& options);
  void ProbeJudge(const sPeakTrackingOptions& options);
  void ClimbBegin(const sPeakTrackingOptions& options, const sMetaData& meta);
  void ClimbStepAdapt(const sPeakTrackingOptions& options);
  void HillAppend(const sPeakTrackingOptions& options);
  void Climb(const sPeakTrackingOptions& options);
  bool IsPeakPassed(const sPeakTrackingOptions& options);
  void CheckForPeakTrackingLimits(const sPeakTrackingOptions& options, int next);
  std::uint16_t HillPeak(const sPeakTrackingOptions& options);
  void LandingBegin(std::uint16_t target, ePeakTrackingAFState state);
  void Land();

  void MoveBegin(Move& move, std::uint16_t position, bool clearHistories);
  void MoveProcess(Move& move, bool multiFilter, eMoveState last);
  void PositionScoreRecord(const af::Scores& scores, bool multiFilter, std::uint16_t position);

  void GetMetaDataCommon(sAFMetaData& result, sCIspMetaDataSharedAF* host, std::uint16_t reportedPosition);
  void MoveReport(sAFMetaData& result, std::uint16_t target, bool finished) const;
  void MotionClassReport(sAFMetaData& result) const;
  std::uint32_t ActivityCode(bool pdafContinuous) const;
  void CbafDebugFill(sCIspMetaDataSharedCBAFDebug& debug, const sAFMetaData& lastResult,
                     const sOneShotOptions& options) const;
  void CbafHistoriesFill(sCIspMetaDataSharedCBAFDebug& debug, bool tiles) const;
  void BlurDebugFill(sCIspMetaDataSharedBlurAFDebug& debug) const;

  // Settings.
  std::uint16_t searchPositions_[af::kSteps] = {};
  std::uint16_t searchCount_ = 0;
  std::uint16_t plannedPositions_[af::kSteps] = {};  // the running search's own
  std::uint16_t scanPositions_[af::kSteps] = {};     // the same, but an adaptive search overwrites them
  std::uint16_t scanCount_ = 0;
  sAFEarlyOutParams earlyOut_;
  float jitterWeights_[2][af::kWindows];
  bool peakPrediction_ = false;
  std::uint16_t positionOverride_ = kNoPosition;
  std::uint16_t focusMode_ = 0;
  std::int32_t lastSlaveWindow_ = kNoWindow;
  bool continuousFocus_ = false;
  const sFocusPeakTrackingSpeedTable* speedTable_;

  std::uint16_t position_ = 0;  // where the driver wants the lens
  Sample settled_;              // what was measured where the last activity ended
  std::uint16_t settledPosition_ = 0;
  struct {
    af::Scores af::FrameScores::*source = &af::FrameScores::whole;
    std::uint64_t score = 0;
  } expected_;  // where the last search has left the lens
  std::uint64_t scanStartTime_ = 0;
  std::uint64_t scanEndTime_ = 0;
  std::uint32_t scanDurationUs_ = 0;
  std::uint32_t blurObject_ = af::kWholeFrameObject;
  struct {
    std::uint16_t window, width, height;
  } focusObject_ = {};  // the face on which the last search began
  std::uint32_t activity_ = 0;
  std::uint32_t previousActivity_ = 0;

  ScanRecord scan_;
  af::ScoreHistory history_{frame_};
  af::WindowSearch search_;
  af::StepSize steps_;
  af::DirectionVote vote_;
  OneShotScan curves_;
  Jitter jitter_;
  Tracker tracker_;
  Move manual_;
  Move follow_;
  std::uint32_t manualRequestId_;
  std::uint32_t manualRequestEcho_;
  Pdaf pdaf_;
  std::uint64_t weightedCurve_[af::kSteps];  // a work area
};
