#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusAD584x.h"
#include "camfirm/drivers/FOCUS/lens/AD5844InnerLoop.h"

// The newer of the two chips. It has position loops of its own for the focus and for the stabiliser, the inner loops.
//
// To use one: set its parameters, reset the chip, enable the loop, wait until it has settled, and close it. While a
// loop is closed its drive is a position target and its reading the loop's own. Every reset opens and disables both.
class CAutoFocusAD5844 final : public CAutoFocusAD584x {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5844(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  ~CAutoFocusAD5844() override { Standby(true); }

  std::uint32_t IDGet() const override { return 0x5844; }
  int Reset() override;
  int Start() override;  // 1: the chip stays inactive
  int ControlRegSet() override;
  bool IsDeviceActive() const override;
  bool GetThermalShutdownStatus(sAFTSDDetectionVar*) override;

  std::uint32_t ApsClosedLoopControllerGet() const override { return cal_.controllerVersion; }
  std::uint32_t ApsInnerLoopControllerGet() const override { return cal_.controllerVersionIL; }
  std::uint32_t ApsGcolControllerGet() const override { return cal_.controllerVersionIDOL; }
  std::uint32_t OisControllerGet() const override { return oisCal_.controllerVersion; }
  std::uint32_t OisInnerLoopControllerGet() const override { return oisCal_.controllerVersionIL; }

  void APSDeltaGetPosition(int* z, int oisX, int oisY, float, std::uint32_t how) override;
  std::int32_t APSGetLastZFeedbackValue() const override { return HasHybrid() ? hybridZ_ : zFeedback_; }
  void APSMoveToPosition(int z, int* drive) override;
  int APSMoveToPosition(int z, int* drive, int reference) override;  // adds the drive that holds the reference
  std::uint32_t ApsGetEFL() override;
  int APSGetObjectDistance(int opticalPosition) override;
  std::uint32_t ApsGetBzNearEndStop(std::int16_t* near, std::int16_t* endStop, bool top) override;
  void APSEndStopClampCompute(int target, int measured, int* clamped) override;

  void OisMoveToPosition(int x, int y, int* achievedX, int* achievedY) override;
  void OisSetRawActuatorValue(std::int16_t x, std::int16_t y) override;
  int OisGetCurrentValue(float* x, float* y) override;
  void OisInternalDataGet(COisMetaDataSample* sample) override;

  // Closing a disabled loop and disabling a closed one are refused with 1.
  bool HasApsInnerLoop() const override { return true; }
  void ApsInnerLoopParamSet(const sInnerLoopParams* parameters) override;
  void ApsInnerLoopGainSet(float gain) override;
  int ApsInnerLoopEnable(bool on) override;
  bool ApsInnerLoopSettled(std::uint32_t count) override { return count >= kSettlingSamples; }
  int ApsInnerLoopClose(bool close) override;
  void OisInnerLoopParamSet(const sInnerLoopParams* x, const sInnerLoopParams* y) override;
  int OisInnerLoopEnable(bool on) override;
  bool OisInnerLoopSettled(std::uint32_t count) override { return count >= kSettlingSamples; }
  int OisInnerLoopClose(bool close) override;

 private:
  static constexpr Chip kChip = {.className = "CAutoFocusAD5844",
                                 .hallTrim = 0x0A,
                                 .afeOffset = 0x0B,
                                 .oisBias = 0x0C,
                                 .apsBias = 0x0D,
                                 .afeGain = 0x11,
                                 .ringing = 0x12,
                                 .oisBiasBits = 0x0090,
                                 .apsBiasBits = 0x0120,
                                 .controlBits = 0x0FFF,
                                 .defaultAfeGain = 0x06E4,
                                 .frameBytes = 14,
                                 .temperatureZero = 1569,
                                 .temperatureCountsPerDegree = 5.72f};
  static constexpr std::uint32_t kSettlingSamples = 40;

  eGroup Group() const override;
  Focus::NominalLens Lens() const override;
  void ChipInfo(const Focus::Dump& dump) const override;
  void RegistersInit() override;
  int InitInnerLoop() override { return loops_.Write(Port()); }
  static double TimeCodeMilliseconds();

  int ApsDACWrite(std::int16_t code, bool force) override;
  void Drive(std::int16_t code, double sensitivity);
  void OpenLoopDrive(int, std::int32_t code, double sensitivity) override;
  double SlopeAt(int z) const;

  void GravityChanged() override;
  void NeutralAdopt() override { neutralPosition_ = Focus::ToZ(cal_.aps_vcm_c_ummA[0]); }
  void BottomStopModelDerive() override;
  void CalibrationFinish() override;
  void ApsCalculateSearchRange() override;
  bool UsesThinLensOffset() const override { return cal_.cameraModule == Focus::kWide35 && cal_.cameraVersion == 27; }
  std::int32_t CalibrationStopZ() const override;
  float ApsDeltaGetOisPositionInterOffset(int oisX, int oisY);
  float ApsDeltaGetSelfAFInterOffset();
  bool HasHybrid() const { return Focus::HasHybridFeedback(cal_); }
  void GainSchedule(int target);

  bool HallIsSwapped() const { return oisCal_.calFlags & sOisCalData::HALL_SWAP; }
  Codes HallOrient(Codes readings) const override;
  Focus::Pair<float> HallCorrect(Codes hall) const override;
  bool OisGainsAdapt() const override { return oisCal_.calFlags & sOisCalData::FLOAT24_APPLIED; }
  void OisUpdateNonlinGains(Focus::Pair<float> micrometres, bool final) override;
  void OisCalibrationInnerLoopDataSet() override;
  Codes OisTargetCodes(Focus::Pair<double> position) const;
  int OisDacWrite(Codes codes, bool force);

  Focus::AD5844InnerLoop loops_;
  float innerLoopGain_ = 0;
  float gainChange_[2] = {};  // the sensor's relative gain, as a line of the height in µm

  std::int32_t hybridZ_ = 0;
  bool hybridValid_ = false;

  Focus::Matrix target_, targetInverse_;  // from the stabiliser's inner-loop targets to its codes, and back
  Codes oisWritten_;
};
