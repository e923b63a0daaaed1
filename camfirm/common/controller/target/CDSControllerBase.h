#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/controller/target/CmdContext.h"
#include "camfirm/common/controller/target/sDSCChannelInfo.h"
#include "camfirm/common/controller/target/sDSCSession.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/protocol/CameraChannels.h"

class CAlgoControl;
class CBufferPoolDynamicDummy;
class CBufferPoolDynamicManager;
class CHostBytes;
class CImageFlowTq11;
class CLensController;
class CMotionCaptureBase;
class COzulClient;
class CPDAF;
class CPipe;
class CQuorlith;
class CSensorTuningParam;
class CServices;
class HostMetaData;
enum eAESequence : std::uint8_t;
enum class eRecycleMode : std::uint32_t;
struct ffwInterProcMsgBuff;
struct sCICHwInfo;
struct sCIspCmdChDataFileLoad;
struct sCIspMetaDataShared;

// Switches that the host sets for all channels at once.
struct sDSCSwitches {
  bool masterSlaveSync = false;
  bool masterSlaveContrastFocus = true;
  bool drawFocusWindows = false;
  bool multiBit = false;  // while cameras run in step, a command for one of them is for all
  bool directFocus = false;
  bool traceI2C = false;
};

// Runs a processing block on those frames of every `period` whose bits are set in `on`.
struct sDSCDutyCycle {
  std::uint32_t block;
  std::uint32_t on;
  std::uint32_t period;
};

// What one source of the statistics filter's pixel output gives, as the host reads it.
struct sDSCPixelOutput {
  std::uint16_t horizontalDivisor = 0;
  std::uint16_t verticalDivisor = 0;
  std::uint16_t bytesPerSample = 0;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
};
static_assert(sizeof(sDSCPixelOutput) == 10);

// Executes channel commands and the actions of the channels' state machines. Each generation's class derives from the
// previous one's and answers what it does differently. There is no task of its own: everything runs in the caller's.
// Operations return 0, or the status of what failed. `channel` is below ChannelCount(), which the caller has checked.
class CDSControllerBase : public CObject {
 public:
  static constexpr std::uint16_t kNoFrameRate = 0xffff;
  static constexpr std::uint32_t kChannelsPerCommand = 3;

  CDSControllerBase(const char* name, CObject* parent, bool sharedCached, CBufferPoolDynamicManager* poolManager,
                    std::uint64_t channels, bool print, bool fixedClock);
  ~CDSControllerBase() override;
  using CObject::Info;
  int Info() const override;

  virtual int ProcessDataFile(sDSCChannelInfo& info, const sCIspCmdChDataFileLoad& load);
  virtual int OutputCropSet(sDSCChannelInfo& info);
  virtual int OutputCropSet(sDSCChannelInfo& info, eBackEndOutput output);
  virtual int OutputConfigSet(sDSCChannelInfo& info) = 0;
  virtual int ChannelConfigurationApply(sDSCChannelInfo& info);
  virtual int RawReprocessConfigurationApply(sDSCChannelInfo& info);
  virtual int RawReprocessConfigurationUpdate(sDSCChannelInfo& info, const HostMetaData& metadata, bool force) = 0;
  virtual int OutputColorRangeConfig(sDSCChannelInfo& info, eCIspVOutputColorRangeModes mode,
                                     eBackEndOutput output) = 0;
  virtual void DetermineFlowType(sDSCChannelInfo& info);
  virtual void Set1xZoomFactor(std::uint64_t channel);

  virtual int AFOneShot(std::uint64_t channel);
  virtual int AFEnable(std::uint64_t channel, bool on);
  virtual int AEEnable(std::uint64_t channel, bool on);
  virtual int AWBEnable(std::uint64_t channel, bool on);
  virtual int ToneCurveEnable(std::uint64_t channel, bool on);
  static int ToneCurveFollow(const sDSCChannelInfo& info);  // Suspends or resumes the filter as the host wants it.
  virtual int LTMRGBToneCurveEnable(std::uint64_t channel, bool on);
  virtual int AFPeakTrackingEnable(std::uint64_t channel, bool on);
  virtual int AFPeakTrackingStart(std::uint64_t channel, std::uint32_t direction, std::uint32_t speed);
  virtual int AFFocusModeSet(std::uint64_t channel, std::uint16_t mode);
  virtual int AFFocusModeGet(std::uint64_t channel, std::uint16_t* mode);
  virtual int AFMatrixModeConfigSet(std::uint64_t channel, CHostCommand& command);
  virtual int AFMatrixModeConfigGet(std::uint64_t channel, CHostCommand& command);
  virtual int AFMatrixModeDebugGet(std::uint64_t channel, CHostCommand& command);
  virtual int AFOverrideFocusPos(std::uint64_t channel, std::uint16_t position);

