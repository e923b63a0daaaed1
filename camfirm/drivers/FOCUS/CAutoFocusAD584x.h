/*
 * Drives a focus coil through an 11-bit DAC and holds the calibration, limits and estimates that
 * turn a lens height or logical position into a code. Open-loop moves by logical position pass
 * through the DAC window to ApsDACWrite, which the derived class supplies along with register
 * setup and hall orientation. Heights are integers in 1/256 µm; codes are signed around mid-scale,
 * and adding 1024 gives the DAC value. Reset sends the driver's drive words and control bits
 * again, so the state kept here outlasts a chip reset. New limits rebuild the window through
 * updateAFDACLimits.
 */
#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusOis.h"
#include "camfirm/drivers/FOCUS/lens/ApsCalibration.h"
#include "camfirm/drivers/FOCUS/lens/EndStopClamp.h"
#include "camfirm/drivers/FOCUS/lens/Optics.h"

// What the AD5843 and the AD5844 share: an 11-bit focus DAC with ringing control, and a sensor of the lens height
// (APS).
//
// Set the APS calibration before the OIS calibration, which resets the chip and so sends both. The calibration and
// recalibration run the live estimate on stored readings and leave them in the sensor frame, so the next estimate needs
// a new frame. All calls must come from one task.
class CAutoFocusAD584x : public CAutoFocusOis {
 public:
  using CAutoFocusOis::Info;
  int Info() const override;
  int Reset() override;
  void PowerOn() override;
  void PowerOff() override;
  int ControlRegSet() override;
  // Stores the wish alone; the bit reaches the chip with the next ControlRegSet.
  void ThermalShutdownEnableSet(bool enable) override { thermalShutdown_ = enable; }
  float GetLensTemperture(float previous) override;
  void SetPWM(std::int8_t oisMode, std::int8_t focusMode) override;
  // The sensors need their bias, so these switch it on whatever the argument says.
  void SetOISBias(bool) override { BiasSwitchOn(oisBias_, chip_.oisBiasBits); }
  void SetAPSBias(bool) override { BiasSwitchOn(apsBias_, chip_.apsBiasBits); }

