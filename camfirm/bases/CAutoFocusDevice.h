#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriverPeripheral.h"
#include "camfirm/bases/LensApsMode.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

struct CAutoFocusApsMetaDataSample;
struct sAFTSDDetectionVar;
struct sApsCalData;
struct sApsWexolCalData;
struct sInnerLoopParams;

// How software steps a move in one direction. Positions are logical, delays in µs.
struct CAutoFocusSoftwareSlewRateConfigGet {
  std::uint16_t limit = 0;
  std::uint16_t stepSize = 0;
  std::uint32_t stepDelay = 0;
  std::uint16_t slewLimit = 0;
  std::uint16_t slewStepSize = 0;
  std::uint32_t slewStepDelay = 0;
  bool stepControl = false;  // stepped moves are allowed
  std::uint16_t rate = 0;
  std::uint16_t maxStep = 0;
  std::uint32_t buffer = 0;
};

struct CAutoFocusDeviceInfoGet {
  std::int16_t rawActuatorValue = 0;
};

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The base of every focus-actuator driver. An operation that an actuator does not support gives the default shown here.
//
// Logical positions run from 0 (infinity) to 255 (macro); limits are DAC codes. Actuators with an absolute position
// sensor (APS) also work with Z, the lens height in µm as 8.8 fixed point. GCOL is their gravity-compensated open loop.
class CAutoFocusDevice : public CDeviceDriverPeripheral {
 public:
  static constexpr std::uint32_t kNoApsController = 23;
  static constexpr std::uint16_t kDacUnits = 10;  // bits

  // `id` is the chip's bus address.
  CAutoFocusDevice(const char* name, CObject* parent, CSMBusController* controller, std::uint64_t id)
      : CDeviceDriverPeripheral(name, parent, sDeviceId{id}, controller) {}

  using CObject::Info;
  int Info() const override;
  int Reset() override { return 0; }
  int Standby(bool on) override { return 0; }
  void PowerRailUpdate(const sPowerRailInfo* rails) override { powerRails_ = *rails; }

  // The chip.
  virtual int Start() { return 0; }
  virtual int ControlRegSet() { return 0; }
  virtual bool IsDeviceActive() const { return false; }
  std::uint16_t InitFailureGet() const { return initFailure_; }  // non-zero: the chip refused its set-up
  virtual bool GetThermalShutdownStatus(sAFTSDDetectionVar* detection) { return false; }
  virtual void ThermalShutdownEnableSet(bool enable) {}
  virtual int FocusEnable(bool enable, std::uint16_t parkDac) { return 1; }
  virtual void SetPWM(std::int8_t oisMode, std::int8_t focusMode) {}
  virtual void SetOISBias(bool on) {}
  virtual void SetAPSBias(bool on) {}
  void AFDeviceInfoGet(CAutoFocusDeviceInfoGet* info) const { *info = deviceInfo_; }
  void AuxWordSet(std::uint64_t channel) { channel_ = channel; }  // the camera channel, set by the probe
  std::uint64_t AuxWordGet() const { return channel_; }
  // The semaphore is signalled when a triggered position read has completed.
  void I2CCompletionSignalSet(SemaphoreId semaphore) { completion_ = semaphore; }

  // Moves. `fraction` counts 1/65536 of a position.
  virtual int MoveToPosition(std::uint16_t position) = 0;
  virtual int MoveToPosition(std::uint16_t position, std::uint16_t fraction) { return 0; }
  virtual int MoveToPositionVelOL(std::uint16_t position) { return 0; }
  virtual void MoveForward();
  virtual void MoveBackward();
  virtual std::uint16_t PositionGet() const { return position_; }
  virtual void PositionSet(std::uint16_t position) { position_ = position; }  // without moving
  virtual std::uint16_t FocusDACPositionGet() const { return dac_; }
  void StepSizeSet(std::uint16_t step) { stepSize_ = step; }
  std::uint16_t StepSizeGet() const { return stepSize_; }
  virtual std::uint32_t SettlingTimeGet() const { return 25'000; }  // µs
  virtual void SlewRateControlEnable(bool enable) { slewRateControl_ = enable; }
  virtual void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                bool towardsInfinity) const;

  // Parking and unparking, a step for each call. They return 1 when done; else call again after the delay, in ns.
  virtual int InfinityToStandby(std::uint32_t* delay);
  virtual std::uint32_t InfinityToStandbyDelayGet() const { return 0; }
  virtual int StandbyToInfinity(std::uint32_t* delay);
  virtual std::uint32_t StandbyToInfinityDelayGet() const { return 0; }

