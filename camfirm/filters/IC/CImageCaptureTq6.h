#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/common/misc/sSensorNoiseModel.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/filters/IC/CIcMachine.h"
#include "camfirm/filters/IC/FlashLamps.h"
#include "camfirm/filters/IC/IcBlackLevelState.h"
#include "camfirm/filters/IC/IcCommandState.h"
#include "camfirm/filters/IC/IcContextState.h"
#include "camfirm/filters/IC/IcDevices.h"
#include "camfirm/filters/IC/IcExposureState.h"
#include "camfirm/filters/IC/IcFlashState.h"
#include "camfirm/filters/IC/IcFocusState.h"
#include "camfirm/filters/IC/IcFrameState.h"
#include "camfirm/filters/IC/IcFsm.h"
#include "camfirm/filters/IC/IcGeometryState.h"
#include "camfirm/filters/IC/IcHostMetaState.h"
#include "camfirm/filters/IC/IcOisState.h"
#include "camfirm/filters/IC/IcProjectorState.h"
#include "camfirm/filters/IC/IcReplayState.h"
#include "camfirm/filters/IC/IcStreamState.h"
#include "camfirm/filters/IC/IcTofState.h"
#include "camfirm/filters/IC/ProbeTables.h"

struct IcCommand;
struct sIspConfigurationParam;
namespace ic {
class UpdatePlan;
struct UpdateLatencies;
}  // namespace ic

// The capture filter of one camera channel. It owns the camera module's devices, arms the sensor interface frame by
// frame, fills each frame's record and hands the frame to the pipeline.
//
// Everything runs in one task: the filter's own, or that of the wrapper of its pair. Interrupt handlers only signal the
// trigger semaphores. A state machine orders the work; an event that an action posts runs after the action's own
// transition, so an action must not expect its effect. The task must never call an operation of CICBase on its own
// filter, since it would wait for itself.
//
// The class is divided by topic. Each topic has a section below, a source file, and a state record among the members.
class CImageCaptureTq6 : public CICBase {
 public:
  static constexpr std::uint64_t kChannels = 4;

  // `channel` (0 to 3) is also the index of the sensor interface. The derived class calls CommonInitialization.
  CImageCaptureTq6(CObject* parent, const char* name, int priority, std::uint64_t channel);
  ~CImageCaptureTq6() override;

  // The object and its life cycle: CImageCaptureTq6.cpp.
  using CObject::Info;
  int Info() const override;
  int SetupExecute() override;
  int TearDownExecute() override;
  int BufferPool(std::uint64_t index, CBufferPool* pool) override;
  void Started() override;
  void Stopped() override;
  int Run() override;
  std::uint64_t SpecialFn(std::uint64_t function, std::uint64_t a, std::uint64_t b, std::uint64_t c) override;
  void DMAInfo(std::uint64_t channel) override;
  void ChannelReset() override;  // From another task.
  void ModulePoweredSet(bool on) override;
  CImageSensor* ImageSensorGet() override { return devices_.sensor; }
  virtual const SemaphoreId* TriggerSemaphoresGet(std::uint64_t* count) const;
  const IcDevices& Devices() const { return devices_; }
  const CFSM::Machine* FocusMachineGet() const { return focusFsm_.Handle(); }
  void LensControllerSet(CLensController* controller) { devices_.lensController = controller; }
  static std::uint32_t ProjectorModeConvert(std::uint32_t strobeType);

  // Discovery: CImageCaptureTq6Devices.cpp. Each operation starts probing at a row of its table, and returns the row
  // that answered or, if none did, the row at which it started.
  virtual void AttachDevice(eDeviceType kind, CDeviceDriver* driver);
  virtual std::uint64_t SensorDiscover();

  // For the LEDs that it shares with the other camera of its pair.
  bool IsFlashing() const { return flashFsm_.IsActive() && flashFsm_.Get() != kFlashCoolDown; }
  bool IsCooling() const { return flashFsm_.Get() == kFlashCoolDown || flashFsm_.Get() == kFlashCoolDownRequested; }
  CStrobeDriver* Lamps() const { return HasTofEmitter() ? nullptr : Led(); }
  int TorchLight(eTorch kind, std::uint32_t levels);
  int TorchPutOut();  // Returns non-zero if a chip may still be lit.

  // What the task delivers.
  int SignalProcessor(SemaphoreId semaphore) override;  // Returns kFailed for a semaphore that is not this filter's.
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 protected:
  static constexpr int kSharedInterrupts = -1;  // In place of a port: the sources that all channels share.
  static constexpr int kStrobeInterrupt = 12;
  static constexpr std::uint32_t kFrameTypeNone = 1;  // A frame for which no statistics are gathered.

  // Turn a member function into an action, or into an entry function, of a state machine's table.
  template <auto Member>
  static int Action(void* filter) {
    (static_cast<CImageCaptureTq6*>(filter)->*Member)();
    return 0;
  }
  template <auto Member>
  static int Entry(void* filter, int) {
    return Action<Member>(filter);
  }

  eStreamingMode Mode() const { return static_cast<eStreamingMode>(stream_.format.frameOrigin); }
  bool IsMemoryInput() const { return stream_.format.FromHost(); }
  bool IsReplaying() const { return replay_.control.frameCount != 0; }
  // The frame that was to come from memory is missing. Whoever waited for its data would never be done with it.
  bool HasReplayFailed() const { return IsReplaying() && replay_.control.failed; }
  sMetaData& FrameRecord() { return record_ ? *record_ : detachedRecord_; }  // For work that may outlast the stream.
  bool HasProjector() const;
  bool HasTofEmitter() const;
  bool IsSifrRead() const { return devices_.sensor && devices_.sensor->IsSifrOnGet(stream_.config); }
  const sCImageSensorConfig& SensorMode() const { return *devices_.sensor->ConfigGet(stream_.config); }
  eImageSensorInterface SensorInterfaceType() const {
    return static_cast<eImageSensorInterface>(devices_.sensor->InterfaceType());
  }
  bool UsesMipi() const { return devices_.mipi && devices_.sensor && SensorInterfaceType() == SENSOR_INTERFACE_MIPI; }
  bool UsesLpdp() const { return devices_.lpdp && devices_.sensor && SensorInterfaceType() == SENSOR_INTERFACE_LPDP; }
  SemaphoreId Trigger(eIcTrigger trigger) const { return triggers_[trigger]; }
  eIcTrigger TriggerOf(SemaphoreId semaphore) const;

