#pragma once

#include "camfirm/bases/CAEBase.h"
#include "camfirm/drivers/Algorithm/3A/AEParams.h"
#include "camfirm/service/RoiRecords.h"

struct sCAERec;
struct sCFSMElem;
struct sFEStatsSections;
namespace AE {
struct BracketRequest;
struct CommandRow;
}  // namespace AE

// The channels that one exposure filter serves.
enum eAEMultiChUseCase : std::uint32_t {
  AE_USECASE_SINGLE = 0,
  AE_USECASE_FRONT_IR = 1,
  AE_USECASE_FRONT_RGB = 2,
  AE_USECASE_REAR = 3,
  AE_USECASE_REAR_PAIR = 4,
  AE_USECASE_REAR_FOUR = 5,
};

// What needs automatic exposure for itself.
enum eAESequence : std::uint8_t { AE_SEQUENCE_FLASH, AE_SEQUENCE_BRACKETS };

// Auto-exposure for a group of channels. Each frame's statistics become an event of the channel's state machine, whose
// action runs the algorithm (CAEAFE) and sends capture one result.
//
// A result that changes the exposure takes the channel's next sequence number. Capture echoes that number in the frame
// on which the change takes effect. Flash, brackets and suspension wait for the echo before each of their steps.
class CAEVorte : public CAEBase {
 public:
  static constexpr std::uint32_t kChannelsMax = 6;

  // An unknown use case is a programming error.
  CAEVorte(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase);
  ~CAEVorte() override;
  using CObject::Info;
  int Info() const override;
  int DbgLevelSet(int level) override;

  static bool SetupChannelUseCase(std::uint64_t channel, eAEMultiChUseCase useCase);
  bool ChannelInMF(std::uint64_t channel) const override;

  void Stopped() override;
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

  // Further commands, sent like those of CAEBase (CAEVorteFrontEnd.cpp).
  int DynamicSceneMeteringConfigSet(std::uint64_t channel, const sCAESceneDynamicMeteringParams* params, bool now);
  int DynamicSceneMeteringStart(std::uint64_t channel, bool now);
  int DynamicSceneMeteringStop(std::uint64_t channel, bool now);
  int TileWeightsSet(std::uint64_t channel, std::uint32_t columns, std::uint32_t rows, const std::uint8_t* weights,
                     bool now);
  int WindowWeightSet(std::uint64_t channel, const std::uint8_t (&weights)[4], bool now);
  int MeteringModeSet(std::uint64_t channel, MeteringMode mode, bool now);
  // Takes at most two of the photometer's `count` entries.
  int FlickerFreqSet(std::uint64_t channel, eAEPhotometerDataStatus status, std::uint16_t count,
                     const std::uint32_t* frequencies, const std::uint16_t* wordsA, const std::uint16_t* wordsB,
                     bool now, bool useAsOverride);
  int MaxFrameRateGainLimitSet(std::uint64_t channel, std::uint32_t gain, bool now);
  int MaxFrameRateGainLimitGet(std::uint64_t channel, std::uint32_t* gain);
  int TilesMatrixMetaDataEnable(std::uint64_t channel, std::uint32_t on);
  int BinningGainLuxThresholdSet(std::uint64_t channel, std::uint32_t first, std::uint32_t second);
  int PseudoYWeightSet(std::uint64_t channel, std::uint16_t red, std::uint16_t green, std::uint16_t blue);
  int FDMeteringConfigSet(std::uint64_t channel, const sCAEFDExposureParameters* params);  // Does not wait.
  int FDMeteringConfigGet(std::uint64_t channel, sCAEFDExposureParameters* params);
  int GainConvergenceNormalizationSet(std::uint64_t channel, std::uint8_t on);
  int GainConvergenceNormalizationGet(std::uint64_t channel, std::uint8_t* on);
  int ContextSwitchTransitionPointSet(std::uint64_t channel, std::uint32_t point);
  int SequenceAllowedGet(std::uint64_t channel, eAESequence sequence, bool* allowed);
  // For a flash that ends before exposure has seen a frame of it.
  int FlashCancel(std::uint64_t channel);
  // Changes one part of the exposure that is locked.
  int ManualExposurePartSet(std::uint64_t channel, eAEManualPart part, std::uint32_t value);
  // Takes the place of the exposure that is locked, and lights its frames.
  int ManualExposureProjectorSet(std::uint64_t channel, const CAEManualExposureGainSet& manual);
  // No frames come during a pause, so nothing waits for one.
  int PauseSet(std::uint64_t channel, bool on);
  virtual int MaxDGSet(std::uint64_t channel, std::uint32_t gain);
  virtual int AeBodyDetectionSet(std::uint64_t channel, std::uint8_t on);
  virtual int FlickerDetectionTuningParamsConfigure(std::uint64_t channel, const sAntiFlickerTuningParamters* params);

 protected:
  // After so many others, a processed frame, or one that shows the last update, is waited for no longer.
  static constexpr std::uint32_t kSkippedFramesMax = 60;

  enum class Run {
    kNormally,
    kNever,  // The result only reports the frame.
    kEvenIfSuspended,
    kInThisContext,  // The same, without switching the sensor's context.
  };

