#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusAD5841.h"
#include "camfirm/drivers/FOCUS/lens/ApsCalibration.h"
#include "camfirm/drivers/FOCUS/lens/EndStopClamp.h"
#include "camfirm/drivers/FOCUS/lens/HallChannel.h"
#include "camfirm/drivers/FOCUS/lens/Optics.h"

// An AD5841 with two sensors of the lens height, west and east. APSGetPosition takes the mean of a model for each, and
// APSDeltaGetPosition uses one model of their difference.
//
// Set the APS calibration before the OIS calibration, which resets the chip and so sends both. Calibrations leave
// stored readings in the sensor frame, so the next estimate needs a new frame.
class CAutoFocusAD5842 final : public CAutoFocusAD5841 {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5842(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  ~CAutoFocusAD5842() override { Standby(true); }

  using CAutoFocusOis::Info;
  int Info() const override;
  std::uint32_t IDGet() const override { return 0x5842; }
  int Reset() override;
  int Start() override;
  void SetPWM(std::int8_t oisMode, std::int8_t focusMode) override;
  void SetOISBias(bool on) override;
  void SetAPSBias(bool on) override;
  int ARCOnOff(bool on) override;
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;

  void OisCalibrationDataSet(const sOisCalData* data) override;
  void OisStandby() override { OisPowerDown(); }
  void OisTemperatureGet(std::uint16_t* temperature) override { CAutoFocusOis::OisTemperatureGet(temperature); }
  void OisTriggerPositionRead() override { FrameReadTrigger(kFrameBytes); }
  void OisGetRawSensorMeasurement(std::int16_t* x, std::int16_t* y, bool read, std::int16_t* apsWest,
                                  std::int16_t* apsEast) override;

  // Calibration and sensing.
  void APSCalibrationDataSet(const sApsCalData* data) override;
  void APSGetPosition(int* z, int oisX, int oisY, float, bool read) override;
  void APSDeltaGetPosition(int* z, int oisX, int oisY, float, std::uint32_t how) override;
  float APSGetOisInterOffset(const sApsWexolCalData& neutral, const sApsWexolCalData& macro, float x, float y, float,
                             float) override;
  void SetAPSRaw(std::int16_t west, std::int16_t east, float temperature) override;
  void ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance, bool) override;
  void ApsGetCoilTemp(int* resistance, int* temperature) override;
  void ApsGetGravitySag(float* sag) override;
  void APSInternalDataGet(CAutoFocusApsMetaDataSample* sample) override { *sample = sample_; }
  void SetRecalibratedBetaValues(std::int16_t west, std::int16_t east) override;
  void SetRecalibratedApsRawOffsetValue(std::int16_t west, std::int16_t east, float temperature, std::int16_t code,
                                        int oisX, int oisY, bool) override;

  // Moves by Z.
  using CAutoFocusOis::APSMoveToPosition;
  void APSMoveToPosition(int z, int* drive) override;
  void APSMoveToPositionOL(int z, int* drive) override;
  void APSMoveToPositionVelOL(int z, int* drive) override;
  void ApsSetRawActuatorValue(std::int16_t code) override { CodeWrite(code); }
  void ApsSetRawActuatorValueManual(std::int16_t code) override { focusCode_ = LimitedCode(code); }
  void APSGetRawActuatorValue(std::int16_t* code) override { *code = focusCode_; }
  void APSGetLastDriveValue(int* drive) override { *drive = lastDrive_; }
  float GetAFCurrent(int) override { return focusCode_ * kMilliamperesPerCode; }

