#pragma once

#include <cstdint>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/drivers/Algorithm/3A/AEState.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct sCIspMetaDataSharedAE;
struct sFlashMetaData;

// The head of a record that no producer fills yet.
struct sCIspMetaDataSharedCTMStats {
  std::uint16_t reserved[3];
  std::uint16_t isMainFlash;
};

namespace AE {

struct TableSplitOptions {
  static constexpr int kSifrByEIT = -1;

  bool noFrameLimit = false;
  bool noEITClamp = false;
  std::uint32_t frameSize = 0;  // The shortest frame; 0 means the nominal one.
  float sifrRatio = 0;          // 0 means the stream's.
  int sifrMode = kSifrByEIT;    // Any other value is taken as `sifrOn`.
};

// Which brackets to build, around which EIT, and where they go.
struct BracketRequest {
  std::uint32_t Count() const { return end - first; }

  std::uint64_t baseEIT;
  std::uint8_t first;  // The window [first, end) of the sequence, which must lie within kAEBracketsMax.
  std::uint8_t end;
  const sMetaData& meta;
  sAEMetaDataExt& out;
  sCIspMetaDataSharedAE* hostAE;  // May be null.
  float partnerScale = 1;         // The EIT that the paired camera needs for the same brightness, over this one's.
};

}  // namespace AE

// The exposure algorithm of one camera. It steers the EIT (effective integration time: the integration time in ticks of
// the sensor's clock multiplied by all gains) until the measured brightness meets a target, and splits that EIT into
// time, gains and frame size. Gains are 8.8 fixed point.
//
// For each frame its filter calls SetCurrentEITUpdateParam with the frame's own exposure, then SetStats, Process,
// GetMetaData and ReleaseStats. All calls come from the filter's task, so nothing is locked. Nothing is allocated after
// construction. An operation that returns kFailed has changed nothing.
class CAEAFE : public CObject {
 public:
  CAEAFE(const char* name, CObject* parent);
  ~CAEAFE() override;
  using CObject::Info;
  int Info() const override;

  // Life cycle and properties (CAEAFE.cpp).
  virtual void Initialize();
  void Reset();
  int Configure();  // Recomputes the limits after a change of the frame's size.
  virtual int PropertyWrite(std::uint32_t id, std::uint32_t value);
  virtual int PropertyRead(std::uint32_t id, std::uint32_t* value);
  void StoreFlickerMetaData(eAEPhotometerDataStatus status, std::uint16_t count, const std::uint32_t* frequencies,
                            const std::uint16_t* wordsA, const std::uint16_t* wordsB);
  void SetExposureRatio(HDRexposureAdjustmentMode mode, std::uint16_t ratio);
  void SetOperationMode(std::uint32_t mode);  // Also takes the current EIT as the locked one.

  // Decides the next exposure and leaves it in `eitUpdate` (CAEAFEProcess.cpp). SetStats must precede it.
  void Process(std::uint32_t flickerFreqRequest, const sMetaData* meta, const std::uint16_t* thumbnail,
               std::uint32_t thumbnailChannels, bool keepExposure, bool noContextSwitch);

  // The EIT to aim at (CAEAFETarget.cpp).
  std::uint32_t CalculateTargetGain(std::uint32_t current, std::uint32_t aim, std::uint8_t speedL2S,
                                    std::uint8_t speedS2L, bool normalise) const;
  std::uint64_t EVMinuAdjustment(std::uint64_t eit, std::uint32_t& gain, bool fast);
  std::uint64_t UBTargetEIT(std::uint8_t channel, std::int16_t ev, std::uint8_t mode, std::uint64_t baseEIT);

  // The sensor's contexts (CAEAFEContexts.cpp). A context that does not exist gives kFailed or null.
  int SetEITBoundaries(eContextSwitchConfiguration context, const sEITParams* params);
  const sEITParams* GetEITBoundaries(eContextSwitchConfiguration context) const;
  int UpdateEITBoundaries(eContextSwitchConfiguration context);
  void ConfigureContextSwitch(eContextSwitchMode mode);
  void SetContextSwitchTransitionPoint(std::uint32_t point) { contextSwitch.csTransitionPoint = point; }
  void SetBinningGainLuxThreshold(std::uint32_t first, std::uint32_t second);
  std::uint64_t AdjustTargetEIT(std::uint64_t eit, bool noContextSwitch);

