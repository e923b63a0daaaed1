#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "camfirm/bases/COisDevice.h"
#include "camfirm/drivers/FOCUS/ActuatorRecords.h"
#include "camfirm/drivers/FOCUS/aps/CApsModelDrv.h"
#include "camfirm/drivers/LensCtrlDrv/AfTestScript.h"
#include "camfirm/drivers/LensCtrlDrv/COisModelDrv.h"
#include "camfirm/drivers/LensCtrlDrv/LensCtrlState.h"
#include "camfirm/drivers/LensCtrlDrv/LensMetaRecords.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/drivers/VIS/AdaptiveBandwidth.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

class CImageSensor;
class CLensService;
class DegradedOISMode;
struct _sLensCtrlDrvEventHandler;
struct sMetaData;
struct sMotionDataMeta;

// What the actuator's three coils draw, in steps of 0.6 / 4096 A.
struct sDynamicVoltageCurrent {
  std::int16_t coil[3] = {};  // the stabiliser's two, then the focus coil
};

// Closes one camera's position loops: that of the focus actuator with its absolute position system (APS), and that of
// the optical image stabiliser (OIS). Every millisecond TimerEvent starts a read of the hall sensors, and its
// completion leads to I2CEvent, which computes and sends the next drive. Positions are µm in 8.8 fixed point.
//
// The driver belongs to the lens controller's task. Only the metadata switches, PropertyAccess and CmdAFTestScriptSet
// may be called from another. There is always a focus device; operations on an absent capability do nothing.
class CLensCtrlDrv : public CObject {
 public:
  using ApsMode = eLCAbsolutePositionSystemMode;
  using OisMode = eLCOpticalImageStabilizationMode;

  struct Semaphores {
    SemaphoreId eventSemaphore;       // a sensor read has completed
    SemaphoreId modeSwitchSemaphore;  // a switch of the stabiliser's mode has settled
  };
  enum eProperty : std::uint32_t {
    PROPERTY_OIS_MODE_SWITCH = 0x522,
    PROPERTY_OIS_TRACKING_RESET = 0x523,
    PROPERTY_UNSUPPORTED = 0x538,
    PROPERTY_TEST_SCRIPT = 0x730,
  };

  // `captureContext` is the focus state machine of a capture filter that steps the lens itself, or null.
  CLensCtrlDrv(const char* name, CObject* parent, CAutoFocusDevice* focusDevice, COisDevice* oisDevice,
               CImageSensor* imageSensor, const CFSM::Machine* captureContext, Semaphores semaphores,
               std::uint32_t channel, std::uint32_t rateHz, _sLensCtrlDrvEventHandler* eventHandler);
  ~CLensCtrlDrv() override;

  CAutoFocusDevice& FocusDevice() const { return focus_; }
  COisDevice* OisDevice() const { return oisDevice_; }
  CImageSensor* ImageSensor() const { return imageSensor_; }