  // Holds back the reply to the current command, and releases the senders that wait for one thing. Commands that come
  // in between, for this camera or for the other one of the pair, are answered as usual.
  void ReplyDefer(eIcReply reply);
  void ReplyRelease(eIcReply reply);

  // The object and its life cycle: CImageCaptureTq6.cpp.
  virtual void CommonInitialization();
  virtual void Initialization();
  virtual void DeInitialization();
  void TaskTearDown();  // For the destructor of the derived class, whose operations the task may still call.
  // Starts a task that gets this filter as its argument. Returns false if none is free.
  bool TransientTaskStart(IcTransientTask& task, const char* label, void (*entry)());
  static void TransientTaskWait(const IcTransientTask& task);
  void TransientTasksWait() const;
  void FSMPowerUp();
  void FSMReset();
  void FSMTearDown();
  void ModuleDiscover();
  void SensorAdopt();
  void DevicesInfo() const;
  void StreamStateReset();
  void ErrorCountersReport();
  void SensorPowerOn();
  void SensorPowerOff();
  void SensorBootStart();
  static void SensorBootTask();
  void SensorBoot();
  static void IspTimerRelease(CISPTimer*& timer);
  void* MetaDataOffsetGet(void* payload, eCISPMetaDataField section) const;
  int CmdSensorSecureBootSeqSet(std::uint32_t address, std::uint32_t length);
  int CmdAFTestScriptSet() { return 0; }

  // Discovery: CImageCaptureTq6Devices.cpp.
  virtual std::uint64_t FakeSensorDiscover(std::uint64_t start, const char* name, SensorProbes table,
                                           std::uint32_t sensorId);
  virtual std::uint64_t AutoFocusDiscover(std::uint64_t start, const char* name, FocusProbes table,
                                          std::uint64_t channel);
  virtual std::uint64_t StrobeDiscover(std::uint64_t start, const char* name);
  virtual std::uint64_t NVStorageDiscover(std::uint64_t start, const char* name);
  virtual std::uint64_t LEDDiscover(std::uint64_t start, const char* name);
  virtual void ProcessNVStorage();
  bool InstallFakeSensor(std::uint32_t sensorId);  // Returns false if the sensor stays.
  void InstallPlaceholderSensor();
  void TuningReplace(CSensorTuningParam* tuning);
  void SensorInfoRefresh();
  void SensorModuleRegister();
  void SensorTriggersAttach();
  void SensorDelete(CImageSensor* sensor);
  std::uint8_t ModuleConfigGet() const;
  std::uint64_t SensorAttach(std::uint64_t start, const char* name, SensorProbes table,
                             const sSensorModuleDeviceData* deviceData, std::uint64_t channel);

  // The main state machine: CImageCaptureTq6FSM.cpp.
  static const sCFSMElem icFSMDefinition[];
  static void CmdRejected(void* filter, int result);
  void CmdDropped(std::uint64_t code);
  void FSMCmdMore();
  void FSMCmdProcessor();
  void FSMEventExeCmd();
  void FSMEventQueueCmd();
  void FSMEventQueueAndExeCmd();
  void FSMStart();
  void StreamRenew();
  void SequencesEnd();
  void FSMEventFVInIdle();
  void FSMProcessOneFrame();
  void FSMOneFrameDone();
  void FSMRisingVsync();
  void FSMDMAModeGo() { DMAModeGo(); }
  void FSMDMAOTFModeGo() { DMAOTFModeGo(); }
  void FSMOTFModeGo() { OTFModeGo(); }
  void FSMStandbyModeGo() { StandbyModeGo(); }
  void FSMSIFDMAModeGo() { SifDMAModeGo(); }
  void FSMSkipFrame() { SkipOneFrameGo(); }
  void FSMEventAckReady() { ReadyToArm(false); }
  void FSMEventAckReadyDMA() { ReadyToArm(true); }
  void FSMSifDMAInGO();
  void FSMReProcesingDone() { RawProcessingDone(); }
  void FSMStopping();
  void FSMStoppedOTF();
  void FSMStopStreaming();
  void FSMEventStopInIdle();
  void FSMEventStoppingAckReady();
  void FSMEventStoppingFocusSettled();
  void FSMStopped();
  void FSMAbort();
  void StopTimerStart(std::uint32_t frames);
  void LensPark();
  void LensParkStart();
  bool IsStopping() const;
  // Whoever waits for a frame asks first.
  virtual bool HasFrames() const { return devices_.sensor && devices_.sensor->IsStreaming(); }
  void FSMEventAckReadyMIPIError();
  void FSMEventMipiError();
  void FSMEventMipiRecovery();
  void FSMEventFrameDoneTimeout();
  void MipiErrorRecovery();
  void OutOfSyncErrorRecoverStart();
  void CaptureRestart();
  static void FakeMipiErrCallBack(std::uint64_t timer, void* filter);

  // Triggers: CImageCaptureTq6Signals.cpp.
  void OnRisingVsync();
  void OnFallingVsync();
  void OnDmaDone();
  void OnNotArmed();
  void OnMipiError();
  void OnSifError();
  void OnAxiError();
  void OnFrameTimeout();
  void SensorFrameCountPrint();
  void OnFlashTimer();
  void OnOisLoopRate();
  void OnStartDone();
  void OnSensorBootDone();
  std::uint32_t FrameTimeoutMs(std::uint32_t frames) const;
  void FrameTimerStart(eFrameTimer purpose, std::uint32_t milliseconds);
  void FrameAwait();  // Starts the timer for the next frame's start.
  void FrameTimerStop();

  // Pauses of the stream: CImageCaptureTq6Pause.cpp.
  void StreamPauseAdvance();
  void StreamPauseEnter();
  void StreamPauseCommand(bool resume);
  void StreamPauseEndForStop();
  bool IsPauseTooShort(std::uint64_t now) const;
  void StreamPauseWaitOut(std::uint64_t now);
  void UpdateCoolDownState();

