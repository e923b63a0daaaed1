#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/controller/target/Tq8/ZoomGeometry.h"
#include "camfirm/controller/target/Tq8/sDSCChannelInfoTq8.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/protocol/CameraChannels.h"

class CAlgoControlBESProc;
class CAlgoControlBayerProc;
class CAlgoControlNoiClrProc;
class CDPCVorte;
class CFEStat;
struct sCIspAFBracketCaptureRect;
struct sCIspCmdChAEBracketingDualParamsSet;
struct sCIspCmdChQuorlithCapture;
struct sZoomParam;

// One zoom entry for each of the cameras that run in step.
struct sSyncGroupZoomFactor {
  static constexpr std::uint32_t kChannels = 4;

  std::uint16_t count = 0;
  std::uint16_t channel[kChannels] = {};
  std::uint16_t factor[kChannels][3] = {};  // main output, SCL1, YCC
  bool reconfigure[kChannels] = {};
};

struct sDSCProcessingSession {
  bool active = false;
  std::uint32_t type = 0;
};

// The controller of generation 8, which the later ones refine.
class CDSControllerTq8 : public CDSControllerBase {
 public:
  CDSControllerTq8(const char* name, CObject* parent, int priority, bool sharedCached,
                   CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print, bool fixedClock);
  ~CDSControllerTq8() override;

  int OutputConfigSet(sDSCChannelInfo& info) override;
  int RawReprocessConfigurationUpdate(sDSCChannelInfo& info, const HostMetaData& metadata, bool force) override;
  int OutputCropSet(sDSCChannelInfo& info) override;
  int OutputCropSet(sDSCChannelInfo& info, eBackEndOutput output) override;
  int ChannelConfigurationApply(sDSCChannelInfo& info) override;
  int RawReprocessConfigurationApply(sDSCChannelInfo& info) override;
  void DetermineFlowType(sDSCChannelInfo& info) override;
  int OutputColorRangeConfig(sDSCChannelInfo& info, eCIspVOutputColorRangeModes mode, eBackEndOutput output) override;
  int RawReprocessEnable(std::uint64_t channel, bool on) override;
  void CommandPrepare(std::uint16_t code) override;
  int CropRegionSet(sDSCChannelInfo& info) override;
  int StaticDPCSetup(sDSCChannelInfo& info) override;
  int DefaultConfigurationSetup(sDSCChannelInfo& info) override;
  int RestoreSettingsFromSetfile(sDSCChannelInfo& info) override;
  int FlowConfigurationApply(sDSCChannelInfo& info) override;
  // Fails, and changes nothing, for a configuration that the sensor does not have.
  int ChannelReset(std::uint64_t channel, std::uint32_t configuration) override;
  void Reset() override;
  void Resume() override;
  int Start() override;
  int Stop() override;
  int ChannelSetup(std::uint64_t channel) override;
  int ChannelTearDown(std::uint64_t channel) override;
  // Selects a configuration if the host has not. After a failure the channel is stopped.
  int ChannelStart(std::uint64_t channel) override;
  int ChannelStop(std::uint64_t channel, bool standby) override;
  int ContextSwitchNotificaiton(std::uint64_t channel, const sContextSwitchParams* params) override;
  void FEStatSWReset(std::uint64_t channel) override;
  void ImageFlowReset(std::uint64_t channel) override;
  void DMAInfo() const override;
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) override;
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) override;
  void Set1xZoomFactor(std::uint64_t channel) override;
  void ApplyFESAdjustment(std::uint64_t channel) override;
  // Fails, and changes nothing, for too many entries or a channel that is not set up.
  int ProcessMulitCamZoomCommand(CHostCommand& command, const bool* reconfigure) override;
  int EnableMultiCamSession(bool on, CHostCommand* command) override;
  void SetMultiCamBit(std::uint32_t channel, std::uint32_t channelMask, bool set) override;
  int ProcessMultiCamSessionStatusCommand(CHostCommand& command) override;

  virtual int ProcWindowRegionSet(std::uint64_t channel, std::uint32_t mode);
  virtual void UpdateLTMParam(std::uint64_t channel, const sBTRect& area);
  virtual int ProcessingPipeInit(std::uint64_t channel, std::uint32_t mode);
  virtual int SecondaryStatPipeConfig(sDSCChannelInfo& info);
  virtual std::uint32_t GetCTFDataBitDepth(std::uint32_t pixelFormat);
  virtual int SecondaryStatPipeSetup(sDSCChannelInfo& info);
  virtual int FEStatPipeInit(std::uint64_t channel, std::uint32_t mode, CFEStat* statistics);

 protected:
  // Slot 0 serves channels 0 and 3, slot 1 channels 1 and 2.
  static constexpr std::uint32_t kSlots = 2;
  static constexpr std::uint32_t kProcessingSessions = 10;
  static constexpr std::uint32_t kPropertyWaitSensorReady = 0x6080;
  static constexpr std::uint32_t SlotOf(std::uint64_t channel) {
    return channel == kWideChannel || channel == kInfraredChannel ? 0 : 1;
  }

  // The groups of the decimation service.
  enum eDutyCycleGroup : std::uint32_t { DUTY_EVERY_FRAME = 0, DUTY_240_FPS = 1, DUTY_60_FPS = 2, DUTY_120_FPS = 3 };

  int CommandRun(CmdContext& command) override;