  // Optics, offsets and end stops.
  void APSGetFocusOffset() override;
  void SetRecalibratedOffsetValue(int offset, bool fromSystem) override;
  void SetEFLTemperatureCoe(float coefficient) override { temperatureCoefficient_ = coefficient; }
  void UseNominalEFL() override;
  std::uint32_t GetNominalEFL() const override;
  std::uint32_t ApsGetEFL() override;
  void GetHyperFocalObjectDistance(int efl, float* blur, int* distance) override;
  int ApsGetDDF() override { return Focus::DistortionFactorByBuild(cal_, z_, sample_.opticalFocusPosition); }
  int APSGetOpticalFocusPosition(int z) override;
  int APSGetZEstimateFromDi(int imageDistance) override;
  int APSGetObjectDistance(int opticalPosition) override;
  int APSGetPositionFromObjectDistance(int inverseDistance) override;
  Geometry GeometryGet() const override { return {bottomStop_, neutralHeight_, macroHeight_}; }
  void OpticalOffsetSet(std::int32_t offset) override { deltaOffset_ = offset; }
  void EndStopOffsetSetAside() override { offsets_.endStop = 0; }
  void APSEndStopClampCompute(int target, int measured, int* clamped) override;
  void setEndStopClampFlag(int mode) override;
  std::int32_t ApsBottomEndStopClampGet() const override { return clamp_.Bottom(); }
  std::int32_t ApsTopEndStopClampGet() const override { return clamp_.Top(); }

 private:
  static constexpr std::size_t kFrameBytes = 6;
  static constexpr float kCodesPerMilliampere = 8.9f, kMilliamperesPerCode = 0.11235955f;
  enum eOption : std::uint8_t {  // of apsCalibrationOption
    NO_COUPLING_RECONSTRUCTION = 0x01,
    REFERENCE_WITHOUT_DRIVE = 0x02,
    INTERACTION_BY_HEIGHT = 0x04,
    END_STOP_WITHOUT_DRIVE = 0x10,
    DELTA_EFL = 0x40,
  };

  struct Channel {
    Focus::HallChannel model;
    sApsWexolCalData neutral, macro;
    std::int16_t originalSlopes[4] = {};  // c1 and c3 of both sets, before the reconstruction
    std::int16_t offset = 0;              // by the last recalibration
    float reading = 0;                    // the last one, fully corrected
    float systemReading = 0;              // the same of the last recalibration
  };

  bool Has(eOption option) const { return cal_.apsCalibrationOption & option; }
  void RegistersInit();
  void BiasSet(bool& state, std::uint16_t bits, bool on);
  void CoilMeasure();
  int CodeWrite(int code);
  int FocusWrite(std::uint16_t dac) override { return CodeWrite(FocusCode(dac)); }
  Focus::DacWindow LimitedWindow() const override;
  bool GravityIsStale() override;

  Codes Readings(bool read);
  int Evaluate(Focus::StoredReading reading);
  int Evaluate(std::int16_t west, std::int16_t east, float temperature);  // by the two-sensor model
  int BottomStopEvaluate();
  void ApsGetNeutralPosition();
  float HeightBlend();
  float APSDeltaGetOisInterOffset(float x, float y);
  void APSInteractionEMCoefficientReconstruct();
  void ConjugateOffsetsDerive();

  std::int32_t RestingZ() const;
  std::int16_t MoveTake(double z, int* drive);
  int OffsetInUse() const { return useDeltaEfl_ ? deltaOffset_ : pflOffset_.offset; }

  std::uint16_t focusPwm_ = 2;
  std::int16_t focusCode_ = 0;
  bool oisBias_ = true, apsBias_ = true, ringingOn_ = true;
  std::int32_t coilResistance_ = 0, coilTemperature_ = 0;  // 16.16

  sApsCalData cal_;
  Channel channels_[2];
  bool oisInteraction_ = true, selfInteraction_ = true, newBeta_ = false, reconstructed_ = false;
  std::int32_t halfSag_ = 0;
  std::int32_t neutralHeight_ = 0, macroHeight_ = 0;  // where the stabiliser's interaction was measured
  std::int32_t bottomStop_ = 0;
  float delta_ = 0;  // the last corrected reading of the delta model
  Focus::SensorOffsets offsets_;
  CAutoFocusApsMetaDataSample sample_;

  std::int32_t lastDrive_ = 0;
  Focus::VelocityDamper damper_;
  Focus::EndStopClamp clamp_{{.rearmedWindow = 60, .longestTravel = 410 * 256 - 1}};

  // The focus offsets and image distances (mm) of the two-sensor model and of the delta model.
  Focus::FocusOffset pflOffset_;
  std::int32_t deltaOffset_ = 0, deltaOffsetFromNvm_ = 0;
  float pfl_ = 0, deltaPfl_ = 0;
  std::int32_t infinityFocus_ = 0;
};