  // Start and stop of the stream, and the arming of each frame: CImageCaptureTq6Streaming.cpp.
  virtual void CaptureDataStart(std::uint32_t linkOffset, bool restart);
  virtual void CaptureDataStartExecute(std::uint32_t linkOffset, bool restart);
  virtual void StartStreaming();
  virtual void StartStreamingSlaveVUpdate(std::uint32_t frameRate);
  virtual void StartStreamingSlave(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain);
  virtual void CaptureDataConfig();
  virtual void CaptureDataStop(bool quick);
  static void CaptureStartTask();
  void SensorStop();
  static void SensorStopTask();
  void SensorStopExecute();
  void CaptureDataReset();
  void CaptureWindowsPrepare(const sCImageSensorConfig& mode);
  void SensorPrepare();
  void ReceiverPrepare(const sCImageSensorConfig& mode);
  void MipiLinkStart(const sCImageSensorConfig& mode, std::uint32_t linkOffset);
  void InitialFrameRateApply(const sCImageSensorConfig& mode);
  void InitialExposureApply();
  void InitialGainsApply();
  void SensorSettingsRenew();
  void BlackLevelPrepare(const sCImageSensorConfig& mode, bool restart);
  std::uint32_t ExposureTicks(std::uint32_t microseconds) const;
  std::uint32_t FrameRateOf(std::uint32_t frameLength) const;
  std::uint32_t ExposureMicroseconds(std::uint32_t ticks) const;
  std::uint32_t InitialExposureUs() const;
  void SensorTimingRecord(const sCImageSensorConfig& mode);
  void SensorInterfaceBinningConfig();
  int StartDeviceStreaming(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain);
  void SideBandSwitch(const sSensorStream& stream, std::uint32_t type, bool on);
  void SideDataStart();
  void SideDataStop();
  void SlaveSettingsRecord(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain);
  void StreamingResultPost(int result);
  void StreamingBegin();
  void StreamSave();
  void DmaOutDisable();
  // A stacked second read-out is written from the second register bank, which must be programmed like the first.
  template <typename Program>
  void DmaOutEachBank(Program program) {
    CDMADrv& dma = *devices_.dmaOut;
    program(dma);
    if (!sifr_.stacked) return;
    dma.RegisterBankSelect(REGISTER_BANK_1);
    program(dma);
    dma.RegisterBankSelect(REGISTER_BANK_0);
  }
  void DMAModeGo();
  void SifDMAModeGo();
  void DMAOTFModeGo();
  void OTFModeGo();
  void StandbyModeGo();
  void SkipOneFrameGo();
  void ReadyToArm(bool dma);
  void MemoryFrameGo(bool withStatistics);
  void FrameKindSet(eStreamingMode kind);
  void VisionResizeRequest();

  // The work for each frame: CImageCaptureTq6Frame.cpp.
  virtual void NewFrameProcessing(eStreamingMode mode);
  virtual void OneFrameDone();
  virtual std::uint32_t RawBufferRequest(bool alternate);  // Returns 0 if a raw buffer is armed, else 1.
  void ProcessAtSOF();
  void FrameBinningApply();
  void FrameLensPositionRecord();
  void FrameRecordFill();
  eIcEvent FrameEventChoose(eStreamingMode mode);
  void SplitPdSwitch();
  void SplitPdInfoRecord();
  void MemoryFrameSend();
  void SifDmaFrameSend();
  void FrameStamp(sMetaData& record) const;
  bool IsCaptureRequested() const;
  virtual bool IsFrameWanted() const;                  // Somebody waits for it, so it can't be skipped.
  virtual bool HoldsUpdates() const { return false; }  // Exposure's updates wait for another camera.
  virtual const sAEMetaData* UpdateAwaitingPair() const { return nullptr; }  // Null if there is none.
  void FrameDropCount();
  void FrameStatusReport();
  void NextFrameEventPost();

  // Frame records and buffers: CImageCaptureTq6Buffers.cpp.
  void MetaBufferGet();
  void MetaBufferRelease();
  void MiscBufferRequest();
  void BuffersRelease();
  void RecordDetach();
  void RecordDefaultsFill(sMetaData& record);
  void RecordSensorDefaultsFill(sMetaData& record);
  void RecordFocusDefaultsFill(sMetaData& record);
  void RecordFrameFieldsFill(sMetaData& record);
  void RecordShadingGainsFill(sMetaData& record) const;
  std::uint64_t RawImageBytes(std::uint32_t lines) const;
  CBufferRef BufferTake(eCICPool pool);  // Empty if the pool is unbound or has none.

  // Outputs: CImageCaptureTq6Outputs.cpp.
  virtual void CaptureDataSend(CBuffer* metadata);
  virtual void CaptureDataSend2Stat(CBuffer* metadata, CBuffer* extra);
  virtual void CaptureDataSend2AFEProc(CBuffer* metadata);
  void ShadingSend(CBuffer* metadata, const sMetaData& record);
  void StatisticsSend(eCICOutput output, CBuffer* metadata, CBuffer* image, CBuffer* memory);
  void StatisticsAbandon();
  void FrameSend(CBuffer* metadata, const sMetaData& record);
  int FramePost(eCICOutput output, std::span<CBuffer* const> buffers);  // With the frame's descriptor; it never waits.
  // Returns true once the receiver has answered on one of the descriptor's semaphores.
  bool FramePostAndWait(eCICOutput output, std::span<CBuffer* const> buffers, Ticks timeout, const char* caller);

  // Inputs: CImageCaptureTq6Inputs.cpp.
  void AwbResultTake(CBuffer* result, CBuffer* hrLtmSetting);
  void LscResultTake(CBuffer* result);
  void MotionSampleTake(CBuffer* sample);
  void AeWordsTake(const std::array<std::uint32_t, 4>& words);
  void PDESafetyUpdate(std::uint32_t word, std::uint32_t number, std::uint64_t time);
  void SignalFlashAFDone(std::uint8_t done);
  bool IsMainFlashNext(bool startIsServed) const;
  void PendingControlFlush();

  // What depends on the generation of the hardware.
  virtual void InstallDevices() = 0;
  virtual void InterruptsRegister() = 0;
  virtual void InterruptsControl(bool mask, int port) = 0;
  virtual void InterruptsUnregister() = 0;
  virtual bool SensorInterfaceGo(int port) = 0;  // Returns true if the next frame will be captured.
  virtual int SensorInterfaceUnArm() = 0;
  virtual bool CheckDestinations(std::uint32_t tries) = 0;  // Returns true if they are still busy.
  virtual bool CheckBusySource() = 0;
  virtual bool IsSifrFrameDisableInDMA() { return false; }
  virtual std::uint32_t RawHeightGet(std::uint32_t height) { return height; }
  virtual void GetThumbOutputDMA() {}
  virtual void InitSifrBuffer() {}
  virtual void VisionResizeSetup() {}
  virtual void SifCompressedSizeProcess(CBuffer*) {}
  virtual void FrameArming(sMetaData*) {}

  // Commands: CImageCaptureTq6Cmd.cpp routes them to the tables in commands/.
  virtual int CmdProcessorCommon(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data);
  static const IcCommand* CommandFind(std::int64_t code);  // Returns null for a code that this class does not serve.
  bool HeldCommandsRelease();