  // The split by regions, and the frame size (CAEAFESplit.cpp). A `frameSize` of 0 means the nominal one.
  virtual int InitExposureModeRanges(EITModeRanges* ranges);
  virtual void SetParamsToMeetTargetEIT(std::uint64_t eit, EITUpdateParams* update, std::uint32_t frameSize);
  virtual void SplitFrozen(std::uint64_t eit);
  void FrozenExposureApply(const sMetaData& meta, std::uint64_t baseEIT, std::uint32_t context);
  void SetParamsToMeetTargetEITPrimary(std::uint64_t eit, EITUpdateParams* update);
  void SetSifrParam(EITUpdateParams* update, float ratio) const;
  void ComputeFrameSize(EITUpdateParams* update, std::uint32_t frameSize, bool noFrameLimit) const;
  void AdjustExposureToBlank(EITUpdateParams* update) const;
  static std::uint64_t ComputeEIT(const EITUpdateParams* update, std::uint32_t evMinusGain);

  // The split by tables (CAEAFETables.cpp). Without a loaded table the split is by regions.
  // Setting fails for an unknown type and for a host table that is empty or has more than 16 entries.
  virtual int ExposureGainTableSet(std::uint64_t camera, eCAETableType type, std::uint16_t count,
                                   const sCAEExpGainEntry* entries, std::uint8_t source);
  int ExposureGainTableGet(eCAETableType type, std::uint16_t* count, sCAEExpGainEntry* entries,
                           std::uint8_t* source) const;
  // A limit of 0 is none; a frequency of 0 is the channel's.
  void LookUpExposureParamsFromTable(std::uint64_t eit, const sExposureGainLUTEntry* table, std::uint64_t count,
                                     std::uint32_t* time, std::uint16_t* gain, std::uint64_t maxTime,
                                     std::uint32_t minTime, std::uint32_t flickerFreq) const;
  void SetParamsToMeetTargetEIT(std::uint64_t eit, eCAETableType type, EITUpdateParams* update,
                                const AE::TableSplitOptions& how = {});
  std::uint64_t DetermineSifrTurnoffEIT(eCAETableType type, float ratio) const;

  // Metering (CAEAFEMetering.cpp).
  virtual void EstimateCurrentBrightness();
  std::uint32_t EstimateCurrentBrightness(const _TILE_Stat_Elem* tiles);
  void CalculateAverageBrightness(float& mean, float& p25, float& p75) const;
  void RankWindows(const AE::TileMatrix& values, AE::TileMatrix& ranks) const;
  std::uint32_t ComputedWeightedSum(const AE::TileMatrix& values, const AE::TileMatrix& weights);
  void AdjustTileWeightingMatrix(std::uint16_t statsHeight, std::uint16_t statsWidth, std::uint16_t cropHeight,
                                 std::uint16_t cropWidth);
  std::uint32_t SceneAE();
  void SetSceneDynamicMeteringParams(const sCAESceneDynamicMeteringParams* params);
  void StartSceneDynamicMetering() { SetMeteringMode(kMeteringScene); }
  void StopSceneDynamicMetering() { SetMeteringMode(kMeteringWeighted); }
  void EstimateBrightnessForCS(std::uint64_t eit);
  float EstimateLuxLevel(float brightness, std::uint16_t binning, std::uint64_t eit) const;
  static std::uint32_t IIRFilterBrightness(std::uint32_t sample, std::uint32_t previous, std::uint8_t speed);
  void CalculateFlashLTMAdjustment();

  // A frame's inputs and results (CAEAFEMetaData.cpp). Null statistics, which have no sections, or a grid beyond
  // 32 x 16 tiles count as no tiles.
  void SetStats(const sMetaData* meta, const _FE_3A_Stats_Tq11* stats, const sFEStatsSections& sections,
                const std::uint16_t* thumbnail, std::uint32_t thumbnailChannels);
  void ReleaseStats();  // Forgets the frame's buffers.
  // Reports `eitUpdate`, which counts as sent from then on. `hostAE` and `ctm` may be null.
  virtual void GetMetaData(const sMetaData* meta, sAEMetaData* out, sCIspMetaDataSharedAE* hostAE,
                           const sFlashMetaData* unused, const sCIspMetaDataSharedCTMStats* ctm);
  void GetHostMetaData(const sMetaData* meta, sCIspMetaDataSharedAE* hostAE) const;
  virtual void GetIntermediateGain(const sMetaData* meta, sAEMetaData* out);