  // Limits and the open loop. FocusEnable and FocusLimitsSet take 10-bit values.
  int FocusEnable(bool enable, std::uint16_t parkDac) override;
  void FocusLimitsSet(std::uint16_t min, std::uint16_t max) override;
  void FocusLimitsGet(std::uint16_t* min, std::uint16_t* max) const override;
  void NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) override;
  void NativeFocusLimitsGet(std::uint16_t* min, std::uint16_t* max, std::uint16_t* units) const override;
  // Eleven bits give DAC values from 0 to 2047.
  std::uint16_t NativeDacUnitsGet() const override { return 11; }
  void FocusDACLimitingEnable(bool enable) override;
  void FocusMacroLimitingMode(std::uint32_t mode) override;
  int UpdateZGravity(float gravityZ, bool apply) override;
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;
  using CAutoFocusOis::MoveToPosition;
  int MoveToPosition(std::uint16_t position, std::uint16_t fraction) override;
  int MoveToPositionVelOL(std::uint16_t position) override;  // APSMaintainDACVelOL does the writing
  // Starts from the last accepted code, not from the requested target, and adds mid-scale because
  // the window counts in DAC values: code -24 is looked up as 1000.
  std::uint16_t GetLogicalOLPosFromCurrentDAC() override { return FullWindow().PositionOf(focusCode_ + kMidScale); }
  std::uint16_t DoZtoOLMapping(std::uint16_t position) override;
  void GetOLTargetPosition(std::int16_t code, int* z, float gravityZ) override;
  int GetZGCOLTarget() override;

  // Calibration and sensing.
  void APSCalibrationDataSet(const sApsCalData* data) override;
  // Hands out the whole calibration, including what the driver has changed in it since it was set.
  void APSCalibrationDataGet(sApsCalData* data) override { *data = cal_; }
  void APSVkfCalibrationDataGet(float* atNeutral, float* atMacro) override;
  void APSGainGet(float* gain) override { *gain = cal_.vcmHighPrecision * kMilliamperesPerCode; }
  void ApsGetGravitySag(float* sag) override;
  void ApsGetValueAtStops(std::uint16_t* bottomWest, std::uint16_t* bottomEast, std::uint16_t* topWest,
                          std::uint16_t* topEast) override;
  void SetAPSRaw(std::int16_t west, std::int16_t east, float temperature) override;
  void ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance, bool read) override;
  void ApsGetCoilTemp(int* resistance, int* temperature) override { *resistance = *temperature = 0; }  // not measured
  void APSDeltaGetTempCorrZ(int* z) override { *z = Focus::ToZ(delta_); }
  void APSInternalDataGet(CAutoFocusApsMetaDataSample* sample) override { *sample = sample_; }
  float ApsBzCorrection(float code) override;

  // Moves by Z.
  void APSPositionToDAC(int z, int neutral, std::int16_t* code) override;
  void APSMoveToPositionOL(int z, int* drive) override;
  void APSMoveToPositionVelOL(int z, int* drive) override;
  void APSMaintainDACVelOL() override;
  void ApsSetRawActuatorValue(std::int16_t code) override;
  // Records the limited code without a bus transfer. GetAFCurrent and the logical position follow
  // it at once.
  void ApsSetRawActuatorValueManual(std::int16_t code) override { focusCode_ = LimitedCode(code); }
  void APSGetRawActuatorValue(std::int16_t* code) override { *code = focusCode_; }
  void APSGetLastDriveValue(int* drive) override { *drive = lastDrive_; }
  // The argument is ignored. The sign of the code is kept, so code -100 reports about -14.66 mA.
  float GetAFCurrent(int) override { return focusCode_ * kMilliamperesPerCode; }

  // Ringing control (ARC).
  int FocusARCControlSet(std::uint32_t value) override;
  int ARCModeSet(std::uint32_t mode) override;
  int ARCOnOff(bool on) override;
  int EnableAFRingingControlSet(std::uint8_t enable) override;
  int EnableAFRingingControlGet(std::uint8_t* enable) const override;

  // Optics, offsets and end stops.
  void APSGetFocusOffset() override;
  // A calibrated focal length of 0 means there is none, and the lens's nominal value takes over.
  std::uint32_t GetNominalEFL() const override { return cal_.EFL != 0 ? cal_.EFL : Lens().efl; }
  void UseNominalEFL() override;
  void SetEFLTemperatureCoe(float coefficient) override { temperatureCoefficient_ = coefficient; }
  // Depends on the last height estimate, so a stale z_ gives a stale factor.
  int ApsGetDDF() override { return Focus::DistortionFactor(cal_, z_); }
  int APSGetOpticalFocusPosition(int z) override;
  int APSGetZEstimateFromDi(int imageDistance) override;
  int APSGetPositionFromObjectDistance(int inverseDistance) override;
  void GetHyperFocalObjectDistance(int efl, float* blur, int* distance) override;
  void SetRecalibratedOffsetValue(int offset, bool fromSystem) override;
  void SetRecalibratedApsRawOffsetValue(std::int16_t west, std::int16_t east, float temperature, std::int16_t code,
                                        int oisX, int oisY, bool fromSystem) override;
  // The offset is stored in units of the sensor reading, so it is divided by the slope of
  // Linearised. The constant C0 plays no part in a difference: with a slope of 2, 10 µm becomes 5.
  void ApsSetZOffsetEst(float z) override { offsets_.estimate = Quotient(z, cal_.APS_Lin_C1); }
  void ApsGetZOffsetEst(float* withOffset, float* estimate, float* relative) override;
  void ApsGetZOffsetEstBesc(float* withOffset, float* estimate, float* relative) override;
  void ApsSetZOffsetBottomStop(float z) override;
  Geometry GeometryGet() const override { return {bottomStop_, neutralHeight_, macroHeight_}; }
  void OpticalOffsetSet(std::int32_t offset) override { focusOffset_.offset = offset; }
  void EndStopOffsetSetAside() override { offsets_.endStop = 0; }
  // Leaves offsets_.endStop alone; EndStopOffsetSetAside clears that one.
  void ZOffsetEstimatesClear() override { offsets_.estimate = offsets_.bottomStop = 0; }
  void APSEndStopClampCompute(int target, int measured, int* clamped) override;
  void setEndStopClampFlag(int mode) override;
  std::int32_t ApsBottomEndStopClampGet() const override { return clamp_.Bottom(); }
  std::int32_t ApsTopEndStopClampGet() const override { return clamp_.Top(); }

  // The stabiliser.
  void OisCalibrationDataSet(const sOisCalData* data) override;
  void OisStandby() override { OisPowerDown(); }
  void OisTriggerPositionRead() override { FrameReadTrigger(chip_.frameBytes); }
  void OisGetRawSensorMeasurement(std::int16_t* x, std::int16_t* y, bool read, std::int16_t* apsWest,
                                  std::int16_t* apsEast) override;
  void OisGetPosition(int* x, int* y, bool read) override;
  void OISGetAFInterOffset(float* x, float* y) override;
  void OisGetLastPositionWoFudge(int* x, int* y) override;
  void OisGetPositionWoFudge(int x, int y, int* plainX, int* plainY) override;
  void OisHardStopsGet(int* maxX, int* minX, int* maxY, int* minY, bool limited, std::uint8_t) override;

 protected:
  // Subtracted from a DAC value to get a signed code: DAC 0 is code -1024, 1024 is 0 and 2047 is
  // 1023.
  static constexpr int kMidScale = 1024;
  // The two are reciprocals and must change together, since some paths multiply by one and some by
  // the other.
  static constexpr float kCodesPerMilliampere = 6.8233333f, kMilliamperesPerCode = 0.14655593f;
  static constexpr std::uint16_t kAddress = 0x3C, kLowAddress = 0x1C;
  static constexpr std::uint16_t kThermalShutdownStatus = 0x0040;
  static constexpr std::uint8_t kEndStopWithoutDrive = 0x01;  // of apsCalibrationOption

  // What differs between the chips in registers, control bits, frame length and temperature scale.
  // Shared methods read it through chip_ and so need no branch on the chip type.
  struct Chip {
    const char* className;
    std::uint8_t hallTrim, afeOffset, oisBias, apsBias, afeGain, ringing;  // registers
    std::uint16_t oisBiasBits, apsBiasBits;                                // of the control word
    std::uint16_t controlBits;                                             // that exist
    std::uint16_t defaultAfeGain;
    std::uint8_t frameBytes;
    float temperatureZero, temperatureCountsPerDegree;
  };
  // Wide makes LimitsMacroEnd true by default, which permits the fixed macro margin in
  // MacroLimitedWindow.
  enum class eGroup { None, Wide, Tele };

  // The terms that an estimate takes off the reading.
  struct Interference {
    // A term left at 0 takes nothing off the reading.
    float oisPosition = 0, drive = 0, self = 0;
  };

  CAutoFocusAD584x(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address, const Chip& chip);

  // A probe powers the actuator's rail first. Its end hands the rail to the driver, or switches it off if there is
  // none.
  static sPowerRailInfo ProbeBegin(std::uint64_t channel);
  static CAutoFocusDevice* ProbeEnd(CAutoFocusDevice* driver, const sPowerRailInfo& rails, std::uint64_t channel);
  // Reset reaches pure virtual methods such as RegistersInit and ApsDACWrite. The call therefore
  // belongs in a derived constructor, where they exist, and not in the constructor of this class.
  void FirstReset(const char* logSource);  // ends a constructor

  virtual eGroup Group() const = 0;
  virtual Focus::NominalLens Lens() const = 0;
  virtual void ChipInfo(const Focus::Dump&) const {}

  // The chip.
  virtual void RegistersInit() = 0;
  // Reset calls this after sending the hall trim, even if the revision reads 0, and ignores the
  // result.
  virtual int InitInnerLoop() { return 0; }
  virtual bool ThermalShutdownIsOn() const { return thermalShutdown_; }
  void ShadowsQueue() const;
  // Reset forces the write because the chip has lost a code that the driver still remembers. Moves
  // through FocusWrite do not force it.
  virtual int ApsDACWrite(std::int16_t code, bool force) = 0;
  // Takes an unsigned DAC value and limits the signed code: 1024 becomes 0.
  int FocusWrite(std::uint16_t dac) override { return ApsDACWrite(LimitedCode(dac - kMidScale), false); }
  std::uint16_t UpdateARCControl(std::int16_t code, std::int16_t previous, std::uint16_t ringing);

  // The DAC window.
  void updateAFDACLimits();
  // Sets the optical travel from which the macro margin is worked out. An override changes the
  // window without affecting GetNominalEFL.
  virtual std::uint32_t MacroLimitEfl() const { return GetNominalEFL(); }
  virtual bool LimitsMacroEnd() const { return Group() == eGroup::Wide; }
  // Runs at the end of every updateAFDACLimits, when limitedWindow_ is already new.
  virtual void ApsCalculateSearchRange() = 0;
  void MacroAndInfinityDerive();
  bool GravityIsStale() override;
  // Gravity updates shift the drive just while the device is active.
  bool FollowsGravity() const override { return state_ == DEVICE_ACTIVE; }
  Focus::CouplingRange GroupBzLimits() const;
  void UpdateBzLimits() { bzLimits_ = GroupBzLimits(); }
  // With sagCodes_ at -40, gravity 1 gives 0, gravity 0 gives -20 and gravity -1 gives the full
  // -40.
  float SagShift(float gravityZ) const { return (1 - gravityZ) / 2 * sagCodes_; }

  // Calibration.
  virtual void SensorOptionsTake();
  virtual void NeutralAdopt() {}         // after the candidate is known
  virtual void BottomStopModelDerive();  // by the end stop's height
  virtual void CalibrationFinish() {}
  void ApsGetNeutralPosition();
  void ApsCalculateLinearRange();
  int Evaluate(Focus::StoredReading reading, int oisX = 0, int oisY = 0);
  int BottomStopEvaluate(int oisX, int oisY);
  virtual bool RecalibratesAtOisPosition() const { return false; }
  virtual bool UsesThinLensOffset() const = 0;
  virtual std::int32_t CalibrationStopZ() const { return range_.bottomStop; }
  // A straight line through the reading, in contrast to the polynomial in Height. ApsSetZOffsetEst
  // relies on its slope.
  double Linearised(double delta) const { return cal_.APS_Lin_C0 + cal_.APS_Lin_C1 * delta; }
  double Height(double delta) const { return Focus::Polynomial({cal_.APS_Delta_C, 3}, delta); }  // µm

  // The steps of an estimate.
  Focus::OisInteraction OisInteraction(int oisX, int oisY);
  float SelfGain() const;
  float Reading(bool read, bool firstOnly);
  void EstimateFinish(float reading, const Interference& terms, int* z);

  // Moves. A sensitivity is in mA per µm.
  std::int32_t Neutral() const { return static_cast<std::int32_t>(neutralPosition_); }
  // Gravity 1 leaves the lens at neutral, and gravity -1 moves it by twice halfSag_.
  std::int32_t RestingZ() const { return Focus::Truncated(Neutral() + (1.0 - gravity_) * halfSag_); }
  // The height is taken relative to neutral and in µm, since the calibrated curve starts there; z
  // itself is in 1/256 µm.
  double SecantAt(double z) const { return Focus::Secant(cal_.aps_vcm_d_Delta, Focus::Micrometres(z - Neutral())); }
  double NearNominal(double sensitivity) const;
  double WithinCalibratedFactors(double sensitivity) const;
  static std::int32_t CodeOf(double sensitivity, double z);
  static std::int32_t DriveOf(int code, double sensitivity);
  // Keeps a target within the closed loop's limits, which start at 20 µm and 220 µm.
  int LimitedZ(int z) const { return Clamp(z, closedLoopLimits_.low, closedLoopLimits_.high); }
  std::int16_t checkBzClampLimits(std::int32_t code, double lowFactor, double highFactor) const;
  virtual double OpenLoopSensitivity(double z) const { return SecantAt(z); }
  virtual void OpenLoopDrive(int z, std::int32_t code, double sensitivity) = 0;

  // The stabiliser.
  virtual Codes HallOrient(Codes readings) const = 0;
  // A chip whose loop rescales the hall readings overrides this to undo the scaling, and falls
  // back on this version while the loop is open.
  virtual Focus::Pair<float> HallCorrect(Codes hall) const;
  virtual bool OisGainsAdapt() const = 0;
  // Passes before the final one may change the hall matrix alone. The final one also brings the
  // drive matrix and its inverse up to date.
  virtual void OisUpdateNonlinGains(Focus::Pair<float> micrometres, bool final) = 0;
  // Does nothing for a chip that has no inner loop to load.
  virtual void OisCalibrationInnerLoopDataSet() {}
  void OisMatricesSet();

  // A reference, so the description given to the constructor must outlive the driver.
  const Chip& chip_;
  // ControlRegSet builds the control word from these, so they have to match what the chip should
  // have after a reset.
  bool oisBias_ = false, apsBias_ = false, thermalShutdown_ = false;
  std::uint16_t afeOffsetReg_ = 0, oisBiasReg_ = 0, apsBiasReg_ = 0, afeGainReg_ = 0;
  std::uint16_t focusPwm_ = 2;
  // Both start true, so the first write carries the PWM mode even if the code equals the
  // remembered one. ControlRegSet clears them.
  bool focusWordDue_ = true, oisPwmChanged_ = true;
  std::int16_t focusCode_ = 0;  // the last that the chip accepted

  struct {
    // ShadowsQueue sends this word as it stands. Its low byte starts out equal to period.
    std::uint16_t word = 0x019F;
    std::uint16_t period = 0x9F;
    bool active = true, enabled = true, requested = true;
    // MoveToPosition sets this before it writes.
    bool firstStep = false;
  } ringing_;

  sApsCalData cal_;
  float sensitivityFactor_ = 1;
  // Any value but 0 permits the fixed macro margin.
  std::uint32_t macroLimitingMode_ = 1;
  // Set by UpdateZGravity and cleared by Reset.
  bool gravitySeen_ = false;
  Focus::OpenLoopModel openLoop_;
  // Half the sag, because RestingZ multiplies it by 1 - gravity, which runs from 0 to 2. SagShift
  // halves that factor itself and so needs the full sag in sagCodes_.
  std::int32_t halfSag_ = 0;
  float sagCodes_ = 0;                                // negative
  std::int32_t neutralHeight_ = 0, macroHeight_ = 0;  // where the stabiliser's interaction was measured
  std::int32_t bottomStop_ = 0;
  float bottomFaceUp_ = 0, bottomFaceDown_ = 0;  // linearised, µm
  Focus::CouplingRange bzLimits_ = {-448, 896};
  Focus::LinearRange range_;
  float stopDeltas_[2] = {};  // at the bottom and the top end stop
  // 220 * 256 is 220 µm. The constructor takes its first limits from these two, and
  // MacroAndInfinityDerive replaces all three later.
  std::int32_t zMacroUp_ = 220 * 256, zInfDown_ = 20 * 256, zInfUp_ = 0;

  // The base's z_ is the estimate, zFeedback_ its linearised form and zGcol_ the open-loop model's.
  bool oisInteraction_ = true, selfInteraction_ = true;
  float delta_ = 0;  // the last corrected reading
  Focus::SensorOffsets offsets_;
  CAutoFocusApsMetaDataSample sample_;

  Focus::FocusOffset focusOffset_;
  float referenceImageDistance_ = 0;  // mm
  Focus::EndStopClamp clamp_{{}};
  std::int32_t lastTarget_ = 0;  // of the outer loop
  std::int32_t lastDrive_ = 0;
  // MoveToPositionVelOL sets it without writing to the chip.
  std::int16_t baseCode_ = 0;  // of the velocity loop
  Focus::VelocityDamper damper_;

  // hall_ is rebuilt from baseHall_ for the present displacement, so the base matrices must keep
  // the values without nonlinear terms.
  Focus::Matrix hall_, baseHall_, baseDrive_;
  Focus::Pair<float> focusCoupling_;
  Focus::Pair<int> plainOisPosition_;

 private:
  // The flag is passed by reference, so one body serves both biases. If it is already set, the bus
  // is left alone.
  void BiasSwitchOn(bool& state, std::uint16_t bits);
  Focus::DacWindow MacroLimitedWindow() const;
};