  static std::span<const IcCommand> LifeCycleCommands();
  void CmdCaptureStart();
  void CmdStreamingStart();
  void CmdCaptureStop();
  void CmdStreamingModeSet(eStreamingMode mode);
  void CmdCaptureNow(const sCICCaptureNowOptions& options);
  void CmdCapturePrepare(eCICStillCapturePrepareType type);
  void CapturePrepareAcknowledge();  // It does nothing unless the sender waits for a flash.

  static std::span<const IcCommand> ConfigurationCommands();
  const sCImageSensorConfig* SensorModeGet(std::uint32_t config) const;  // Returns null if the sensor has no such one.
  void CmdConfigurationSet(std::uint32_t config);
  void CmdConfigurationGet(std::uint32_t config, eContextSwitchConfiguration context,
                           sCICConfigurationGet& answer) const;
  void CmdSifConfig(const ICCmd::SensorInterfaceConfig& config);
  void CmdHwInfoGet(sCICHwInfo& info, bool withSerialNumber);
  void CmdInfoGet(sCICInfo& info) const;
  void CmdCameraCalibrationDataSet(const sCameraCalibrationData& calibration);

  static std::span<const IcCommand> ExposureCommands();
  bool AcceptsManualExposure() const { return devices_.sensor && !IsFlashing(); }
  const sCImageSensorConfig* ManualModeGet() const;
  sAEMetaData& ManualRecordBegin(std::uint16_t updateFlags);
  sAEMetaData& FrameSettingsRepeat();
  void ManualRecordEnque();
  ICCmd::ManualExposureGainSet& ManualSettings();
  void ManualExposureFollow();
  std::uint32_t ManualExposureUs(std::uint32_t microseconds);
  void ManualExposureEnd();
  void CmdExposureTimeSet(std::uint32_t microseconds);
  void CmdAGCSet(std::uint16_t gain);
  void CmdSDGCSet(std::uint16_t gain);
  void CmdDGCSet(std::uint16_t gain);
  void CmdExposureGainSet(const ICCmd::ManualExposureGainSet& command);
  void CmdExposureGainProjectorSet(const ICCmd::ManualExposureGainProjectorSet& command);
  void CmdFrameRateSet(std::uint16_t frameRate, eCICManualFrameRateMode rateMode);
  void CmdHdrRatioSet(std::uint16_t ratio);

  static std::span<const IcCommand> SensorCommands();
  CImageSensor* SensorOrLog() const;
  bool CmdSensorInstall(std::uint32_t sensorId);  // Returns false if the sensor stays.
  void CmdSensorPublicKey(const ICCmd::SensorPublicKey& command);
  void CmdSensorDefectTableGet(ICCmd::SensorDefectTableGet& command);
  void CmdPowerSupplyInfoGet(sCICPowerSupplyInfo& info) const;
  std::uint32_t ErrorCount(eCICErrorSource source) const;

  static std::span<const IcCommand> StorageCommands();
  bool SensorNVMOffsetCheck(std::uint64_t offset) const;
  std::uint64_t DeviceNVMRead(const ICCmd::DeviceNVMGet& request);  // Returns the number of bytes read.
  void CmdDeviceNVMReload(const ICCmd::DeviceNVMReload& request);

  static std::span<const IcCommand> FocusCommands();
  void CmdFocusPositionSet(std::uint32_t requestId, std::uint16_t position);

  static std::span<const IcCommand> FlashCommands();
  CStrobeDriver* Led() const { return HasProjector() ? nullptr : devices_.strobe; }
  int CmdDoFlash(const sCICFlashParam& params);  // Returns kFailed while a flash sequence runs.
  int CmdTorchSet(std::uint32_t level);
  int CmdTorchOff();
  int CmdLedLight(eTorch kind, std::uint32_t levels);
  void LampSupplyTurnOn();
  template <typename Setting>
  int LampConfigure(Setting setting);
  template <typename Setting>
  int LampsLimit(Setting setting);

  static std::span<const IcCommand> ProjectorCommands();
  CStrobeDriver* StrobeOrLog() const;
  void CmdProjectorAllowOn();
  void CmdProjectorSequenceSet(const std::uint16_t* indices, const std::uint16_t* parameters);
  void CmdProjectorTemperatureGet(sCICProjectorTemp& temperatures);
  void CmdProjectorSpecGet(const ICCmd::ProjectorSpecGet& answer);
  void CmdProjectorRequest(const ICCmd::ProjectorRequest& request);
  void ProjectorRequestServe(const ICCmd::ProjectorRequest& request);

  // Properties and the debug entry: CImageCaptureTq6Properties.cpp.
  struct Property;
  virtual std::uint32_t PropertyAccess(std::uint32_t id, std::uint32_t value, bool write);
  std::uint32_t StreamProperty(const Property& property);
  std::uint32_t ReplayProperty(const Property& property);
  std::uint32_t SensorProperty(const Property& property);
  std::uint32_t LensProperty(const Property& property);
  static void ActuatorProperty(const Property& property, CAutoFocusDevice& focus);
  std::uint32_t EmitterProperty(const Property& property);
  std::uint32_t TofProperty(const Property& property);
  void ReceiverErrorInject(std::uint32_t count);
  void DeviceResetByKind(std::uint32_t kind);
  void SensorBusSelect(std::uint32_t bus);
  void OisCalibrationRenew();
  void ProjectorPatternSelect(std::uint32_t value);
  std::uint64_t StreamDebug(std::uint64_t selector, std::uint64_t guard, std::uint64_t microseconds);
  void ProjectorDebug(std::uint64_t action, std::uint64_t resume);
  void AgileFrequencyDebug(std::uint16_t value, std::uint32_t first, std::uint32_t second);

  // Geometry: CImageCaptureTq6Geometry.cpp.
  static constexpr std::uint32_t kChipWithoutFrontScaler = 9;  // While it processes side by side.
  virtual void SetOutputSize(const sCImageSensorConfig* mode, std::uint16_t width, std::uint16_t height);
  virtual void SifBinParamGet(std::uint32_t* xShift, std::uint32_t* yShift);
  sIspConfigurationParam PipelineSettings() const;
  void InitProcWindow(std::uint32_t width, std::uint32_t height);
  void ProcessZoomUpdate(const sZoomParam* zoom);
  void CmdProcWindowSizeSet(eProcWindow window, const sBTRect* crop, const sRectSize* size);  // Either may be null.
  void StagedWindowsApply();
  void UpdateZoomParam();
  void ReadOutWindowWrite(sMetaData& frame);
  void ReadOutWindowApply(sMetaData& frame);
  void RawPathProgram();
  void ScalerWindowsRecord(sMetaData& frame, const sZoomParam::Updates& changed);
  void SplitPdWindowFollow(sMetaData& frame);
  void UpdateProcWindow();
  void UpdateDPCForSIFBinning(sCImageSensorStaticDefecTableInfo* info);
  void ComputeCameraCalData();

