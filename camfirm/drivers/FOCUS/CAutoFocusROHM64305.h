/*
 * Declares a driver that positions a lens in two ways over one DAC. Logical positions go through
 * TargetSet, which keeps the request so that UpdateZGravity can limit it afresh, and Z moves go
 * through MoveTake, which turns travel into current and codes. Calibration values and the set
 * limits feed updateAFDACLimits, and gravity narrows the resulting window further. Sensing turns a
 * frame into the heights that damping and the optical queries read. Both kinds of move share dac_
 * and rawDac_, so whichever comes last decides where the lens goes.
 */
#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusROHM64303.h"
#include "camfirm/drivers/FOCUS/lens/EndStopClamp.h"
#include "camfirm/drivers/FOCUS/lens/Optics.h"

// A focus actuator that senses the lens height by the difference of two hall channels.
//
// The probe does not reset the chip: its owner does, after setting the calibration, whose register values the reset
// sends. Calibrations run the live estimate on stored readings and leave them in the sensor frame, so the next estimate
// needs a new frame. All calls must come from one task.
class CAutoFocusROHM64305 final : public CAutoFocusROHM11Bit {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusROHM64305(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t i2cAddress,
                      std::uint16_t productId);
  // Has to be called at this level: from the base's destructor, PowerDown would reach the base's
  // empty version and the chip would stay powered.
  ~CAutoFocusROHM64305() override { Standby(true); }

  using CAutoFocusDevice::Info;
  int Info() const override;
  std::uint32_t IDGet() const override { return 0x64305; }
  int Reset() override;
  std::uint32_t InfinityToStandbyDelayGet() const override { return 16'666'000; }
  int StandbyToInfinity(std::uint32_t* delay) override;
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;
  int FocusISRCEnableSet(bool on) override;
  int EnableAFRingingControlSet(std::uint8_t enable) override;
  int EnableAFRingingControlGet(std::uint8_t* enable) const override;