  // Exposures from outside the control loop (CAEAFEManual.cpp).
  void SetManualMode(eAEManualMode mode);
  void SetIntegrationTime(std::uint32_t microseconds, bool updateEit);
  void SetGain(std::uint16_t gain);
  void SetInitialEIT(std::uint32_t eit);
  void SetCurrentEITUpdateParam(const sAEMetaData* applied);
  void GetMetaDataExpBias(const sMetaData* meta, std::uint64_t baseEIT, sAEMetaDataExt* out,
                          sCIspMetaDataSharedAE* hostAE, const sCIspMetaDataSharedCTMStats* ctm, bool apply);
  void GetMetaDataExpParts(const sMetaData* meta, std::uint64_t baseEIT, sAEMetaDataExt* out,
                           const CAEManualExposureGainSet& manual, sCIspMetaDataSharedAE* hostAE);
  // Writes the frame rate back into `request` after limiting it to the sensor's range.
  virtual void GetMetaDataExpManual(const sMetaData* meta, sAEMetaDataExt* out, CAEManualExposureGainSet* request,
                                    sCIspMetaDataSharedAE* hostAE, const sCIspMetaDataSharedCTMStats* ctm,
                                    const SensorConfigParams* sensor);

  // Limits (CAEAFEParams.cpp).
  void SetGainCap(const std::uint32_t* gain);
  void GetGainCap(std::uint32_t* gain) const { *gain = limits.maxHighAGC; }
  void SetGainCapMin(std::uint64_t unused, const std::uint32_t* gain);
  void GetGainCapMin(std::uint32_t* gain) const { *gain = limits.minAG; }
  void SetMaxGainCapInIntegration(const std::uint32_t* gain);
  void SetMinEITwGainCapInMicroSec(const std::uint32_t* microseconds);
  void SetMaxFrameRateGainLimit(const std::uint32_t* gain);
  void GetMaxFrameRateGainLimit(std::uint32_t* gain) const { *gain = limits.maxAGC; }
  void SetAGCs(std::uint32_t maxAGC, std::uint32_t maxHighAGC);
  void GetAGC(std::uint32_t* gain) const { *gain = eitUpdate.analogGain; }
  void SetMaxIntegrationTime(const std::uint32_t* microseconds);
  void GetMaxIntegrationTime(std::uint32_t* microseconds) const;
  void SetMinimumEIT(std::uint32_t eit) { limits.minEIT = eit; }
  void SetVirtualFrameSize(std::uint32_t width, std::uint32_t height, std::uint32_t maxHeight, std::uint32_t clockHz);
  void SetVirtualFrameOffsets(std::uint32_t first, std::uint32_t second);
  void SetSensorBlanking(std::uint32_t marginLines, std::uint32_t blankLines);
  void SetFlickerDetectionData(std::uint32_t frequency, std::uint32_t clockHz);
  void EVMinusMinMaxSet(std::uint16_t lowerUs, std::uint16_t upperUs) { evMinus.evMinusLimits = {lowerUs, upperUs}; }
  void EVMinusMinMaxGet(std::uint16_t& lowerUs, std::uint16_t& upperUs) const;
  void GetControlParam(sAEControlParam* answer) const;

  // Target and convergence.
  void SetTargetBrightness(std::uint32_t brightness);
  void GetTargetBrightness(std::uint32_t* brightness) const { *brightness = target.inputTargetBrightness; }
  void SetExposureBias(std::uint16_t bias, std::uint32_t request, bool relative);
  void SetExposureBiasInternal(std::uint16_t bias, std::uint32_t request, bool relative);
  void GetExposureBias(std::uint16_t* bias) const { *bias = static_cast<std::uint16_t>(target.hostExposureBias); }
  void SetStabilityToUnstable(const std::uint32_t* range);  // Sets both ranges.
  void GetStabilityToUnstable(std::uint32_t* range) const { *range = convergence.stableRangeGoOut; }
  void SetStabilityToStable(const std::uint32_t* range) { convergence.stableRangeGoIn = *range; }
  void GetStabilityToStable(std::uint32_t* range) const { *range = convergence.stableRangeGoIn; }
  // True if the exposure has settled or can't go further.
  bool HasConverged() const { return convergence.isStable || convergence.convergingDown || convergence.convergingUp; }
  void GetStability(bool& stable, bool& down, bool& up) const;
  void SetOneFrameAEEnable(bool on) { options.oneFrameAEEnable = on; }
  void SetGainConvergenceNormalization(std::uint8_t on) { convergence.frameTimeGainNorm = on != 0; }
  void GetGainConvergenceNormalization(std::uint8_t* on) const { *on = convergence.frameTimeGainNorm; }
  void SetPreFrame(const std::uint32_t* unused);
  void GetPreFrame(std::uint32_t* unused);