  // Black level: CImageCaptureTq6BlackLevel.cpp.
  void BlackLevelStateClear();
  void BlackLevelsRecord(sMetaData& record) const;  // Writes the levels of the four colour channels.
  void ComputeBLC();
  void BlackLevelMeasure(std::uint16_t analogGain);
  void HDRSlinCurveUpdate(const sSensorHDRInfo* info);

  // Host metadata: CImageCaptureTq6HostMeta.cpp.
  virtual void HostMetadataSectionInit();
  void HostMetadataPrepare(CBuffer* hostMetadata);  // Writes the directory of a fresh buffer and resets its sections.
  void UpdateHostMetaData(CBuffer* hostMetadata);   // The buffer may be null.
  void InputIdentityReport(sCIspMetaDataSharedInput& input);
  void InputModeReport(sCIspMetaDataSharedInput& input);
  void InputGeometryReport(sCIspMetaDataSharedInput& input) const;
  void InputStrobeReport(sCIspMetaDataSharedInput& input);
  void ResultSectionsReport(const HostMetaData& host) const;
  void OptionalSectionsReport(const HostMetaData& host);
  void FrameEndReport(const HostMetaData& host) const;
  void SplitPdReport(sCIspMetaDataSharedSplitPd& out) const;
  std::uint32_t SensorConfigModeOf(std::uint32_t config) const;
  std::uint16_t RangeGain() const;

  // Exposure results: CImageCaptureTq6AE.cpp. With `force` the camera queues a result even while its pair would hold
  // it.
  bool IsIrCamera() const { return module_.sensorType == SENSOR_TYPE_IR; }
  bool HasStillContext() const { return stream_.quadraFullResMode == QUADRA_ON_DEMAND; }
  void AeControl(std::uint64_t frame, void* aeRecord, bool force);  // Takes an sAEMetaDataExt, and changes its head.
  void AeControlRegular(sAEMetaDataExt& ae, bool force);
  void AeLightEnd();
  void ManualLightForget();
  void AeControlSequence(sAEMetaDataExt& ae, bool force);
  bool AeContextRequestPost(const sAEMetaDataExt& ae);
  void AeEntriesEnque(sAEMetaDataExt& ae, bool force);
  void BracketEntryTake(sAEMetaDataExt& ae, const EITUpdateParams& entry, std::uint32_t index);
  void FocusMoveFrameEnque(sAEMetaData& ae, bool force);
  void UpdateRequestNote(std::uint16_t updateFlags);
  void InputExposureReport(const sAEMetaData& ae);
  std::uint32_t LineLength(bool splitPd) const;
  std::uint32_t GetMinExposure(std::uint32_t config) const;  // Ticks of the pixel clock.
  std::uint32_t GetMaxExposure(std::uint32_t config) const;  // Microseconds.
  std::uint32_t ExposureLimit(std::uint32_t exposure, std::uint32_t frameLength, std::uint32_t lineLength) const;
  std::uint32_t ExposureRealise(std::uint32_t exposure) const;
  std::uint32_t AdjustExposure(std::uint32_t exposure, std::uint32_t frameLength) const;
  void AdjustExposure(sAEMetaData* ae, bool compensateGain) const;
  void AdjustExposureHelper(std::uint32_t* exposure, std::uint16_t* gain, std::uint32_t frameLength,
                            bool compensateGain, std::uint16_t updateFlags, bool splitPd) const;
  void AdjustAEGains(sAEMetaData* ae);
  void AdjustAEGainsHelper(std::uint16_t* analog, std::uint16_t* isp, std::uint16_t* sensorDigital,
                           std::uint16_t minIsp, float analogCeiling) const;
  void CaptureRequestProcess();
  void AEUpdatesFlush(bool ir);  // Of the main queue or the IR queue.
  std::uint32_t AEUpdatesPending(bool ir) const;

  // Their timing: CImageCaptureTq6AESplit.cpp. The last three arguments may be null. They carry what a bracket needs
  // to know of the repeating IR pattern that it interrupts.
  virtual void AEUpdateSplitAndEnque(sAEMetaData* ae, bool force, sUpdateUnit* leadMeta, std::uint32_t* flashExposure,
                                     sUpdateUnit* strobeMeta);
  void AEUpdateSplitAndEnqueDropBKT(const sAEMetaData& ae);
  ic::UpdateLatencies UpdateLatenciesGet(const sAEMetaData& ae) const;
  bool NeedsReadoutSlot(const sAEMetaData& ae) const;
  void SensorUnitsPlace(ic::UpdatePlan& plan, const ic::UpdateLatencies& latency, const sAEMetaData& ae);
  void BracketUnitsPlace(ic::UpdatePlan& plan, const ic::UpdateLatencies& latency, const sAEMetaData& ae,
                         const sUpdateUnit* leadMeta);
  void AEUpdateRefusalLog(const sAEMetaData& ae) const;

  // Their way into the sensor: CImageCaptureTq6AETrigger.cpp. The writes return false if their entry must be retried.
  void AEUpdateTrigger(bool atReadoutSync);
  CImageCaptureMultiQ& DueUpdates();
  bool SensorWriteCheck(const sUpdateEntry& entry, std::uint32_t step, int result) const;
  bool SensorTimingWrite(const sUpdateEntry& entry);
  bool AnalogGainWrite(const sUpdateEntry& entry);
  bool DigitalGainsWrite(const sUpdateEntry& entry, const sFrameMetaUnit& meta);
  void SplitPdFollow(bool wanted);
  void StrobeProgram(const sStrobeUnit& strobe);
  void FrameSettingsRecord(const sFrameMetaUnit& meta);
  void WrittenExposureTake();
  void WrittenExposureRenew();
  void IrTriggerLog(const sUpdateEntry& entry, bool atReadoutSync) const;
  void VBlankMarginRegister();  // Gives GetVBlankMargin to the sensor's bus controller.
  // Returns the microseconds that are left for a write before the sensor latches its registers; 0xffffffff is no limit.
  static std::uint32_t GetVBlankMargin(void* filter, eDeviceI2CUpdateType kind);