  // Life cycle and events.
  int Start(bool resume);
  int Stop();
  void Suspend();
  bool IsInSafeMode() const { return safeModeCount_ != 0; }
  void RecoverFromSafeMode();
  void TimerEvent();
  void I2CEvent();
  void MotionDataProcess(const sMotionDataMeta* motion, bool aps, bool ois);
  void MoveToPosition(std::uint16_t position, std::optional<std::uint16_t> fraction = {});
  void TemperatureReadout();
  float LensTemperatureFiltered() const { return lensTemperatureFiltered_; }
  int LensTemperatureGet(std::int32_t* centiCelsius);
  void PWMModeset(std::int8_t oisMode, std::int8_t focusMode) { focus_.SetPWM(oisMode, focusMode); }
  int EnableAFRingingControlSet(std::uint8_t on) { return focus_.EnableAFRingingControlSet(on); }
  int EnableAFRingingControlGet(std::uint8_t* on) const { return focus_.EnableAFRingingControlGet(on); }
  void SetPowerRegOffset(std::uint32_t offset) { powerRegOffset_ = offset; }
  sDynamicVoltageCurrent getCurret() const { return {{ois_.rawDrive[0], ois_.rawDrive[1], aps_.rawDriveForCurrent}}; }
  std::uint32_t PropertyAccess(std::uint32_t id, std::uint32_t value, bool write);
  std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) override;
  // Returns 0, -5 for an empty text, -2 while a script runs, or -1 without memory.
  int CmdAFTestScriptSet(std::span<const char> text, bool append);

  // Metadata. Each frame takes the first four in their order, between ProcessFVSync and ProcessRVSync.
  int UpdateInternalMetaData(sMetaData* meta);
  int UpdateHostMetaData(HostMetaData host, std::uint64_t frameTime);
  int CopyHostMetaData(HostMetaData copy, HostMetaData host) const;
  int NewFrame(const sMetaData* meta);
  int ProcessFVSync();
  int ProcessRVSync();
  void EnableApsMetaData(bool on) { apsMetaEnabled_ = on; }
  void EnableApsReducedMetaData(bool on) { apsReducedMetaEnabled_ = on; }
  void EnableOisMetaData(bool on) { oisMetaEnabled_ = on; }
  void EnableStatsMetaData(bool on) { statsMetaEnabled_ = on; }
  void MetaLogCollectSet(bool on);
  const Lens::LogCounters& ApsLogCounters() const { return apsCounters_; }
  const Lens::LogCounters& OisLogCounters() const { return oisCounters_; }

  // The focus loop. Modes that do not exist are ignored.
  void ApsModeSet(ApsMode mode);
  void ApsAutoModeUpdate(ApsMode request);
  ApsMode ApsModeGet() const;
  bool IsLensHeldByLoop() const;  // which then compensates gravity, too
  ApsMode ApsRequestedModeGet() const { return aps_.requestedMode; }
  int ApsInnerLoopSet(bool enable);
  void ApsSelectController(eAbsolutePositionSystemController version);
  void ApsPositionSet(std::int32_t position);
  sLCApsPosition ApsPositionGet() const;
  void ApsOutputDisturbanceSet(std::int32_t offset) { aps_.outputDisturbance = offset; }
  void ApsInputDisturbanceSet(std::int32_t offset) { aps_.inputDisturbance = offset; }
  void ApsDistanceSet(std::int32_t distance);
  sLCApsDistance ApsDistanceGet() const { return {aps_.objectDistance, aps_.opticalFocusPosition}; }
  std::uint32_t ApsGetEFL() { return HasApsOrGcol() ? focus_.ApsGetEFL() : 0; }
  void APSGetZLogicalFocusPosFromObjectDist(int distance, ApsMode mode, int* position) {
    focus_.APSGetZLogicalFocusPosFromObjectDist(distance, mode, position);
  }
  void ApsFocusOffsetOverwrite(std::int32_t offset, bool fromSystem);
  void ApsReCalSet(std::span<const std::uint8_t> info);  // ignores data too short for the module's block
  void ApsRawOffset(std::int16_t west, std::int16_t east, std::int16_t temperature, std::int16_t dac, int x, int y);
  void ApsActuatorSet(std::int16_t value);
  void ApsActuatorGet(std::int16_t* value);
  void ApsAfeBiasOn(bool on) { focus_.SetAPSBias(on); }
  void ApsVerboseFlag(bool on);
  void AFSearchLimitsSet(std::uint32_t high, std::uint32_t low);

  // The settings of the focus loop's start-up calibration.
  void ApsOffsetSelectCorrMode(eLCAPSOffsetCorrScheme scheme);
  void ApsOffsetCorrModeSet(eLCAPSOffsetCorrScheme scheme);
  void ApsOffsetCalParamSet(const sLCApsOffsetEstCal& settings);
  void ApsOffsetCalParamGet(sLCApsOffsetEstCal* settings) const;
  void ApsStartupCalStatsGet(sLCApsStartupCalStats* stats) const;
  void EnableOffsetCorrection(bool on);
  void ApsOffsetCalculationEnable(bool on);
  void ApsOffsetForceBackupMode(bool on);
  void APSClampingModeSet(eLCAPSClampingMode mode);
  void APSClampingModeGet(eLCAPSClampingMode* mode) const;
  void ApsControlArchSet(std::uint32_t architecture);
  void ApsILGainSetManual(std::uint32_t gain);
  void ApsOpticalOffsetSetManual(std::uint32_t offset);
  void EnableCLToOLFocusPosMapping(bool on) { clToOlMapping_ = on; }
  void AFSyncForFactoryEnableSet(bool on) { afSyncForFactory_ = on; }
  bool AFSyncForFactoryEnableGet() const { return afSyncForFactory_; }

  // The stabiliser. Modes that do not exist are ignored.
  void OisModeSet(OisMode mode);
  OisMode OisModeGet() const { return oisMode_; }
  void OisModeSwitchEnter(OisMode mode);
  void OisModeSwitchExit();  // does nothing unless a switch is in force
  void OisModeSwitchSettled() { modeSwitch_.settling = false; }
  int OisInnerLoopSet(bool enable);
  void OisSelectController(eOpticalImageStabilizatioController version);
  void OisPositionSet(std::int32_t x, std::int32_t y);
  void OisPositionGet(sLCOisPosition* position);
  void OisOutputDisturbanceSet(std::int32_t x, std::int32_t y);
  void OisInputDisturbanceSet(std::int32_t x, std::int32_t y);
  void OisActuatorSet(std::int16_t x, std::int16_t y);
  void OisActuatorGet(std::int16_t* x, std::int16_t* y);
  void OisBoostModeSet(eLCOpticalImageStabilizationBoostMode mode);
  eLCOpticalImageStabilizationBoostMode OisBoostModeGet() const { return boostMode_; }
  void OisAfeBiasOn(bool on);
  std::uint16_t OisTemperatureGet();
  void OisEndstopGet(sLCOisEndstops* stops) const;
  void OisActivePreviewLimit(std::int32_t limit) { ois_.holdLimit = limit; }
  void OisVerboseFlag(std::uint32_t flags);
  void OisSetFFWOverride(bool on);
  void OisContactStopValueSet(std::uint32_t micrometres);
  std::uint32_t OisContactStopValueGet() const { return oisContactStopBuffer_ / Lens::kMicrometre; }
  // Another task may call these two. The mounting takes effect with the next motion sample, and the sensor's new
  // calibration with the next frame or start.
  void OisMountingSet(const sLCOisMounting& mounting);
  void OisCalibrationRenew() { oisCalibrationDue_ = true; }
  sLCOISPosition GetLensPosition();  // powers the stabiliser's sensors for one reading; needs an OIS device

  // The factory calibrations block the task for seconds and leave the focus loop in manual mode. Without APS they leave
  // the record as it is.
  void ApsFieldCalibration(sLCApsFieldCalibration* record);
  void ApsFieldCalibrationSet(const sLCApsFieldCalibration& record);  // ignores the record of another module
  void AfIdentCalibration(sLCAfIdentCalibration* record);
  void VkfIdentCalibration(sLCVkfIdentCalibration* record);
  void ApsVkfIntrCalibration(sLCApsVkfIntrCalibration* record);
  void VkfEndStopCalibration(sLCVkfEndStopCalibration* record);

  // Switches that the lens controller's properties write.
  bool apsDeviceHold = false;       // GCOL runs through a controller, and the chip's ringing control stays off
  bool apsModeSwitchArmed = false;  // the automatic mode may fall back to GCOL
  bool apsSaturationTrace = false;
  std::uint32_t apsModeSwitchTrace = 0;
  sLCOISPosition adjacentLensPosition;  // of the other rear camera's stabiliser

 private:
  class Bench;
  struct ApsStep;
  enum class eLoopKind { kNone, kOisOnly, kApsOnly, kApsAndOis, kGcol };
  enum class eLimits { kDevice, kClamped };

  static constexpr std::uint32_t kNoPowerRegister = 0xFFFF'FFFF;
  static constexpr std::int32_t kGravityMargin = 73 * Lens::kMicrometre;
  static constexpr std::uint32_t kMotionGapUs = 30'000;
  static constexpr int kDbgDump = 50;

  // What the last sample before a thermal shutdown has read.
  struct TsdRecord {
    bool detected = false, primed = false;
    std::int32_t apsPosition = 0, oisPosition[2] = {};
    sAFTSDDetectionVar readings;
  };

  bool HasAps() const { return focus_.ApsAvailableGet(); }
  bool HasApsOrGcol() const { return HasAps() || focus_.GcolAvailableGet(); }
  eLoopKind LoopKind() const;
  static int InnerLoopState(const CFSM::Machine* fsm);
  static int InnerLoopPost(CFSM::Machine* fsm, Lens::eInnerLoopEvent event);
  CFSM::Machine* InnerLoopCreate(const sCFSMElem* definition, Lens::eInnerLoopState state);
  void I2CEventApsOis();
  void MotionGapCheck(std::uint64_t time);
  void TemperatureUpdate();
  bool DetectTSDEvent(const std::int32_t (&oisPosition)[2]);
  void BackupModesEnter();
  void CalibrationRestart();
  std::uint32_t TestScriptControl(std::uint32_t request);
  void RunAFTestScript();
  void ScriptCommandRun(const Lens::ScriptCommand& command);

  void ApsInit();
  void ApsInitParameter();
  void ApsCalibrationLoad();
  void ApsClosedLoopPrepare();
  void ApsStart(bool keepTarget);
  void ApsStop();
  void ApsTargetsSet(std::int32_t position) { aps_.target = aps_.openLoopTarget = position; }
  void ApsTargetFromDistance();
  std::int32_t ApsNeutralTarget() const;
  void ApsGainAdapt();
  void ApsPositionReport();
  void ApsILGainSet(std::uint32_t gain);
  void InnerLoopGainApply(float gain);
  void ApsRunModeStore(ApsMode mode);
  void ApsModeEffects(ApsMode from, ApsMode to, bool closedLoopChosen);
  void RingingControlSet(bool on);
  void ApsSelectControllerRunTime();
  void ApsUpdateTemperatureDisturbanceEst(float celsius);
  void I2CEventApsOnly();
  void RunAps(ApsMode mode, int x, int y, float current, std::uint64_t time, CLensService* history);
  void ApsMeasure(ApsStep& step, int x, int y, float current, CLensService* history);
  bool ApsCalibrationsRun(const ApsStep& step);
  void ApsDrive(ApsStep& step, bool calibrationEnded);
  void ApsClosedLoopStep(ApsStep& step, bool calibrationEnded);
  void ApsStepReport(const ApsStep& step);
  void ApsStepRecord(const ApsStep& step);
  void ApsInnerLoopCheckSettle(bool force);
  void ApsRecalibrationApply(std::uint32_t project);
  static int ApsInnerLoopEnable(void* driver);
  static int ApsInnerLoopDisable(void* driver);
  static int ApsInnerLoopClose(void* driver);

  void EstimationReset();
  void EndStopSearchReset();
  void ApsSaturationCheck(std::int16_t rawW, std::int16_t rawE);
  void ApsEndStopCalibration(std::int32_t zFeedback);
  void EndStopFirstCommand();
  void EndStopApproach();
  bool EndStopIsCalm() const;
  void ApsUpdateStabilityMonitor(std::int32_t target, std::int32_t zG, std::int32_t z, std::int16_t gcolValid);
  void OvershootTrack(float z);
  void OffsetConvergenceCheck();
  void OffsetTimeoutCheck(std::int16_t gcolValid);
  void APSEstimateOffset(std::int16_t gcolValid);
  float DeviceOffsetEstimate() const;
  void APSDoModeSwitch(bool force);
  void CalibrationFail(std::uint32_t status);
  void VerdictRecord();
  void ApsMotionDataProcess(const sMotionDataMeta& motion);

  void OisInit();
  void OisCalibrationLoad();
  void OisInitParameter();
  void OisStart();
  void OisStop();
  void OisInnerLoopCheckSettle();
  void OisModeSwitchSettle(OisMode mode);
  sLCOisEndstops OisLimits(bool videoSet, std::uint8_t select) const;
  sLCOisEndstops OisHardStopPosGet(eLimits limits) const;
  sLCOisEndstops OisModeLimits() const;
  void OisTargetClamp(const sLCOisEndstops& limits);
  void OisGravityOffsetConstrained(std::int32_t (&offset)[2]) const;
  void OisGravityOffsetConstrainedVideo(std::int32_t (&offset)[2]) const;
  void OisStep(std::uint64_t time);
  void OisClosedLoopStep(std::uint64_t time);
  void OisUpdateExternalDisturbanceEst(const std::int32_t (&position)[2], const int (&drive)[2]);
  void OisMotionDataProcess(const sMotionDataMeta& motion);
  void OisMotionLost();
  void OisStillTarget(const _sQuaternion& attitude);
  void OisVideoTarget(const _sQuaternion& attitude, double seconds);
  void OisDegradedTarget(const _sQuaternion& attitude, double seconds);
  void OisMotionDataToTarget(const _sQuaternion& rotation);
  double OisFocalLength() const;
  std::array<double, 2> OisImageShift(const _sQuaternion& rotation) const;
  bool OisSettlingEstimator();
  void OisUpdateSettlingStats();
  void OisUpdateWexolStatus(std::uint32_t& status) const;
  static int OisInnerLoopEnable(void* driver);
  static int OisInnerLoopDisable(void* driver);
  static int OisInnerLoopClose(void* driver);

  void OisSampleRecord(std::uint64_t time, const int (&plain)[2]);
  void OisSampleLog(std::uint64_t time);
  void OisSampleStatistics(const sLCOisEndstops& limits);
  void MotionSampleLog(const sMotionDataMeta& motion);
  void OisFrameReduce();
  void OisSummaryFill(Lens::Summary& summary) const;
  void ApsSummaryFill();
  void LogsTransfer(HostMetaData host, std::uint64_t frameTime);

  void FieldEndstopCalibration(sLCApsFieldCalibration& record);
  void GravityFit(sLCApsFieldCalibration& record, float restPosition, float nominalSag);
  void AFPlantCal(sLCAfIdentCalibration& record);
  void WexolPlantCal(sLCVkfIdentCalibration& record);
  void APSWExolCal(sLCApsVkfIntrCalibration& record);
  void WexolEndStopCal(sLCVkfEndStopCalibration& record);

  CAutoFocusDevice& focus_;
  COisDevice* const oisDevice_;
  CImageSensor* const imageSensor_;
  const CFSM::Machine* const captureContext_;
  _sLensCtrlDrvEventHandler* const eventHandler_;
  const Semaphores semaphores_;
  const std::uint32_t channel_;
  eLoopKind loopKind_;
  Lens::SensorRead oisRead_, apsRead_;
  std::uint32_t oisTicksPending_ = 0;
  std::uint32_t powerRegOffset_ = kNoPowerRegister;

  float lensTemperature_ = 25;  // °C
  float lensTemperatureFiltered_ = Lens::ApsLoop::kNoTemperature;
  bool lensTemperatureOverride_ = false;  // the image sensor gives the temperature
  std::uint32_t safeModeCount_ = 0;
  bool safeModeActive_ = false;  // until the host has been told
  bool tsdForce_ = false, tsdOisOff_ = false;
  TsdRecord tsdRecord_;
  std::int32_t tsdApsOffset_ = 0;

  CPooledLock driverLock_;  // guards the script
  Lens::AfTestScript afTestScript_;

  // The models keep pointers to the calibrations.
  sApsCalData apsCalData_;
  sOisCalData oisCalData_;
  CApsModelDrv* apsModel_ = nullptr;
  COisModelDrv* oisModel_ = nullptr;
  DegradedOISMode* degradedOis_ = nullptr;
  CFSM::Machine* apsInnerLoopFsm_ = nullptr;
  CFSM::Machine* oisInnerLoopFsm_ = nullptr;

  Lens::ApsLoop aps_;
  Lens::ApsCalibration cal_;
  Lens::SaturationCheck saturation_;
  Lens::EndStopSearch endStop_;
  Lens::OffsetEstimation offset_;
  Lens::Motion motion_;
  bool clToOlMapping_ = false, afSyncForFactory_ = false;
  sLCApsFieldCalibration storedFieldCalibration_ = {};
  std::uint64_t calMotionIndex_ = 0;

  OisMode oisMode_ = LC_OIS_MODE_OFF;
  eLCOpticalImageStabilizationBoostMode boostMode_ = LC_OIS_BOOST_OFF;
  Lens::OisLoop ois_;
  sLCOisMounting oisMounting_;
  double oisAlignment_[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};  // the mounting's rotation matrix, row by row
  bool oisAlignmentDue_ = false, oisCalibrationDue_ = false;
  Lens::OisModeSwitch modeSwitch_;
  _clkblk* oisTimer_ = nullptr;
  std::uint32_t oisInnerLoopSettleCount_ = 0;
  ABWC_WorkerStruct abwcWorkers_;
  std::int32_t oisContactStopBuffer_ = kGravityMargin;
  bool oisTrackingResetRequest_ = false;
  bool oisCommandSeen_ = false;  // since the last frame
  bool esdRecoveryEnable_ = false, esDetectionEnable_ = false, dynamicEsBufferEnable_ = false;
  sLCDynamicEsBuffer dynamicEsBuffer_;
  std::uint64_t lastMotionTime_ = 0;  // time codes: of the last motion sample,
  std::uint64_t lastGapCheck_ = 0;    // and of that or the last gap found since
  std::uint8_t lastFeedForwardByte_ = 0;
  eXwqMotionRate lastMotionRate_ = XWQ_MOTION_RATE_NORMAL;

  bool apsMetaEnabled_ = false, apsReducedMetaEnabled_ = false, oisMetaEnabled_ = false, statsMetaEnabled_ = false;
  bool metaLogCollect_ = false, frameSummaryDone_ = false;
  Lens::LogCounters apsCounters_, oisCounters_;
  Lens::ApsFrameSums apsFrameSums_;
  Lens::OisFrameSums oisFrameSums_;
  Lens::OisLog* oisLog_ = nullptr;  // the logs are null if the heap had no room
  Lens::ApsLog* apsLog_ = nullptr;
  Lens::ApsReducedLog* statsLog_ = nullptr;
  Lens::OisFrameMeta oisFrameMeta_ = {};
  Lens::ApsFrameMeta apsFrameMeta_ = {};
  Lens::MotionFrameMeta motionFrameMeta_ = {};
  Lens::Summary lensSummary_ = {};
};