#define COMMAND_TOPIC(topic) COMMAND_TOPIC_DECLARE(topic)
#include "camfirm/controller/target/Tq8/commands/Topics.inc"
#undef COMMAND_TOPIC

  sDSCChannelInfoTq8& Extension(const sDSCChannelInfo& info) const { return extension_[info.channel]; }
  bool IsSetUp(std::uint64_t channel) const { return channel < channels_ && extension_[channel].statistics; }
  // Returns true if the back end exists, too.
  bool IsReady(const sDSCChannelInfo& info) const { return IsSetUp(info.channel) && algoControl_; }

  int ContextSwitchNotificaitonProcess(std::uint64_t channel, const sContextSwitchParams* params);
  int TemporalFilterStart(std::uint64_t channel, std::uint32_t width, std::uint32_t height, bool withMotionHistory);
  int TemporalFilterStop(std::uint64_t channel, std::uint32_t width, std::uint32_t height);
  // This generation keeps no motion history.
  int TemporalFilterMotionHistoryStart(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }
  int TemporalFilterMotionHistoryStop(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }
  int UpdateSetFileParams(std::uint64_t channel);
  static void NoiseModelsInstall(sDSCChannelInfo& info);
  bool AnyChannelStreams() const;
  void SlotsCreate();

  static void StatColourSetup(const sDSCChannelInfoTq8& extension);
  // Ends what raw frames from the host have put in place of the sensor's geometry.
  void SensorGeometryRestore(sDSCChannelInfo& info);
  void SensorGeometryKeep(const sDSCChannelInfo& info);  // unless a frame has already replaced it
  void SensorFlowRestore(sDSCChannelInfo& info);
  // Gives a paused stream back the settings that the host's last frame has replaced with its own.
  virtual void PausedSettingsRestore(sDSCChannelInfo& info);
  virtual void PausedStreamRestore(sDSCChannelInfo& info);  // and its way through the flow

  void ScalerOutputSet(const sDSCChannelInfo& info, eBackEndOutput index);  // its format and size

  // The steps of DetermineFlowType and ProcWindowRegionSet that the later generations share.
  void SecondaryFocusDecide(sDSCChannelInfo& info);
  void ConnectionDecide(sDSCChannelInfo& info);
  void FlowTypeSet(sDSCChannelInfo& info, std::uint32_t type);
  void RawRegionsSet(const sDSCChannelInfo& info);
  int ToneRegionsSet(std::uint64_t channel, const sBTRect& area);

  void MapZoomFactor(std::uint64_t channel, std::uint16_t zoom, bool reconfigure, sDSCCrops* crops);
  void MapPerOutputZoomFactor(std::uint64_t channel, std::uint16_t (&zoom)[3], bool reconfigure, sDSCCrops* crops);
  void ComputeBESZoomParam(std::uint64_t channel, dsc::Zoom2D (&zoom)[2], sDSCCrops* crops);
  int ApplyZoomFactor(std::uint64_t channel, std::uint16_t (&zoom)[3], bool first, bool reconfigure,
                      const std::uint16_t (&achieved)[2], bool perOutput);
  int ProcessZoomCommand(CHostCommand& command, bool reconfigure);
  int ProcessSyncGroupZoomCommand(sSyncGroupZoomFactor* group);
  int ApplySynchronziedZoomFactor(sSyncGroupZoomFactor* group, const std::uint16_t (&achieved)[2]);
  int ProcessFESSizeCommand(std::uint64_t channel, std::uint32_t width, std::uint32_t height);
  int ProcessFESCropCommand(std::uint64_t channel, const sCIspRect& crop);
  int ProcessBESCropCommand(std::uint64_t channel, const sCIspRect& crop, eBackEndOutput output);
  int ProcessYCCCropCommand(std::uint64_t channel, const sCIspRect& crop);
  void OptimizeFESSize(std::uint64_t channel);
  void ComputeSinglePipelineMaxFESOutputSize(std::uint64_t channel);

  struct TileLayout {
    std::uint16_t width;  // of one tile
    std::uint16_t height;
    sBTRect region;
  };
  TileLayout TilesOver(const sDSCChannelInfo& info, sBTRect region) const;
  std::uint32_t GroupOrDefaultMask(std::uint64_t channel) const;
  bool PhaseDetects(const sDSCChannelInfo& info) const;
  static bool HasTimeToWait(const sDSCChannelInfo& info);  // for the phase-detection filter, between two frames
  int StatWindowsSet(std::uint64_t channel, CFEStat* statistics);
  int FixedPatternWindowSet(const sDSCChannelInfo& info, CFEStat& statistics);
  int LocalHistogramWindowSet(std::uint64_t channel, CFEStat* statistics);
  void StatWindowMap(const sDSCChannelInfo& info, const sCIspRectNormalized& in, sBTRect* out);
  void MapNormalizedRawRect2Stat(const sDSCChannelInfo& info, const sCIspRectNormalized& in, sBTRect* out);
  void StatWindow2User(const sDSCChannelInfo& info, const sBTRect& in, sCIspRectNormalized* out);
  // The same without a limit: a metering window may be larger than what the output shows.
  void MeteringWindow2User(const sDSCChannelInfo& info, const sBTRect& in, sCIspRectNormalized* out);
  void MapRefCamNormalizedRect2TargetCam(std::uint64_t channel, const sCIspRectNormalized& in,
                                         sCIspRectNormalized* out);
  void DrawAFWindows(sDSCChannelInfo& info, std::uint32_t color, bool fromStatistics);
  int ProcessAFWindowWeightSet(CmdContext& command);
  int ProcessFocusNow(sDSCChannelInfo& info, CHostCommand& command);
  // Tells the stabilisers of both rear cameras, or else that of `master`, the mode that the host wants for a bracket.
  void StabiliserBracketingModeSend(const sDSCChannelInfo& info, std::uint64_t master, bool rearPair) const;
  int BracketingCaptureFocusHelper(const sDSCChannelInfo& info, std::span<const sCIspAFBracketCaptureRect> windows,
                                   bool multiChannel);
  int BracketingStart(const CmdContext& command, const sAEBracketingParams& params) const;
  int QuorlithCapture(CmdContext& command, const sCIspCmdChQuorlithCapture& request);
  int BracketingDualRGBParamSet(CmdContext& command);
  int BracketingDualRGBIRParamSet(CmdContext& command);
  void ReleaseGeneralProcessBuffers(sDSCChannelInfo& info);

  sDSCChannelInfoTq8* extension_ = nullptr;
  CAlgoControlBayerProc* bayerProc_ = nullptr;
  CAlgoControlNoiClrProc* noiseColorProc_ = nullptr;
  CAlgoControlBESProc* besProc_ = nullptr;

  CFSM::Machine* slots_ = nullptr;
  std::uint64_t slotChannel_[kSlots] = {};

  sDSCProcessingSession processingSession_[kProcessingSessions];
  std::uint32_t processingRequests_ = 0;

 private:
  struct Slots;  // the actions of fsmDSC

  void FiltersTake(sDSCChannelInfo& info);
  void FiltersForget(sDSCChannelInfo& info);
  int BackEndBuffersRequest(const sDSCChannelInfo& info);
  void PerformanceBlockInit(const sDSCChannelInfo& info);
  void MasterExposureHold(std::uint64_t channel);
  int ControlLoopsStart(sDSCChannelInfo& info);
  bool SlotIsFree(const sDSCChannelInfo& info) const;
  int CaptureAndFlowStart(const sDSCChannelInfo& info);
  int SlotStart(const sDSCChannelInfo& info);
  int SlotStop(const sDSCChannelInfo& info);
  void SlotsReset();

  // Zooms a streaming channel at once, and any other at its next start.
  int ChannelZoom(sDSCChannelInfo& info, std::uint16_t factor, bool reconfigure, const std::uint16_t (&achieved)[2],
                  bool paired);
  // Zooms the main output, SCL1 and the colour output of one camera, each by its own factor.
  int OutputsZoom(const sDSCChannelInfo& info, std::span<const std::uint16_t, 3> factors, bool reconfigure);
  // Computes a streaming channel's crops anew, because its outputs have changed since its last zoom.
  int ZoomRepeat(sDSCChannelInfo& info);
  // Takes the host's crop of an output. Capture, which gives every frame its windows, hears of it with the next
  // OutputCropSet, unless the crop leaves the front-end scaler's picture.
  void BackEndCropTake(sDSCChannelInfo& info, eBackEndOutput output, const sBTRect& crop);
  int BackEnd1xCropSet(sDSCChannelInfo& info, eBackEndOutput output, const sBTRect& crop);
  // Measures what an output shows from now on.
  int StatisticsFollowCrop(const sDSCChannelInfo& info, eBackEndOutput index);
  int StatisticsFollowZoom(const sDSCChannelInfo& info, const sBTRect& crop);
  void FaceDetectionFollowZoom(sDSCChannelInfo& info, sZoomParam* param);
  void HostWindowsSet(const sDSCChannelInfo& info, CFEStat& statistics);
  int SessionBegin(const CHostCommand& command);
  void SessionTell();  // the back end, which must exist
  int SessionEnd();
  int BracketingDualParamSet(CmdContext& command, bool withIR);
  void BracketingDualTrace(const CmdContext& command, const sCIspCmdChAEBracketingDualParamsSet& request,
                           std::uint32_t mode, bool withIR, int result) const;
  void CropOptionRead(sDSCChannelInfo& info);
  int BlackLevelSet(sDSCChannelInfo& info, std::uint16_t level);

  // Calls `action` with each filter that measures the channel's focus, and returns the results ORed together.
  template <typename Action>
  int ForFocusStatistics(const sDSCChannelInfo& info, Action action) {
    CFEStat* own = Extension(info).statistics;
    CFEStat* borrowed = info.statistics.secondaryFocus ? Extension(Partner(info)).statistics : nullptr;
    const int result = own ? action(*own) : 0;
    return borrowed ? result | action(*borrowed) : result;
  }

  static const sCFSMElem fsmDSC[];
};