  // The IR camera's repeating pattern: CImageCaptureTq6AERepeatIR.cpp.
  void AeControlRepeatIREnque(const sAEMetaDataExt& ae);
  void AEUpdateSplitAndEnqueRepeatingIR(const sAEMetaDataExt& ae);
  void AEUpdateCancelRepeatingIR();
  void AERepeatingIRLeadingEntries(const sAEMetaDataExt* next);
  void AEUpdateRepeatingIRexp(const sAEMetaData& ae);
  void AEUpdateRepeatingIRVsize(sAEMetaData* ae);
  void RepeatingIRNumberFollow();
  // Takes from the pattern what AEUpdateSplitAndEnque needs to interrupt it. Each argument may be null.
  void SplitAEIRLeadingBKT(sUpdateUnit* leadMeta, std::uint32_t* exposure, sUpdateUnit* meta);

  // Focus: CImageCaptureTq6Focus.cpp.
  static const sCFSMElem focusFSMDefinition[];
  void AfControl(std::uint64_t frame, void* afResult);
  // Both start a move, and return true if its report is held back. They drop it while eight reports are waiting.
  bool FocusPositionUpdate(std::uint16_t target);
  bool ProcessAFSensitiveUpdate(sTimeSensitiveUpdate update);
  std::uint16_t BlurredFrames(const sTimeSensitiveUpdate& update, std::uint32_t moveUs, std::uint32_t periodUs) const;
  void UpdateAFDelayedList();
  void UpdateMetaData(const sTimeSensitiveUpdate* update);
  void AFDelayedListFlush();
  std::uint32_t AFDelayedUpdatesPending() const;
  // Returns the time of the move in microseconds, or 0 if it is refused because the lens is being parked.
  std::uint32_t StartMoveToPosition(std::uint16_t target, bool standby);
  sSoftLanding::Conditions MoveConditions() const;
  void LensMove(std::uint16_t position, std::uint16_t fraction);
  void FocusTimerStart(std::uint32_t nanoseconds);
  static void TimerISRCallBack(std::uint64_t periods, void* filter);
  void FocusStepRequest();
  void FocusSettle(std::uint16_t position, std::uint32_t durationUs);
  void FSMFocusMovement2Next();
  void FSMFocusMovementDone();
  void FSMFocusMovement2ParkDone();
  void LensStandbyStart();
  static void LensStandbyTask();
  void LensStandbyExecute();
  void FSMFocusStandby2Inf();
  void AFMultistepVCMReset();
  void FocusInit();
  void FocusStart();
  std::uint16_t LensPositionDue() const;
  void FocusDeinit();
  void FocusAbort();  // Brings the focus machine to rest when the stream stops in the middle of a move.
  void FocusDriverInitCheck();
  void FocusDriverReset();
  // Posts a data message of `length` bytes that starts with `data`. Returns kFailed without a pipe or without room.
  int DataPost(eCICOutput output, const void* data, std::size_t bytes, std::uint8_t length);

  // The stabiliser and the actuator's position sensor: CImageCaptureTq6OIS.cpp.
  static const sCFSMElem oisFSMDefinition[];
  static const sCFSMElem apsFSMDefinition[];
  void FSMSOisEventProcessNext();
  void FSMSOisEventNextDropped() {}
  void FSMSOisEventHallReady() {}
  void FSMSApsEventProcessNext();
  void FSMSApsEventNextDropped() {}
  void FSMSApsEventSensorReady() {}
  int OisSignalProcess(COisDevice* device);
  int ApsSignalProcess(CAutoFocusDevice* device);
  static void OisTimerISRCallBack(std::uint64_t periods, void* filter);
  std::uint32_t OisLoopRateAdjust(std::uint32_t rate);  // Returns 0 if the timer runs.
  void CmdOisActuatorSet(std::int16_t x, std::int16_t y);
  void CmdOisParamSet() {}
  void CmdApsActuatorSet() {}
  void FieldEndstopCalibration(sCICApsFieldCalibration*) {}
  void FieldEndstopCalibrationSet(const sCICApsFieldCalibration*) {}
  void OisStop();
  void OisModeSwitchPost(const sOisModeSwitch& request);
  void TriggerOisModeSwitchEnter(std::uint32_t mode) { OisModeSwitchPost({mode, 1}); }
  void TriggerOisModeSwitchExit() { OisModeSwitchPost({0, 0}); }
  void CameraAlignmentCalibrationDataSet(const sCameraAlignmentCalInfo& info);
  void CameraOisExtendedStrokeSet(bool on);
  void OisMountingSend();  // The lens controller forgets it with each start of the cameras.
  void WexolBoostModeProcess();
  void NoGelDetection();

  // Flash: CImageCaptureTq6Flash.cpp.
  static const sCFSMElem flashFSMDefinition[];
  void FSMFlashOffFrameDone();
  void FSMFlashRequestedFrameDone();
  void FSMFlashPreflash1Start();
  void FSMFlashPreflashCommon();
  void FSMFlashPreflash1AEUpdate();
  void FSMFlashPreflash1AWBUpdate();
  void FSMFlashPreflash2Start();
  void FSMFlashPreflashAFUpdate();
  void FSMFlashPreflash2AEUpdate();
  void FSMFlashPreflash2AWBUpdate();
  void FSMPreflashDone();
  void FSMPMainflashDelayDone();
  void FSMPMainflashAEDone();
  void FSMFlashMainFlashSettingApplied();
  void FSMFlashMainFlash1FrameDone();
  void FSMFlashMainFlash1Done() { FSMFlashMainFlash1Done2AWB(); }
  void FSMFlashMainFlash1Done2AWB();
  void FSMFlashMainFlash2FrameDone();
  void FSMFlashMainFlash2Done();
  void FSMFlashCancel();
  void FSMFlashRest();
  void FlashPost(eFlashEvent event);  // For the events that may begin or end the use of the LEDs.
  void FlashFinish();
  sFlashMetaData& FlashStatus();
  void MainFlashFrameSet(bool lit);
  void MainFlashFrameRequest();
  void MainFlashArm(CStrobeDriver& strobe);
  void FlashOutputProgram(CImageSensor& sensor);
  bool FlashSwitchesOis() const;
  void FlashTimerStart(std::uint32_t milliseconds);
  void FlashTimerStop();
  void FlashMeasurementAwait(std::uint32_t frames);