  sCAERec* Record(std::uint64_t channel) const { return channel < kChannelsMax ? records_[channel] : nullptr; }

  // What the IR camera's filter replaces.
  virtual const AE::CommandRow* CommandFind(std::int32_t code) const;
  virtual bool RequestOutputBuffer(sCAERec& rec);
  virtual bool RunProcess(sCAERec& rec, Run run);  // Decides whether the algorithm runs on the frame.
  virtual void ProcessFDInput(sCAERec& rec);
  virtual void CounterReset(sCAERec& rec);
  virtual void ProcessRepeatSequence(sCAERec&) {}
  virtual void PostExposureControlProcess(sCAERec&, bool /*skipped*/) {}
  virtual void PreExposureControlProcess(sCAERec&) {}
  virtual void OperationModeTake(sCAERec& rec, std::uint32_t mode);  // The host's.

  bool OutputBufferGet(sCAERec& rec, std::uint32_t bytes);
  void OutputPost(sCAERec& rec);
  void ReportWithoutUpdate(sCAERec& rec);
  void ChannelReset(sCAERec& rec);
  void PauseTake(sCAERec& rec, bool paused);
  bool MayStartSequence(const sCAERec& rec, eAESequence sequence) const;

 private:
  struct Actions;
  struct Handlers;

  // The tokens of deferred answers; the channel is added.
  static constexpr std::uint32_t kSuspendToken = 0x100;
  static constexpr std::uint32_t kConvergeToken = 0x200;

  static const sCFSMElem m_staAEFSMDefinition[];

  void ChannelCreate(std::uint8_t channel);
  void ChannelCleanUp(sCAERec& rec);
  void SequenceEnd(sCAERec& rec);
  void FrameTake(sCAERec& rec, std::span<CBuffer*> buffers, const void* context);
  void EchoAwait(sCAERec& rec);
  static void UpdatesForget(sCAERec& rec);

  // One frame (CAEVorteProcess.cpp).
  bool Process(sCAERec& rec, Run run);  // Returns false if the algorithm has not run.
  void EstimateSceneBrightness(sCAERec& rec);
  void AppliedUpdateTake(sCAERec& rec);
  static void LeadTake(sCAERec& rec);
  bool IsReady(const sCAERec& rec);
  void SequencesWatch(sCAERec& rec);
  void FrameSkip(sCAERec& rec);
  void AlgorithmRun(sCAERec& rec, Run run);

  // Flash and convergence (CAEVorteFSM.cpp).
  void SceneSave(sCAERec& rec);
  void PreflashStart(sCAERec& rec, bool first);
  void ProcessPreflash(sCAERec& rec);
  void MainFlashSend(sCAERec& rec);
  void Restore(sCAERec& rec, bool flashOff);
  void ConvergeAndSave(sCAERec& rec, bool inOneFrame);
  void FlashBiasRestore(sCAERec& rec);
  void FlashForgo(sCAERec& rec);
  void ForceToStable(sCAERec& rec);

  // Brackets (CAEVorteBrackets.cpp).
  bool MayStartBrackets(const sCAERec& rec, std::uint32_t count, std::uint32_t channels = 1) const;
  void BracketingInit(sCAERec& rec);
  void ProcessBracketing(sCAERec& rec);
  bool BracketsBuild(sCAERec& rec);
  bool MultiChannelBracketsBuild(sCAERec& rec, const AE::BracketRequest& request);

  // Suspension (CAEVorteSuspend.cpp).
  bool IsToBeHeld(const sCAERec& rec) const;
  bool AwaitsHold(const sCAERec& rec) const;
  void HoldFollow(sCAERec& rec, bool isOnFrame);
  void HoldBegin(sCAERec& rec);
  bool HeldExposureSend(sCAERec& rec);
  static void HeldExposureRestored(sCAERec& rec);
  static void BiasApply(sCAERec& rec, std::uint32_t bias);
  void CmdSuspendAutoResume(std::uint64_t master, std::uint64_t slave);
  void AutoResumeRelease(std::uint8_t channels, bool savesMaster);

  // The cameras of a session (CAEVorteMatching.cpp).
  template <typename Visit>
  void ForEachPartner(const sCAERec& rec, Visit visit) const;
  void SensorConfigure(sCAERec& rec, const sEITParams& params);
  void ExposureScaleSet(sCAERec& rec, std::uint32_t scale);
  void FocalLengthFollow(sCAERec& rec);
  void ProcessMatchingSlave(sCAERec& rec);
  void ProcessMatchingSlaveBracketing(sCAERec& rec, std::uint32_t mode);
  void ProcessMatchingLegacyBracketing(sCAERec& rec);
  void ProcessMatchingMultiChBracketing(sCAERec& rec);

  const eAEMultiChUseCase useCase_;
  sCAERec* records_[kChannelsMax] = {};  // Null for the channels of other filters.
  std::uint8_t autoResumeMask_ = 0;      // The slaves for whose start the master's exposure is held.
  std::uint8_t autoResumeMaster_ = 0;
  std::uint32_t latestSyncTag_ = 0;
  sCIOObjectCmd faceConfigCommands_[kChannelsMax];
  _sROIInfoNode faceNode_;
};