  virtual int RawReprocessEnable(std::uint64_t channel, bool on) = 0;
  virtual int ImageCaptureInit(std::uint64_t channel);
  // Gives capture the format that the host has asked for since the last call. A stream's buffers have the shape for its
  // own format, also in a pause, so it must have stopped.
  static int InterfaceFormatApply(sDSCChannelInfo& info);
  virtual std::uint32_t GetNumberOfChannelsInSync(std::uint64_t channel);

  virtual int DefaultSetupAE(std::uint64_t channel);
  virtual int DefaultSetupAF(std::uint64_t channel);
  virtual int DefaultSetupAWB(std::uint64_t channel);
  virtual int DefaultSetupLSC(std::uint64_t channel);
  virtual int DefaultSetupToneCurve(std::uint64_t channel);
  virtual int ConfigABSColorCal(sDSCChannelInfo& info);
  virtual int ConfigDualColorReCalData(sDSCChannelInfo& info);
  virtual int GetIdealColorCalData(sDSCChannelInfo& info);
  // Whether the module is calibrated. Biases: low and high colour temperature, each R/G and B/G; 16384 is none.
  virtual bool GetAbsColorCalBias(sDSCChannelInfo& info, const sCICHwInfo& hardware, std::uint16_t (&bias)[4]);

  virtual int CropRegionSet(sDSCChannelInfo& info) = 0;
  virtual int StaticDPCSetup(sDSCChannelInfo& info) = 0;
  virtual int DefaultConfigurationSetup(sDSCChannelInfo& info) = 0;
  virtual int RestoreSettingsFromSetfile(sDSCChannelInfo& info) = 0;
  virtual int FlowConfigurationApply(sDSCChannelInfo& info) = 0;
  virtual void PipelineFrequencyRequest(sDSCChannelInfo& info);
  virtual void SlaveCameraFrameSkippingControl(sDSCChannelInfo& info);
  // Whether to carry out a command: 0 yes, 1 ignore it.
  virtual int ChannelCommandPreprocess(CmdContext& command, bool force);

  virtual std::uint32_t BufferPoolInfoGet(sDSCChannelInfo& info, CHostCommand& command);  // the number of entries
  virtual int BufferPoolConfig(sDSCChannelInfo& info, CHostCommand& command);
  virtual void SensorInterfacesConfig(sDSCChannelInfo& info);
  virtual void PreCameraStartConfig(sDSCChannelInfo& info);
  virtual void PostCameraStopConfig(sDSCChannelInfo& info);
  virtual void UpdateDecimationConfig(std::uint64_t channel);
  virtual std::uint32_t LocalStreamingBufferCountGet(sDSCChannelInfo& info, bool paired);