  // Switches of the sensor's context: CImageCaptureTq6Context.cpp.
  static const sCFSMElem contextSwitchFSMDefinition[];
  static const sCFSMElem contextsFSMDefinition[];
  // Returns true if a switch has been requested, and false if the sensor's configuration serves both contexts.
  bool ContextRequest(eContextSwitchConfiguration from, eContextSwitchConfiguration to);
  void ContextFrameRateTake(std::uint32_t config);
  void FSMEventNormal2LowLight();
  void FSMEventNormal2QudraFullRes();
  void FSMEventQudraFullRes2Normal();
  void FSMEventLowLigth2Normal();
  void FSMEventLowLigth2HighFPS();
  void FSMEventLowLightHighFPS2LowLight();
  void FSMEventNormal2HighFPS();
  void FSMEventHighFPS2Normal();
  void FSMEventAEHighFPS2Normal();
  void FSMContextSwitchInit() { ContextSwitchInit(); }
  void FSMEventContextSwitchFsync();
  void FSMEventContextSwitchCompleted();
  void FSMEventContextSwitchStop() {}
  void ContextSwitchInit();
  void SensorConfigurationSwitch();
  void ContextSwitchAEUpdate(const sCImageSensorConfig* oldConfig, const sCImageSensorConfig* newConfig);
  void ContextExposureFit(sAEMetaData& ae, std::uint64_t light, const sCImageSensorConfig& mode);
  void ContextCaptureEnque(const sCImageSensorConfig& from, const sCImageSensorConfig& to);
  void AEUpdatesDrain();

  // The projector: CImageCaptureTq6Projector.cpp.
  void ProjectorInit();
  void ProjectorReset();
  void ProjectorRelease();
  void ProjectorStart();
  void ProjectorStop();
  void ProjectorSequenceStop();  // leaves the projector ready for the next sequence
  void ProjectorControl();
  void ProjectorTableStep();
  void ProjectorFirstModeApply();
  // True while the projector fires a sequence: its pulses last as long as `initial_.exposureUs`, and so does exposure.
  bool ProjectorDecidesExposure() const;
  std::uint32_t ProjectorExposureUs();
  bool ProjectorExposureSet(std::uint32_t microseconds);
  void ProjectorExposureForget();
  // Takes an eEmissionCommand. Arming waits until the chip is on. Off, only EMISSION_OFF disarms it.
  void ProjectorDeviceControl(bool on, std::uint32_t command);
  void ProjectorPowerOnWait();
  ProjectorMode ProjectorModeGet() const;
  static void ProjectorModePrint(const char* label, const ProjectorMode& mode);
  void ProjectorModeReport(sCIspMetaDataSharedProjector& out);
  void ProjectorErrorNotify(std::uint32_t code, std::uint32_t value) const;
  bool RadarSupervises() const;
  void ProjectorMetaUpdate(bool modeRecord);
  void TestMiscUpdate(bool start);
  void ProjectorAllow();
  void ProjectorRearm();  // after a refused pulse
  void ProjectorPowerOn();
  void ProjectorPowerOff();
  void ProjectorLUTUpdate(const ProjectorMode* mode, std::uint32_t index, std::uint32_t parameter);
  void ProjectorSequenceEnd(std::uint32_t slot);  // Writes {64, 0} into the sequence's first unused slot.
  void ProjectorSeqCreate(bool activate);
  void ProjectorCtrlTblRebuild();  // Runs ProjectorBuildCtrlTbl under the lock, if there is a control table.
  void ProjectorBuildCtrlTbl();
  void ProjectorCtrlUpdate(ic::ProjectorTable table);  // An empty table is refused.
  void ProjectorScriptLoad(const char* text);
  void ProjectorScriptEnable();
  int CmdProjectorScriptSet(std::uint32_t address, std::uint32_t length);

  // The projector's supervision: CImageCaptureTq6ProjectorSafety.cpp.
  void TarvekSafetyUpdate();
  bool ProjectorSafetyCheck();  // Returns false if it has just switched the projector off.
  void ProjectorErrorFilter(std::uint32_t code);
  void ProjectorErrorsDecode();
  void OvercurrentTrack(std::uint32_t code);
  enum class eProjectorCheck { LastPulse = 0, NextPulse = 1, Dump = 2, DumpAtOnce = 3 };
  void ProjectorConfigCheck(eProjectorCheck phase);
  void ProjectorPulseRecord();
  void ProjectorNextPulseCheck();
  void ProjectorHistoryDump(bool withPauses);
  // Returns kFailed for a window while the radar is off, and for the end of one that has not begun.
  int ProjectorTarvekSignal(std::uint32_t signal, std::uint32_t state, std::uint32_t lead);
  void RadarEmissionAnnounce();
  bool UsesTimerWindow() const;
  void ProjectorTimerWindowUpdate();
  int ProjectorTimerStart(std::int64_t microseconds);
  void ProjectorUpdateTarvekWindow();
  // `record` has room for seven words.
  void ProjectorSafetyQuery(std::uint32_t* state, std::uint32_t* offCount, std::uint32_t* record, std::uint64_t bytes);
  void ProjectorTarvekDump() {}
  void OnProjectorTimer();
  static void ProjectorTimerISRCallBack(std::uint64_t timer, void* filter);

  // Replay and reprocessing: CImageCaptureTq6Reprocess.cpp.
  static const sCFSMElem replayFSMDefinition[];
  virtual void RawImageProcessIOSetup(CBuffer* raw, sMetaData* frame, const HostMetaData& hostMetadata);
  virtual void RawImageProcessSizeSetup(const sCImageSensorConfig* mode, const sCIspMetaDataSharedInput& input);
  virtual void RawInputTrigger();
  virtual void RawProcessingDone();
  virtual void ReplayFrameMetaInputSetup(sReplayControl* replay, sMetaData* frame);
  virtual void ReplayFrameRawInputSetup(sReplayControl* replay, sMetaData* frame);
  void ReplayInputProgram(const sReplayControl& replay);
  void ReplayInputLeave();                                 // It does nothing while no frame is read.
  virtual int ReplayFrameTrigger(sReplayControl* replay);  // Returns 0 if the frame's source has started.
  virtual void ReplayTriggerSIFRFrame();
  virtual void ReplayStart(sReplayControl* replay);
  virtual void ReplayStop(sReplayControl* replay);
  virtual std::uint32_t ReplayGetDMAInputIndex();
  virtual std::uint32_t InputSourceGet(int kind);
  void CmdReplay(const ICCmd::Replay& request);
  void FSMProcessReplayCmd();
  void ReplayAbort();
  void ReplayGiveUp();
  void ReplayReplyDefer(sReplayRequest& request, bool* failed);
  void ReplayReplyRelease(sReplayRequest& request);
  void ReplayFrameBegin(eIcEvent event);
  void ReplayFrameForget();
  bool ReplayReadMetaDataFile();
  bool ReplayFileRead(const char* name, CReplayFile& file, std::uint64_t bytes);
  HostMetaData ReplayStoredRecord() const;
  // The host can change a record's directory at any time, so its first section is found only once.
  void HostMetaDataConvert(const HostMetaData& stored, const sCIspMetaDataSharedInput& input, sMetaData* frame);
  void ReplayHostMetaDataConvert(const HostMetaData& stored, const sCIspMetaDataSharedInput& input, sMetaData* frame);
  void StoredModeTake(const HostMetaData& stored, const sCIspMetaDataSharedInput& input, sMetaData& frame);
  void FramePropertiesTake(sMetaData& frame);
  void RawImageProcess(CBuffer* raw, CBuffer* frameRecord, CBuffer* hostRecord, CBuffer* output);
  void RawImageProcessInPause(CBuffer* raw, CBuffer* hostRecord, CBuffer* output);
  void DevicesAttach();

