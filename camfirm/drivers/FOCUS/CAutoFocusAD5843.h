#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusAD584x.h"

// The older of the two chips. It has no position loops of its own, and much of its behaviour is fixed by the module.
class CAutoFocusAD5843 final : public CAutoFocusAD584x {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5843(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  ~CAutoFocusAD5843() override { Standby(true); }

  std::uint32_t IDGet() const override { return 0x5843; }
  int Reset() override;
  int Start() override;
  // Asks the chip only when the readings look frozen or hot, and on every 22nd call.
  bool GetThermalShutdownStatus(sAFTSDDetectionVar* detection) override;

  // `current` is that of the neighbouring camera's focus coil.
  void APSDeltaGetPosition(int* z, int oisX, int oisY, float current, std::uint32_t how) override;
  using CAutoFocusAD584x::APSMoveToPosition;
  void APSMoveToPosition(int z, int* drive) override;
  std::uint32_t ApsGetEFL() override;
  int APSGetObjectDistance(int opticalPosition) override;
  std::uint32_t ApsGetBzNearEndStop(std::int16_t* near, std::int16_t* endStop, bool top) override;

 private:
  static constexpr Chip kChip = {.className = "CAutoFocusAD5843",
                                 .hallTrim = 0x07,
                                 .afeOffset = 0x08,
                                 .oisBias = 0x09,
                                 .apsBias = 0x0A,
                                 .afeGain = 0x0E,
                                 .ringing = 0x0F,
                                 .oisBiasBits = 0x00A0,
                                 .apsBiasBits = 0x0110,
                                 .controlBits = 0x1FFF,
                                 .defaultAfeGain = 0x0900,
                                 .frameBytes = 9,
                                 .temperatureZero = 1579,
                                 .temperatureCountsPerDegree = 5.713f};

  eGroup Group() const override;
  Focus::NominalLens Lens() const override;
  void RegistersInit() override;
  bool HasThermalShutdown() const;
  bool ThermalShutdownIsOn() const override { return thermalShutdown_ && HasThermalShutdown(); }
  int ApsDACWrite(std::int16_t code, bool force) override;
  void OpenLoopDrive(int z, std::int32_t code, double sensitivity) override;
  double OpenLoopSensitivity(double z) const override { return NearNominal(sensitivityFactor_ * SecantAt(z)); }

  std::uint32_t MacroLimitEfl() const override;
  bool LimitsMacroEnd() const override { return Focus::IsModule(cal_, {Focus::kWide23, Focus::kWide35}); }
  void GravityChanged() override { UpdateBzLimits(); }
  void SensorOptionsTake() override;
  void ApsCalculateSearchRange() override;
  bool UsesThinLensOffset() const override;
  bool RecalibratesAtOisPosition() const override { return true; }

  Codes HallOrient(Codes readings) const override;
  bool OisGainsAdapt() const override { return Group() == eGroup::Tele; }
  void OisUpdateNonlinGains(Focus::Pair<float> micrometres, bool final) override;

  int thermalChecks_ = 0;
};