  virtual void CommonInitialization();
  virtual void ProcessBackEndInit();
  virtual void ProcessBackEndDeInit();
  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  virtual int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);
  // Fails for a channel that does not exist, except for the I2C commands, whose channel word names a bus.
  virtual int ChannelCommand(const CHostCommand& command, bool embedded);
  virtual int ChannelConfigSelect(std::uint64_t channel, std::uint32_t configuration, std::uint32_t contextSwitch,
                                  eContextSwitchConfiguration context);
  virtual int ChannelReset(std::uint64_t channel, std::uint32_t configuration) = 0;
  virtual int InitProcWindowService(std::uint64_t channel);
  // Each stop of a stream clears the window service's switches, so they are set again at the start.
  static void WindowSwitchesSet(const sDSCChannelInfo& info);

  virtual void Reset() = 0;
  virtual void Resume() = 0;
  virtual int Start() = 0;
  virtual int Stop() = 0;
  virtual int Setup(std::uint32_t channelMask);
  virtual int TearDown(std::uint32_t channelMask);
  virtual void ChannelSensorInfoUpdate(std::uint64_t channel);
  virtual bool ChannelSensorAvailableGet(std::uint64_t channel);
  virtual void HardwareSetup(std::uint64_t channel);
  virtual int ChannelSetup(std::uint64_t channel) = 0;
  virtual int ChannelTearDown(std::uint64_t channel) = 0;
  virtual int ChannelStart(std::uint64_t channel) = 0;
  virtual int ChannelStop(std::uint64_t channel, bool standby) = 0;
  virtual int ContextSwitchNotificaiton(std::uint64_t channel, const sContextSwitchParams* params);

  // The channels that a command is for, in order; returns their number. All of them exist.
  virtual std::uint32_t MultiChannelCommandCheck(const CHostCommand& command,
                                                 std::uint16_t (&channels)[kChannelsPerCommand]);
  virtual int PerformDiagnosis(sDSCChannelInfo& info, std::uint32_t mode, std::uint32_t argument);
  virtual void DMAInfo() const = 0;
  virtual void MaxDataRateGet(std::uint32_t channelMask, std::uint32_t channels, std::uint64_t* rates);
  virtual void SetMultiCamBit(std::uint32_t channel, std::uint32_t channelMask, bool set);
  virtual int EnableMultiCamSession(bool on, CHostCommand* command);  // no command to switch it off
  virtual void ApplyFESAdjustment(std::uint64_t channel);
  virtual int ProcessMulitCamZoomCommand(CHostCommand& command, const bool* reconfigure);  // one for each entry
  virtual int ProcessMultiCamSessionStatusCommand(CHostCommand& command);
  virtual void FEStatSWReset(std::uint64_t channel);
  virtual void ImageFlowReset(std::uint64_t channel);
  virtual void MasterChannelReset(std::uint64_t channel);
  virtual void CommandPrepare(std::uint16_t code);  // called before each command of the host's acts

  std::uint64_t ChannelCount() const { return channels_; }
  void PrintSet(bool on) { print_ = on; }
  CLensController* LensController() const { return lensController_; }
  void CurrentChannelSet(std::uint64_t channel) { currentChannel_ = channel; }
  void Print(const char* format, ...) const __attribute__((format(printf, 2, 3)));

  void NotificationPipeInstall(std::uint64_t channel, CPipe* pipe);
  int NotificationAckProcess(std::uint64_t channel, std::uint32_t kind);
  static int BuffersToHost(void* controller, const ffwInterProcMsgBuff* message);
  void SetPreviewFrameRate(std::uint16_t rate);
  void SetStatsMaster(std::uint32_t channel, std::uint32_t mode);
  bool IsForMultiCam(const CHostCommand& command) const;
  void FocusMultiCamSet(const sDSCChannelInfo& info, const CHostCommand& command);  // tells the focus filter
  static int WindowParamsValidate(const sCIspRectNormalized& window);               // 0: it lies in its frame
  static int MeteringWindowValidate(const sCIspRectNormalized& window);             // or it is empty, and so off

 protected:
  // Offers a channel command to this class's topics, and then to the class below. The base ends the chain.
  virtual int CommandRun(CmdContext& command);
  int CommandUnknown(const CHostCommand& command) const;  // logs the error, and returns kFailed