  // Time of flight: CImageCaptureTq6Tof.cpp.
  void TofFrameSeqInit();  // The operations below need a sensor that has been through this.
  void TofRelease();
  void TofTimersRelease();
  void TofInitModuleNVM();
  void TofInitCtrlLoop();
  void TofUpdateTempMeasurements();
  void TofAgileClockingParamsUpdate();
  void ScheduleBankRepConfigISR(std::uint64_t frameDoneTime, std::uint64_t durationNs);
  bool IsTofComplianceModeEnabled() const { return tof_.complianceMode != IcTofState::kComplianceOff; }
  bool IsDnlActive();
  std::uint32_t TofFrameSeqConfigureHW();
  std::uint32_t TofFrameSeqOnFrameDone();
  void TofStartInternalFSyncTimer();
  void TofOnFakeFSyncTimer();
  void applyNextFrameConfig();
  int TofPreloadFrame(const sCIspTofBankCommandParams* bank, const sCIspTofFrameConfig* frame, bool derate);
  int TofFrameSeqAddFrame(const sCIspTofBankCommandParams* bank, const sCIspTofFrameConfig* frame, std::uint32_t id,
                          bool derate);
  int TofFrameSeqAddOffsetFrame(const sCIspTofBankCommandParams* bank, const sCIspTofBankXyShiftParams* shift,
                                const std::uint8_t* spots, const sCIspTofGlobalConfig* global, std::uint32_t id,
                                std::uint32_t flags);
  int TofFrameSeqCreateSequence(const sCIspTofFrameSequences* sequences);
  void TofStartComplianceMode(std::uint32_t mode, bool oneShot);
  int TofConfigureBuiltinSequence(std::uint32_t id, std::uint32_t intensity, std::uint32_t a, std::uint32_t b,
                                  std::uint32_t bank);
  int TofCurrAgileFreqArraySet(std::uint32_t index, const std::uint32_t* values, std::uint32_t count);
  void TofEnableInternalFSync(bool on);
  void TofSetInternalFSyncFPS(std::uint32_t rate);
  std::uint32_t TofGetInternalFSyncFPS() const;
  void TofUseFrameConfigLaserIntensity(bool use);

  std::uint64_t channel_;          // In the system, 0 to 3.
  std::uint64_t port_;             // The index of the sensor interface.
  CIOObject* commandHost_ = this;  // The object whose task serves this filter's commands.
  bool hasTask_ = false;
  bool ownsTriggers_ = true;  // Until a task takes them over.
  bool initialised_ = false;
  ResourceId lock_ = 0;
  SemaphoreId triggers_[IC_TRIGGER_COUNT] = {};

  // The record of the frame that is being prepared; null while the stream is stopped. It lies in the output metadata
  // buffer or, while the pool has no buffer, in `detachedRecord_`. It is copied from frame to frame.
  sMetaData* record_ = nullptr;
  sMetaData detachedRecord_;

  // For each way in which the sensor reads out, by GetSensorConfigMode.
  struct NoiseCharacterisation {
    sSensorNoiseModel model;
    std::uint32_t isoBase;
    std::uint32_t isoSecond;
  };
  NoiseCharacterisation noiseTable_[13] = {};

  CIcMachine<eIcState, eIcEvent> fsm_;
  CIcMachine<eFlashState, eFlashEvent> flashFsm_;
  CIcMachine<eFocusState, eFocusEvent> focusFsm_;
  CIcMachine<eCsState, eCsEvent> contextSwitchFsm_;
  CIcMachine<eCtxState, eCtxEvent> contextsFsm_;
  CIcMachine<eOisState, eOisEvent> oisFsm_;
  CIcMachine<eApsState, eApsEvent> apsFsm_;
  CIcMachine<eReplayState, eReplayEvent> replayFsm_;

  // The state, by topic. A record is made of parts that live equally long, and the end of a part's name tells how long:
  //
  // Part         | Written by                                     | Ends with
  // -------------|------------------------------------------------|-----------------------------------------------
  // Wishes       | the host's commands, for all streams           | another command; some also in StreamStateReset
  // StreamWishes | the host's commands, for one stream            | that stream, in CaptureDataStop
  // Stream       | what happens in a stream                       | StreamRenew, when the host starts the next one
  // Sequence     | a series, a still or a flash that is under way | its end, or SequencesEnd when a stop cuts it
  // IcHandOver   | a stream or the host, for the next one         | the end of the next one
  //
  // What stands in a record itself belongs to the camera, and outlasts them all: queues, tasks that may still run, what
  // the hardware holds. What belongs to a single frame is in that frame's record. Some values of `initial_`,
  // `sideData_`, `pair_` and `times_`, and `geometry_.staged`, end with a stream without being in such a part: they are
  // reset by hand.
  IcDevices devices_;
  IcModuleState module_;
  IcTimers timers_;
  IcCommandState commands_{this};
  IcStreamState stream_;
  IcInitialSettings initial_;
  IcHandOver handOver_;
  IcSifrState sifr_;
  IcSideDataState sideData_;
  IcPauseState pause_;
  IcPairState pair_;
  IcFrameState frame_;
  IcBuffers buffers_;
  IcTimes times_;
  IcErrorCounters errors_;
  IcDebugState debug_;
  IcGeometryState geometry_;
  IcBlackLevelState blackLevel_;
  IcHostMetaState hostMeta_;
  IcExposureState exposure_;
  IcFocusState focus_;
  IcOisState ois_;
  IcFlashState flash_;
  CImageCaptureTq6* const self_ = this;
  FlashLamps ownLamps_{{&self_, 1}};
  FlashLamps* lamps_ = &ownLamps_;  // Those of its pair, if it belongs to one.
  IcContextState context_;
  IcProjectorState projector_;
  IcReplayState replay_;
  IcTofState tof_;
};