  // Metering's settings.
  int SetTileWeights(std::uint32_t columns, std::uint32_t rows, const std::uint8_t* weights);  // At most 32 x 16.
  void SetOutlierClipCount(const std::uint32_t* count) { metering.outlierClipCnt = *count; }
  void GetOutlierClipCount(std::uint32_t* count) const { *count = metering.outlierClipCnt; }
  void SetLuxCalcParams(const sLuxCalcParams* params);
  void SetMeteringMode(MeteringMode mode);
  void EnableTilesMatrixMetaData(std::uint32_t on) { metering.tilesMatrixMetaDataEnable = on != 0; }
  void SetPseudoYWeight(std::uint16_t red, std::uint16_t green, std::uint16_t blue);
  void SetPreSceneBrightness(std::uint32_t brightness);
  void StageDetectEnableSet(bool on) { face.stageDetectEnable = on; }
  void StageDetectEnableGet(bool* on) const { *on = face.stageDetectEnable; }

  // Face metering (CAEAFEFaces.cpp). `faces` holds as many faces as `descr` says, up to 10.
  virtual void SetFaceData(const sCIspFDProcDescr* descr, const sCIspFDProcFaceDescr* faces,
                           sCIspMetaDataSharedAE* hostAE);
  void SetFDMeteringParams(const sCAEFDExposureParameters* params);
  void GetFDMeteringParams(sCAEFDExposureParameters* params) const;
  void SetFdaeWeightMultiplier(int sixteenths) { face.fdWeightMultiplierHost = static_cast<float>(sixteenths) / 16; }
  // Writes the metered brightness and returns the target for it.
  virtual std::uint32_t fdAE(bool noClamp, std::uint32_t* brightness, std::uint32_t targetBrightness);

  // Saved states (CAEAFESavedStates.cpp).
  void StoreAEParams(sFlashAEParams* saved) const;
  void StoreAEParamsAmbient();
  void StoreAEParamsWithPreflash() { StoreAEParams(&flash.preflashParams); }
  void StoreAEParamsWithFlashOff();  // Starts a flash sequence.
  void RestoreAEParams(const sFlashAEParams* saved);
  // Ends a flash sequence. Without `saved` the exposure returns to the ambient state.
  void RestoreFlashOffAEParams(const sMetaData* meta, sAEMetaDataExt* out, sCIspMetaDataSharedAE* hostAE,
                               const sFlashAEParams* saved, const sFlashMetaData* flashMeta);
  // Ends one that hasn't changed the exposure, or whose exposure someone else restores. `before` has the frame's
  // limits.
  void EndFlashSequence(const sFlashAEParams& before);

  // The main flash (CAEAFEFlash.cpp).
  void SetMainFlashParamsSet(const sAEMainFlashParams* params);
  void GetMainFlashParams(sAEMainFlashParams* params) const { *params = flash.params; }
  void SetManualFlashExposure(const sAEFlashManualExposure* exposure) { flash.manual = *exposure; }
  void SetSlowSyncFlash(bool on) { flash.slowSyncFlash = on; }
  void GetSlowSyncFlash(bool* on) const { *on = flash.slowSyncFlash; }
  void GetMainFlashBrightnessInfo(std::uint32_t& predicted, std::uint32_t& delta) const;
  void AdjustParamsForMainFlash(sAEMetaData* out);
  void AdjustEITParams(sAEMetaData* out, std::uint32_t ratio);  // Scales the preflash's exposure by an 8.8 ratio.
  void ManualFlashExposureOverride(sAEMetaData* out);
  void AddRestoreParamsForMainFlash(sAEMetaDataExt* out, const sFlashAEParams* saved) const;

  // Predicts the main flash from the first preflash (CAEAFEPreflash.cpp).
  void GetBrightnessDiff(std::uint32_t mainFlashRatio, std::uint16_t mainFlashScale, bool firstPreflash,
                         std::uint32_t configWord);
  float LuxUnder(const sFlashAEParams& state, std::uint32_t brightness) const;  // With a saved state's exposure.