#define COMMAND_TOPIC(topic) COMMAND_TOPIC_DECLARE(topic)
#include "camfirm/common/controller/target/commands/Topics.inc"
#undef COMMAND_TOPIC

  sDSCChannelInfo& Channel(std::uint64_t channel) const { return info_[channel]; }
  sDSCChannelInfo& Partner(const sDSCChannelInfo& info) const {
    return Channel(info.channel == kWideChannel ? kTeleChannel : kWideChannel);
  }
  void ChannelCommonInit(std::uint64_t channel);
  static void SizeLimitsRead(sDSCChannelInfo& info);
  // The name gets the number appended. A size of 0 is configured later.
  void PoolCreate(sDSCChannelInfo& info, ePoolKind kind, const char* name, int number, unsigned long size = 0,
                  unsigned long stride = 0);
  // Fails for a configuration that the sensor does not have.
  static int ConfigurationRead(const sDSCChannelInfo& info, std::uint32_t configuration, sCICConfigurationGet* answer);
  bool ConfigurationExists(const sDSCChannelInfo& info, std::uint32_t configuration);  // Without a sensor any does.
  // Passes the record's crops and sizes whose bits are set to the processing-window service.
  static void ProcWindowUpdate(const sDSCChannelInfo& info, std::uint32_t cropMask, std::uint32_t sizeMask);
  int ChannelSetupBase(sDSCChannelInfo& info);  // after a failure the channel must be torn down, too
  int ChannelTearDownBase(sDSCChannelInfo& info);
  int ChannelResetBase(std::uint64_t channel, std::uint32_t configuration);
  int ControlLoopInit(std::uint64_t channel, std::uint32_t mode);

  void BufferReturn(sDSCChannelInfo& info);
  void BufferRecycleStart(sDSCChannelInfo& info);
  void BufferRecycleStop(sDSCChannelInfo& info);
  void BufferInputConfigure(sDSCChannelInfo& info);
  void BufferOutputConfigure(sDSCChannelInfo& info, const CHostCommand& command, std::uint32_t output);
  static std::uint32_t StatPixelOutputSrcConvert(std::uint32_t source);
  void StatPixelOutputWidthRatioGet(const sDSCChannelInfo& info, std::uint32_t source, sDSCPixelOutput* output);
  void StatPixelOutputBufferConfigure(sDSCChannelInfo& pool, const sDSCChannelInfo& sensor, std::uint32_t source);
  void OutputBufferInfoGet(sDSCChannelInfo& info, CHostCommand& command);
  int DistortionBuffersRequest(const sDSCChannelInfo& info);
  // A running stream gets its buffers first, because its frames would wait for them. Otherwise the start asks for them.
  int DistortionEnable(sDSCChannelInfo& info, bool on, bool video, bool still, bool stillTwoPass, bool videoTwoPass);
  void DeterminePreviewScaler(sDSCChannelInfo& info, std::uint64_t channel);
  int SetFileLoad(sDSCChannelInfo& info, std::uint8_t* setFile, std::uint32_t length);
  static void RecordedTimeUse(bool on);
  int RawReprocessMetadataProcess(sCIspMetaDataShared* metadata, std::uint32_t length);
  void GetMaxFESOutputSize(std::uint64_t* width, std::uint64_t* height);
  void ComputeMaxZoomFactor(std::uint64_t channel, sMaxZoomFactor* factors);

  std::uint32_t GetAEMaxGain(sDSCChannelInfo& info, std::uint32_t configuration);
  int AEConfigure(sDSCChannelInfo& info, std::uint32_t configuration, const sCICConfigurationGet& answer);
  int AEMinMaxFrameRateSet(sDSCChannelInfo& info, std::uint32_t rate, bool isMax);
  std::uint32_t AEMinMaxFrameRateGet(sDSCChannelInfo& info, bool isMax);

  void FDConfigGet(sDSCChannelInfo& info, CHostCommand& command);
  void FDConfigSet(sDSCChannelInfo& info, const CHostCommand& command);
  int FDEnable(sDSCChannelInfo& info);
  int FDDisable(sDSCChannelInfo& info);
  int FDStart(sDSCChannelInfo& info);
  int FDStop(sDSCChannelInfo& info);
  int FDRecMappingReionSet(sDSCChannelInfo&) { return 0; }  // The detector needs no mapping in these generations.
  int FDInputSizeConfig(sDSCChannelInfo& info);
  void UpdateFDCrop(sDSCChannelInfo& info);
  void ComputeFDParam(sDSCChannelInfo& info, sBTRect* crop, std::uint32_t* width, std::uint32_t* height);

  void PipelineDutyCyclControlInit(std::uint64_t channel, const sDSCDutyCycle* table, std::uint32_t rows,
                                   std::uint32_t mode);
  void BackEndSyncRenew();  // Tells a new back end which cameras run in step without a session.
  bool UseWideAsStats3AMaster(const sDSCChannelInfo& info) const;
  // The running camera from which a rear camera takes its exposure and white balance, or null if it has its own.
  const sDSCChannelInfo* RearLeaderOf(std::uint64_t channel) const;
  static void FlashCancel(const sDSCChannelInfo& info);  // Does nothing without a flash.
  // Tells whether exposure can serve a flash or brackets now. It can't on a camera that has a leader. Logs a refusal.
  bool IsExposureFree(const sDSCChannelInfo& info, eAESequence sequence) const;
  // Tells the frame history from which cameras the host wants the coming flash or series, if that is for several.
  int StillCamerasAnnounce(const CmdContext& command) const;
  // Refuses what the channel can't serve now, by what CommandTraits.cpp says that the command needs. Returns the
  // command's result, or nothing if it can be served.
  CmdResult RefusalOf(CmdContext& command) const;
  CSensorTuningParam& Tuning(const sDSCChannelInfo& info) const;  // of the channel's sensor

  bool print_;
  const bool sharedCached_;
  const bool fixedClock_;  // the pipeline's clock isn't fitted to the streams
  CBufferPoolDynamicManager* const poolManager_;
  const std::uint64_t channels_;
  std::uint64_t currentChannel_ = 0;
  sDSCChannelInfo* info_ = nullptr;

  CImageFlowTq11* flow_ = nullptr;
  CQuorlith* frameHistory_ = nullptr;  // this and the next three exist while the back end does
  CAlgoControl* algoControl_ = nullptr;
  CPDAF* pdaf_ = nullptr;
  CObject* flows_[2] = {};  // video and still flow
  CServices* services_ = nullptr;
  CBufferPoolDynamicDummy* dummyPool_ = nullptr;
  CMotionCaptureBase* motionCapture_ = nullptr;
  CLensController* lensController_ = nullptr;
  COzulClient* neuralEngine_ = nullptr;

  sDSCSwitches switches_;
  sDSCSession session_;
  std::uint16_t previewFrameRate_ = kNoFrameRate;

 private:
  void PoolsCreate(sDSCChannelInfo& info);
  void PipesCreate(sDSCChannelInfo& info);
  void PoolReturn(sDSCChannelInfo& info, std::uint32_t kind);
  void RecycleModeSet(const sDSCChannelInfo& info, eRecycleMode mode);
  std::uint32_t PoolBufferSizeGet(const sDSCChannelInfo& info, std::uint32_t kind, const sCICHwInfo& hardware,
                                  const sCICConfigurationGet& configuration);

  int SensorConfigure(sDSCChannelInfo& info, const sCICHwInfo& hardware, std::uint32_t configuration,
                      eContextSwitchConfiguration context, bool keepExposure);
  int ContextSwitchConfigure(sDSCChannelInfo& info, std::uint32_t configuration, const sCICConfigurationGet& answer);
  void ContextBoundariesSet(sDSCChannelInfo& info, std::uint32_t configuration, const sCICConfigurationGet& normal,
                            eContextSwitchConfiguration context);
  bool IsCalibrated(const sDSCChannelInfo& info, std::uint64_t channel) const;
  bool IsPaired(std::uint64_t channel) const;

  // The channel that takes a command first, which may not exist, and the mask of the others.
  struct CommandTargets {
    std::uint32_t first;
    std::uint32_t others;
  };
  CommandTargets TargetsOf(const CHostCommand& command, std::uint16_t code, std::uint32_t addressed) const;
  std::uint32_t GroupOf(const CHostCommand& command, std::uint32_t channel) const;  // a mask of channels, as the next
  std::uint32_t TakersOf(std::uint16_t code) const;
  static bool IsValidFor(const sDSCChannelInfo& info, std::uint16_t code);  // the channel has the filter that it needs

  int BusPropertyWrite(std::uint64_t bus, std::uint32_t id, std::uint32_t value);
  bool BackEndPropertyWrite(sDSCChannelInfo& info, std::uint32_t id, std::uint32_t value);  // true: it is dealt with
  void OwnerPropertyWrite(const sDSCChannelInfo& info, std::uint32_t id, std::uint32_t value);
  void OwnerPropertyRead(const sDSCChannelInfo& info, std::uint32_t id, std::uint32_t* value);
  void PropertyUnsupported(std::uint64_t channel, std::uint32_t id) const;

  int EmbeddedCommand(const sDSCChannelInfo& info, uCIspCmd* record, std::uint32_t length);
  void ReplayMotion(const CHostBytes& section, std::uint32_t entries, std::uint32_t first);
  int VisionRawResize(const sDSCChannelInfo& info, bool on);
};