  // Limits.
  virtual void FocusLimitsSet(std::uint16_t min, std::uint16_t max);
  virtual void FocusLimitsGet(std::uint16_t* min, std::uint16_t* max) const;
  virtual void NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) { FocusLimitsSet(min, max); }
  virtual void NativeFocusLimitsGet(std::uint16_t* min, std::uint16_t* max, std::uint16_t* units) const;
  virtual std::uint16_t NativeDacUnitsGet() const { return kDacUnits; }
  virtual void ClosedLoopFocusSearchLimitsSet(std::int32_t high, std::int32_t low) { closedLoopLimits_ = {high, low}; }
  void APSGetGCOLLinearEnds(std::int32_t* high, std::int32_t* low) const;  // either may be null
  virtual void FocusDACLimitingEnable(bool enable) { dacLimiting_ = enable; }
  virtual void FocusMacroLimitingMode(std::uint32_t mode) {}

  // Gravity along the optical axis, in g. The override is in 1/256 g; values beyond 1 g are refused with 1.
  virtual int UpdateZGravity(float gravityZ, bool apply);
  virtual int FocusGravityZOverride(bool enable, std::int16_t gravityZ);
  // Overrides it, and also updates the window. A refused value changes nothing.
  int GravityZImpose(bool enable, std::int16_t gravityZ, bool apply);
  void GravityZSet(float gravityZ) { gravityZ_ = gravityZ; }
  float GravityZGet() const { return gravityZ_; }
  virtual void ApsGetGravitySag(float* sag) {}

  // Ringing and slew-rate control by the chip.
  virtual int FocusARCControlSet(std::uint32_t value) { return 1; }
  virtual int FocusISRCEnableSet(bool on) { return 1; }
  virtual int ARCOnOff(bool on) { return 1; }
  virtual int ARCModeSet(std::uint32_t mode) { return 1; }
  virtual int EnableAFRingingControlSet(std::uint8_t enable) { return 1; }
  virtual int EnableAFRingingControlGet(std::uint8_t* enable) const;

  // Temperatures, in °C.
  virtual float GetLensTemperture(float previous) { return kReferenceTemperature; }
  void ActuatorTemperatureSet(float temperature) { actuatorTemperature_ = temperature; }
  virtual void ApsGetCoilTemp(int* resistance, int* temperature) {}
  float CorrectForTempTo25(float value, float temperature) const;
  float CorrectForTempFrom25(float value, float temperature) const;

  // What the actuator offers, and the versions of the controllers that its calibration asks for.
  bool ApsAvailableGet() const { return apsAvailable_; }
  void ApsAvailableSet(bool available) { apsAvailable_ = available; }
  bool GcolAvailableGet() const { return gcolAvailable_; }
  void GcolAvailableSet(bool available) { gcolAvailable_ = available; }
  std::uint8_t ApsFlagGet() const { return apsFlag_; }
  void ApsFlagSet(std::uint8_t flag) { apsFlag_ = gcolAvailable_ ? flag : apsFlag_; }
  void GainFactorSet(float factor) { gainFactor_ = factor; }
  void VelocityWeightSet(float weight) { velocityWeight_ = weight; }
  void DacClampEnableSet(bool enable) { dacClamp_ = enable; }  // moves by Z keep to the gravity window
  virtual std::uint32_t ApsClosedLoopControllerGet() const { return kNoApsController; }
  virtual std::uint32_t ApsInnerLoopControllerGet() const { return kNoApsController; }
  virtual std::uint32_t ApsGcolControllerGet() const { return kNoApsController; }

  // Sensing the position. With `read` or kApsRead the chip is asked first.
  enum eApsSensing : std::uint32_t { kApsStored = 0, kApsRead = 1 << 0, kApsEvaluation = 1 << 1 };
  virtual void APSTriggerPositionRead() {}
  virtual void ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance, bool read) {}
  virtual void SetAPSRaw(std::int16_t west, std::int16_t east, float temperature) {}
  virtual void APSGetPosition(int* z, int oisX, int oisY, float current, bool read) {}
  virtual void APSDeltaGetPosition(int* z, int oisX, int oisY, float current, std::uint32_t how) {}
  virtual void APSDeltaGetTempCorrZ(int* z) {}
  std::int32_t ApsZGet() const { return z_; }
  std::int32_t ApsZGcolGet() const { return zGcol_; }
  std::int32_t ApsZFeedbackGet() const { return zFeedback_; }
  virtual std::int32_t APSGetLastZFeedbackValue() const { return zFeedback_; }
  std::int16_t ApsGcolValidGet() const { return gcolValid_; }
  virtual void APSInternalDataGet(CAutoFocusApsMetaDataSample* sample) {}
  virtual float APSGetOisInterOffset(const sApsWexolCalData& neutral, const sApsWexolCalData& macro, float x, float y,
                                     float driveX, float driveY) {
    return 0;
  }
  virtual void OISGetAFInterOffset(float* x, float* y) {}
  virtual void APSSetB1B2(std::int16_t b1, std::int16_t b2) {}
  virtual float ApsBzCorrection(float drive) { return 0; }
  float OisBlendGet() const { return oisBlend_; }

  // Driving by Z. `drive` receives what was achieved.
  virtual void APSMoveToPosition(int z, int* drive) {}
  virtual int APSMoveToPosition(int z, int* drive, int reference) { return APSGetPositionFromObjectDistance(z); }
  virtual void APSMoveToPositionOL(int z, int* drive) {}
  virtual void APSMoveToPositionVelOL(int z, int* drive) {}
  virtual void APSMaintainDACVelOL() {}
  virtual void APSPositionToDAC(int z, int reference, std::int16_t* dac) {}
  virtual void APSGetRawActuatorValue(std::int16_t* dac) {}
  virtual void ApsSetRawActuatorValue(std::int16_t dac) {}
  virtual void ApsSetRawActuatorValueManual(std::int16_t dac) {}
  virtual void APSGetLastDriveValue(int* drive) {}
  virtual float GetAFCurrent(int z) { return 0; }
  virtual std::uint16_t GetLogicalOLPosFromCurrentDAC() { return 0; }
  virtual std::uint16_t DoZtoOLMapping(std::uint16_t position) { return position; }
  virtual void GetOLTargetPosition(std::int16_t dac, int* z, float gravityZ) {}
  virtual int GetZGCOLTarget() { return 0; }
  std::uint32_t ApsGetNeutralPositionValue(bool driveReference) const;

  // End stops and offsets. Outputs that are null are skipped.
  virtual void ApsGetValueAtStops(std::uint16_t* bottomWest, std::uint16_t* bottomEast, std::uint16_t* topWest,
                                  std::uint16_t* topEast) {}
  virtual std::uint32_t ApsGetBzNearEndStop(std::int16_t* near, std::int16_t* endStop, bool top) { return 0; }
  virtual void APSEndStopClampCompute(int target, int measured, int* clamped) {}
  virtual void setEndStopClampFlag(int mode) {}
  std::uint32_t EndStopClampFlagGet() const { return endStopClampMode_; }
  virtual std::int32_t ApsBottomEndStopClampGet() const { return 0; }
  virtual std::int32_t ApsTopEndStopClampGet() const { return 0; }
  void ZOffsetEstUseSet(bool use) { useOffsetEstimate_ = use; }
  void ZOffsetCorrectionSet(float micrometres) { zOffsetCorrection_ = micrometres; }
  virtual void ApsGetZOffsetEst(float* withOffset, float* estimate, float* relative);
  virtual void ApsGetZOffsetEstBesc(float* withOffset, float* estimate, float* relative);
  virtual void ApsSetZOffsetEst(float z) {}
  virtual void ApsSetZOffsetBottomStop(float z) {}
  virtual void ZOffsetEstimatesClear() {}  // those that the two operations above have set
  virtual void APSGetFocusOffset() {}
  std::int32_t ApsRecalibratedOffsetGet() const { return recalibratedOffset_; }

  // Calibration.
  virtual void APSCalibrationDataSet(const sApsCalData* data) {}
  virtual void APSCalibrationDataGet(sApsCalData* data) {}
  virtual void APSVkfCalibrationDataGet(float* atNeutral, float* atMacro) {}
  virtual void APSGainGet(float* gain) { *gain = 0; }
  virtual void SetRecalibratedBetaValues(std::int16_t west, std::int16_t east) {}
  virtual void SetRecalibratedOffsetValue(int offset, bool fromSystem) {}
  virtual void SetRecalibratedApsRawOffsetValue(std::int16_t west, std::int16_t east, float temperature,
                                                std::int16_t dac, int oisX, int oisY, bool keep) {}
  virtual void SetOisNeutralPosition(float x, float y) {}

  // Optics. Focal lengths are mm in 16.16 fixed point.
  virtual std::uint32_t GetNominalEFL() const { return 0; }
  virtual std::uint32_t ApsGetEFL() { return 0; }
  virtual int ApsGetDDF() { return 0; }
  virtual void UseNominalEFL() {}
  virtual void SetEFLTemperatureCoe(float coefficient) {}
  virtual void GetHyperFocalObjectDistance(int efl, float* blur, int* distance) {}
  virtual int APSGetOpticalFocusPosition(int z) { return 0; }
  virtual int APSGetZEstimateFromDi(int imageDistance) { return 0; }
  virtual int APSGetObjectDistance(int opticalPosition) { return 0; }
  virtual int APSGetPositionFromObjectDistance(int inverseDistance) { return 0; }
  // The logical position that focuses at a distance in 8.8 fixed point; 0 in modes without a known range of Z.
  void APSGetZLogicalFocusPosFromObjectDist(int distance, eLCAbsolutePositionSystemMode mode, int* position);
  void GetAFSensitivityUmPerFwDac(eLCAbsolutePositionSystemMode mode, float* micrometres) const;
  // The lens's offset in steps of `sensitivity` µm, and the logical positions of the two nominal limits.
  void GetDefaultFocusPositionInfo(std::uint32_t efl, float hyperfocal, float sensitivity, float* offset,
                                   float* infinityPosition, float* macroPosition) const;

  // What the lens-control driver reads and sets beside the calibration. Heights are µm in 8.8 fixed point.
  struct Geometry {
    std::int32_t bottomEndStop = 0;
    std::int32_t dualHeightN = 0, dualHeightM = 0;  // at which the stabiliser's effect on the sensor is calibrated
  };
  virtual Geometry GeometryGet() const { return {}; }
  virtual void OpticalOffsetSet(std::int32_t offset) {}
  virtual void EndStopOffsetSetAside() {}  // clears the offset of the last recalibration
  virtual void OffsetCorrModeSet(std::uint32_t scheme) {}
  bool HallSensorsAdd() const { return sensorsAdd_; }
  void ClosedLoopFocusSearchLimitsGet(std::int32_t* high, std::int32_t* low) const {
    *high = closedLoopLimits_.high;
    *low = closedLoopLimits_.low;
  }

  // The chip's own position loop.
  virtual bool HasApsInnerLoop() const { return false; }
  virtual void ApsInnerLoopParamSet(const sInnerLoopParams* parameters) {}
  virtual void ApsInnerLoopGainSet(float gain) {}
  virtual int ApsInnerLoopEnable(bool on) { return 1; }
  virtual bool ApsInnerLoopSettled(std::uint32_t count) { return true; }
  virtual int ApsInnerLoopClose(bool close) { return 1; }

 protected:
  static constexpr float kReferenceTemperature = 25.0f;
  static constexpr std::uint32_t kDefaultNeutralPosition = 21760;

  struct ZRange {
    std::int32_t high = 0;
    std::int32_t low = 0;
  };

  std::uint16_t Address() const { return static_cast<std::uint16_t>(id_); }

  std::uint64_t channel_ = kNoId;
  sPowerRailInfo powerRails_;
  CAutoFocusDeviceInfoGet deviceInfo_;
  SemaphoreId completion_ = 0;
  std::uint16_t initFailure_ = 0;

  bool slewRateControl_ = true;
  bool dacLimiting_ = false;
  std::uint16_t resetPosition_ = 0;
  std::uint16_t position_ = 0;
  std::uint16_t stepSize_ = 10;
  std::uint16_t minDac_ = 0;
  std::uint16_t maxDac_ = 0;
  std::uint16_t dac_ = 0;
  std::uint16_t standbyStep_ = 3;  // DAC codes for each step of parking
  std::uint16_t infinityPeakDac_ = 0;
  std::uint16_t macroPeakDac_ = 0;
  std::uint16_t infinityNominalDac_ = 0;
  std::uint16_t macroNominalDac_ = 0;

  float gravityZ_ = 0;
  float gravityOverrideValue_ = 0;
  bool gravityOverride_ = false;
  bool gravityUpdatePending_ = false;

  float sensitivity_ = 0;            // µm per mA
  float dacCurrent_ = 0;             // mA per DAC code
  float infinityChartDistance_ = 0;  // mm
  float macroChartDistance_ = 0;
  float temperatureCoefficient_ = 0;  // per °C
  float actuatorTemperature_ = 0;

  bool apsAvailable_ = false;
  bool gcolAvailable_ = false;
  std::uint8_t apsFlag_ = 0;
  std::int16_t gcolValid_ = 0;
  std::uint32_t neutralPosition_ = kDefaultNeutralPosition;
  std::uint32_t neutralMargin_ = 12800;
  ZRange closedLoopLimits_;
  ZRange gcolLinearEnds_;
  std::int32_t z_ = 0;
  std::int32_t zGcol_ = 0;
  std::int32_t zFeedback_ = 0;
  std::int32_t recalibratedOffset_ = 0;
  std::uint32_t endStopClampMode_ = 0;
  bool dacClamp_ = false;
  bool useEndStopDac_ = true;  // the coil's coupling changes between the end stops
  bool useOffsetEstimate_ = false;
  bool useDeltaEfl_ = false;
  bool sensorsAdd_ = false;  // the two hall channels have the same sign
  float zOffsetCorrection_ = 0;
  float oisBlend_ = 0;
  float gainFactor_ = 1.0f;
  float velocityWeight_ = -1.5f;
};

#pragma GCC diagnostic pop