  // Brackets (CAEAFEBrackets.cpp). Each GetMetaData... leaves `eitUpdate` at the last bracket that it has built.
  void SetBracketingConstraints(std::uint32_t maxExposureMs, std::int16_t gainCap);  // 0 is no limit.
  void RestoreBracketingConstraints();
  virtual void SetUpBktEitUpdateParam(std::uint32_t exposure, std::uint32_t frameSize, std::uint16_t gain,
                                      std::uint8_t index, std::uint8_t count, std::uint64_t baseEIT);
  virtual void GetMetaDataBracketing(const AE::BracketRequest& request, const sAEBracketingParams& params);
  void GetMetaDataRGBIRBracketing(const AE::BracketRequest& request, const sAEBracketingParams& params);
  virtual void AdjustBracketingVsizeForFocus(const AE::BracketRequest& request, const sAEBracketingParams& params);

  // Unified brackets (CAEAFEUnifiedBrackets.cpp).
  virtual void GetMetaDataUnifiedBracketing(const AE::BracketRequest& request,
                                            const sAEUnifiedBracketingParams& params);
  // Builds the block `slot`.
  virtual void GetMetaDataMultiChUnifiedBracketing(const AE::BracketRequest& request,
                                                   const sAEMultiChUnifiedBracketingParams& params, std::uint32_t slot);
  static void MultiChBracketingSetFrameTime(sAEMetaDataExt* out);

  std::uint64_t currentEIT() const { return eitUpdate.eit; }
  std::uint64_t prevEIT() const { return eitUpdate.prevEit; }  // At the start of the frame.

  // The filter's commands read and write the state directly.
  EITUpdateParams eitUpdate = {};
  sEITParams eitParams[kContexts];
  AE::Limits limits;
  AE::Flicker flicker;
  AE::Target target;
  AE::Convergence convergence;
  AE::Updates updates;
  AE::Split split;
  AE::Sifr sifr;
  AE::EVMinus evMinus;
  AE::ContextSwitch contextSwitch;
  AE::Metering metering;
  AE::Frame frame;
  AE::Tables tables;
  AE::Options options;
  AE::Bracket bracket;
  AE::Flash flash;
  AE::SlowSync slowSync;  // Initialize leaves it alone.
  AE::Face face;

 protected:
  // An EIT for the sensor, and the EV-minus gain that completes it.
  struct Candidate {
    std::uint64_t eit;
    std::uint32_t evMinusGain;
  };
  struct Candidates {
    Candidate primary;    // The step for a change of time.
    Candidate secondary;  // The step for a change of gain.
    Candidate full;
  };

  int RebuildRanges() { return InitExposureModeRanges(&limits.modeRanges); }
  int FollowNewLimits();
  void SetClock(std::uint32_t hertz);
  std::uint64_t TicksOf(std::uint64_t microseconds) const;
  std::uint32_t MicrosecondsOf(std::uint64_t ticks) const;
  AE::FlickerGrid FlickerGridAt(std::uint32_t frequency) const;
  void UpdateFlickerPeriod();
  std::uint32_t UsableFlickerFreq(std::uint32_t frequency) const;
  void SetExposureTimeLimit(std::uint32_t microseconds);
  int RefuseProperty(std::uint32_t id) const;
  void NoteFrame(const sMetaData& meta);

  void FollowCrop(const sMetaData& meta);
  void ChooseConvergenceFrames(const sMetaData& meta);
  void FollowSifr();
  void FollowFlicker(std::uint32_t request);
  Candidates Plan(const sMetaData& meta, std::uint64_t appliedEIT, bool noContextSwitch);
  std::uint64_t WithinLockedRange(std::uint64_t eit) const;
  // What the exposure keeps at its target.
  virtual std::uint32_t ControlledBrightness() const { return metering.curSceneBrightnessEstimate; }
  bool IsInBand() const;
  void FollowLockedEIT();
  bool SendsEveryFrame() const { return options.oneFrameAEEnable && !flash.preflashMetering; }
  void SplitForStream(std::uint64_t eit, EITUpdateParams& update);
  Candidate ChooseAndSplit(const Candidates& candidates, const EITUpdateParams& reference, EITUpdateParams& update);
  void FlagTableSplit(const EITUpdateParams& reference, EITUpdateParams& update);
  bool MayRelease(const EITUpdateParams& update, std::uint16_t frameCounter) const;
  void Adjust(const sMetaData& meta, Candidates candidates, const EITUpdateParams& reference);
  void WatchForStall(const sMetaData& meta);
  void EstimateMotion();

  std::uint32_t BiasedTarget();
  std::uint64_t MeteredEIT(std::uint64_t baseEIT, bool withBiasStep);
  std::uint64_t Usable(std::uint64_t eit) const;