  // Limits and the open loop.
  void FocusLimitsSet(std::uint16_t min, std::uint16_t max) override;  // in 10-bit units
  void NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) override;
  void NativeFocusLimitsGet(std::uint16_t* min, std::uint16_t* max, std::uint16_t* units) const override;
  // The width of the DAC in bits, for codes of 0 to 2047.
  std::uint16_t NativeDacUnitsGet() const override { return 11; }
  void FocusDACLimitingEnable(bool enable) override;
  void FocusMacroLimitingMode(std::uint32_t mode) override;
  int UpdateZGravity(float gravityZ, bool apply) override;
  int MoveToPosition(std::uint16_t position) override { return MoveToPosition(position, 0); }
  int MoveToPosition(std::uint16_t position, std::uint16_t fraction) override;
  int MoveToPositionVelOL(std::uint16_t position) override;  // APSMaintainDACVelOL does the writing
  // Inverts the mapping of MoveToPosition, but from the code last written, so raw and damped
  // writes show up in it too.
  std::uint16_t GetLogicalOLPosFromCurrentDAC() override { return FullWindow().PositionOf(rawDac_); }
  std::uint16_t DoZtoOLMapping(std::uint16_t position) override;
  void GetOLTargetPosition(std::int16_t dac, int* z, float gravityZ) override;

  // Moves by Z. A move that is limited reports the position of the code that was sent.
  using CAutoFocusDevice::APSMoveToPosition;
  void APSMoveToPosition(int z, int* reached) override;
  void APSMoveToPositionOL(int z, int* reached) override;
  void APSMoveToPositionVelOL(int z, int* reached) override;
  void APSMaintainDACVelOL() override;
  // Also sets the code that APSMaintainDACVelOL holds; otherwise its next call would pull the lens
  // back to the earlier one.
  void ApsSetRawActuatorValue(std::int16_t dac) override { DacWrite(velocityDac_ = LimitedDac(dac)); }
  // Records the code without sending it. Later Z moves compare with it and skip the transfer if
  // they arrive at the same code.
  void ApsSetRawActuatorValueManual(std::int16_t dac) override { rawDac_ = LimitedDac(dac); }
  void APSGetRawActuatorValue(std::int16_t* dac) override { *dac = rawDac_; }
  void APSGetLastDriveValue(int* drive) override { *drive = lastDrive_; }

  // Sensing. `current` is that of the neighbouring camera's focus coil.
  void APSTriggerPositionRead() override { Port().FrameReadAsync(frame_, sizeof frame_, completion_); }
  void ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance, bool read) override;
  void ApsGetCoilTemp(int* resistance, int* temperature) override;
  void SetAPSRaw(std::int16_t west, std::int16_t east, float temperature) override;
  void APSDeltaGetPosition(int* z, int oisX, int oisY, float current, std::uint32_t how) override;
  float APSGetOisInterOffset(const sApsWexolCalData& neutral, const sApsWexolCalData& macro, float x, float y, float,
                             float) override;
  void APSSetB1B2(std::int16_t b1, std::int16_t b2) override;
  // Uses the default limits and not bzLimits_, so the answer doesn't depend on gravity or on the
  // measured end stops.
  float ApsBzCorrection(float dac) override { return SelfCoupling(kDefaultBzLimits, dac); }
  void APSInternalDataGet(CAutoFocusApsMetaDataSample* sample) override { *sample = sample_; }
  void APSGainGet(float* gain) override { *gain = mA_PER_DAC * cal_.vcmHighPrecision; }
  void ApsSetZOffsetEst(float z) override;
  void ApsGetZOffsetEst(float* withOffset, float* estimate, float* relative) override;
  void ApsGetZOffsetEstBesc(float* withOffset, float* estimate, float* relative) override;

  // Calibration and end stops.
  void APSCalibrationDataSet(const sApsCalData* data) override;
  void APSCalibrationDataGet(sApsCalData* data) override { *data = cal_; }
  void ApsGetGravitySag(float* sag) override;
  void APSGetFocusOffset() override;
  void SetRecalibratedOffsetValue(int offset, bool fromSystem) override;
  void SetRecalibratedApsRawOffsetValue(std::int16_t west, std::int16_t east, float temperature, std::int16_t dac,
                                        int oisX, int oisY, bool keep) override;
  void SetOisNeutralPosition(float x, float y) override;
  Geometry GeometryGet() const override { return {bottomStop_, neutralHeight_, macroHeight_}; }
  void OpticalOffsetSet(std::int32_t offset) override { focusOffset_ = offset; }
  // Drops one part of the sensor offsets and leaves the others in force.
  void EndStopOffsetSetAside() override { offsets_.endStop = 0; }
  void ZOffsetEstimatesClear() override { offsets_.estimate = offsets_.bottomStop = 0; }
  void APSEndStopClampCompute(int target, int measured, int* clamped) override;
  void setEndStopClampFlag(int mode) override;
  std::int32_t ApsBottomEndStopClampGet() const override { return clamp_.Bottom(); }
  std::int32_t ApsTopEndStopClampGet() const override { return clamp_.Top(); }

  // Optics.
  void SetEFLTemperatureCoe(float coefficient) override { temperatureCoefficient_ = coefficient; }
  void UseNominalEFL() override;
  std::uint32_t GetNominalEFL() const override;
  std::uint32_t ApsGetEFL() override;
  void GetHyperFocalObjectDistance(int efl, float* blur, int* distance) override;
  // Combines the height with the optical position stored in the sample, so both should come from
  // the same estimate.
  int ApsGetDDF() override { return Focus::DistortionFactorByBuild(cal_, z_, sample_.opticalFocusPosition); }
  int APSGetOpticalFocusPosition(int z) override;
  int APSGetZEstimateFromDi(int imageDistance) override { return Focus::ZOfImageDistance(imageDistance, focusOffset_); }
  int APSGetObjectDistance(int opticalPosition) override;
  int APSGetPositionFromObjectDistance(int inverseDistance) override;

 private:
  static constexpr Focus::CouplingRange kDefaultBzLimits = {660, 1900};
  static constexpr float kDacCurrent = 0.13678554f;  // mA
  // Has tests these as single bits, so several can hold at once.
  enum eOption : std::uint8_t {                      // of apsCalibrationOption
    REFERENCE_WITHOUT_DRIVE = 0x01,
    INTERACTION_BY_HEIGHT = 0x04,
    END_STOP_WITHOUT_DRIVE = 0x10,
    DELTA_EFL = 0x40,
  };
  // These two are compared as whole values, yet their bits count as well: 0xF8 also turns on
  // END_STOP_WITHOUT_DRIVE and DELTA_EFL, and 0xFD all four options above.
  static constexpr std::uint8_t kOptionF8 = 0xF8, kOptionFD = 0xFD;

  // The wide argument lets callers pass sums that would overflow 16 bits: -5 becomes 0 and 3000
  // becomes 2047. The result therefore passes unchanged through DacWrite's mask.
  static std::int16_t LimitedDac(std::int64_t dac) { return Clamp<std::int64_t>(dac, 0, kMaxDac); }
  bool Has(eOption option) const { return cal_.apsCalibrationOption & option; }
  void RegistersInit();
  void DeprecatedHardwarePrint() const override;
  void PowerDown() override;

  // The range before sag and gravity are allowed for. Its upper end is the one updateAFDACLimits
  // works out, so the mapping of logical positions changes when that runs.
  Focus::DacWindow FullWindow() const { return {minDac_, maxHWPosLimited}; }
  void updateAFDACLimits();
  void TargetSet(std::uint16_t dac, std::uint16_t position);
  std::int32_t RestingZ() const;
  std::int16_t MoveTake(int z, int target, int origin, bool loosely, int* reached);

  void CoilMeasure();
  float SelfCoupling(Focus::CouplingRange limits, float dac) const;
  float APSDeltaGetOisInterOffset(float x, float y);
  int Evaluate(Focus::StoredReading reading, int oisX = 0, int oisY = 0);
  int EvaluateDriven(Focus::StoredReading reading, bool driven, std::int16_t dac, int oisX = 0, int oisY = 0);
  void OpenLoopDerive();
  void ApsCalculateLinearRange();
  void SearchRangeDerive();
  void ApsGetNeutralPosition();
  void BzLimitsSet(float shift);

  const std::uint16_t productId_;
  // Set once the registers have been initialised. On a chip whose revision is too old it stays
  // false, and gravity updates then move nothing.
  bool supported_ = false;
  // The first is what is active, and is true only while the other two are; all three start out in
  // agreement.
  bool isrc_ = true, isrcRequested_ = true, ringingControl_ = true;
  // Each is the reciprocal of the other, so they must change together. From mid-scale to either
  // end is about 1024 * 0.1368 = 140 mA.
  float DAC_PER_mA = 7.3107142f, mA_PER_DAC = kDacCurrent;
  // At most maxDac_, and lower where the calibration places the top stop or end step below it.
  std::uint16_t maxHWPosLimited = kMaxDac;
  std::uint32_t macroLimitingMode = 0;

  Focus::OpenLoopModel openLoop_;
  std::int32_t halfSag_ = 0;
  float sagDacs_ = 0;  // negative
  std::int32_t lastDrive_ = kMidScale;
  // Kept apart from dac_ because the damped writes swing around this code without changing it.
  std::int16_t velocityDac_ = kMidScale;
  Focus::VelocityDamper damper_;

  // The base's z_ is the estimate, zFeedback_ its linearised form and zGcol_ the open-loop model's.
  std::int32_t coilResistance_ = 0, coilTemperature_ = 0;  // 16.16
  bool oisInteraction_ = true, selfInteraction_ = true;
  std::int16_t oisCodes_[2] = {};
  float neutralOis_[2] = {};
  Focus::CouplingRange bzLimits_ = kDefaultBzLimits;
  float delta_ = 0;  // the last corrected reading
  std::int16_t deltaBeforeRecalibration_ = 0;
  std::int32_t quadraticZ_ = 0;  // without the cubic term and the running offset estimate
  Focus::SensorOffsets offsets_;
  CAutoFocusApsMetaDataSample sample_;

  Focus::LinearRange range_;
  std::int32_t neutralHeight_ = 0, macroHeight_ = 0;  // where the stabiliser's interaction was measured
  std::int32_t bottomStop_ = 0, infinityFocus_ = 0;
  Focus::FocusOffset pflOffset_;
  std::int32_t focusOffset_ = 0;  // stays the module's own
  Focus::EndStopClamp clamp_{{.rearmingClearsCounts = true}};
};