  bool FollowContext(std::uint32_t context);
  std::uint64_t AdjustBinning(std::uint64_t eit);
  std::uint64_t AdjustInNormalContext(std::uint64_t eit);
  std::uint64_t AdjustInLowLightContext(std::uint64_t eit);
  std::uint32_t ContextBinningRatio() const;
  std::uint32_t ContextGainRatio() const;
  void SettleAfterSwitch(AE::ContextSwitch::eState settled);
  void SwitchContext(eContextSwitchConfiguration context);
  void UseLowLightTargets();
  void RestoreNormalTargets();

  bool SameExposures(const EITUpdateParams& a, const EITUpdateParams& b) const;
  void FlagUpdate(const EITUpdateParams& reference, EITUpdateParams& update);
  void DecideSifr(std::uint64_t eit, EITUpdateParams& update) const;
  void FitSecondExposure(EITUpdateParams& update) const;
  std::uint64_t SifrTurnoffByRegions() const;
  std::uint64_t SifrTurnoff() const;
  bool HasTable(std::uint32_t type) const { return type < AE_TABLES && tables.byType[type].count != 0; }
  std::uint32_t StreamTable() const;
  std::uint64_t TableTimeLimit() const;
  void SecondExposureFromTable(eCAETableType type, float ratio, std::uint64_t maxTime, EITUpdateParams& update) const;

  AE::LumaWeights FrameLumaWeights() const;
  void MeasureTiles(const _TILE_Stat_Elem* tiles);
  void MeasureLux();
  bool MeterWindows();
  void AssumeForcedLux();
  void ResetCentreWeights();

  void LimitIntegration(std::uint64_t ticks);
  void RestoreBracketLimits();
  void LogWrongBracketMode(std::uint32_t mode) const;
  void NoteBracketSplit(EITUpdateParams& record);
  void SplitBracketByStep(const AE::BracketRequest& request, std::int16_t stops, float scale, EITUpdateParams& record);
  void SplitBracketByKind(const AE::BracketRequest& request, std::int16_t kind, bool forPartner, bool raisesGainCap,
                          EITUpdateParams& record);
  void BuildExplicitBracket(const AE::BracketRequest& request, const sAEBracketingParams& params, std::uint8_t index,
                            EITUpdateParams* partner);
  void BuildBracket(const AE::BracketRequest& request, const sAEBracketingParams& params, std::uint8_t index);
  std::uint32_t UnifiedFrameSize(const sMetaData& meta) const;
  void SplitUnifiedBracket(const sMetaData& meta, std::uint8_t camera, const sAEUnifiedBracket& wanted,
                           std::uint64_t baseEIT, int sifrMode);
  void ScaleForPartner(float scale, std::uint32_t& exposure, std::uint16_t& gain) const;
  void BuildUnifiedBracket(const AE::BracketRequest& request, const sAEUnifiedBracketingParams& params,
                           std::uint32_t index, int sifrMode);
  void BuildManualBracket(const sMetaData& meta, const sCIspCmdChChannelBracketingParams::Entry& entry,
                          std::uint64_t aim);
  void BuildChannelBracket(const AE::BracketRequest& request, std::uint8_t camera,
                           const sCIspCmdChChannelBracketingParams::Entry& entry);

  sCIspFDRect StatsWindow() const;
  std::span<const sCIspFDRect> ScaleFaces();
  const _sROIInfoNode* RecentBody(const sMetaData& meta);
  bool DetectStage(const sMetaData& meta);

  void EstimateFlashByMeans(float multiplier);
  float EstimateFlashByFaces(float multiplier);
  void EstimateFlashByTiles(float multiplier);
  void MapFlashFractions(float multiplier);
  void ReCalculateLODOffAverage();
  void CarryIntoContext(const sFlashAEParams& saved);
  void LeaveBinningForFlash(std::uint64_t& exposure);
  void SetMainFlashExposure(sAEMetaData& out, std::uint64_t exposure, std::uint64_t analogGain, std::uint64_t ispGain);

  void ReportSettings(sAEMetaData& out) const;
  void ReportMeasurements(const sMetaData& meta, sAEMetaData& out) const;
  void ReportTileMatrix(sCIspMetaDataSharedAE& host) const;
  void ReportFlash(const sMetaData& meta, sAEMetaData& out) const;
  void ReportFlashToHost(const sMetaData& meta, sCIspMetaDataSharedAE& host) const;
  void ReportFacesToHost(sCIspMetaDataSharedAE& host) const;
};
