#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/drivers/STROBE/ChipPort.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

enum eGarvexState : std::uint32_t {
  GARVEX_UNARMED = 0,
  GARVEX_ARMED = 1,
  GARVEX_SOFT_BRICKED = 2,
  GARVEX_HARD_BRICKED = 3,
};

enum eGarvexAdcCh : std::uint8_t {
  GARVEX_ADC_DIE = 0,
  GARVEX_ADC_TRACE = 1,
  GARVEX_ADC_CURRENT = 3,
  GARVEX_ADC_NTC = 4,
  GARVEX_ADC_SUPPLY = 8,
};

// The laser of the time-of-flight camera. Its driver chip has safety logic of its own, which locks ("bricks") the laser
// after a fault, and a trace across the optics whose resistance shows that they are intact. The laser's supply is
// switched in the image sensor.
//
// Any task may call the driver: a lock keeps each sequence of transfers whole, and every transfer is waited for. An
// overheated or tampered module is reported, but only a command, a denial or the watchdog keeps the laser off.
class CStrobeGarvex final : public CStrobeDriver {
 public:
  enum eLaserState : std::uint32_t { LASER_OFF, LASER_STANDBY, LASER_ATTACHED, LASER_RESET, LASER_ACTIVE };

  // Bits of ValidateConfig.
  enum eFault : std::uint32_t {
    kFaultNotActive = 0x400,
    kFaultBricked = 0x1000,
    kFaultChip = 0x8000,
    kFaultTampered = 0x2'0000,
    kFaultOverheated = 0x4'0000,
    kFaultNotAllowed = 0x40'0000,
  };

  // Switches the laser's supply on. Returns null if the module does not answer or has another chip.
  static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t device);

  std::uint64_t SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t, std::uint64_t) override;
  std::uint32_t IDGet() const override { return 0x0E75; }
  int Reset() override;  // also switches the watchdog off
  int Standby(bool enter) override;
  void PowerOn() override;
  void PowerOff() override;
  eFlashLEDType GetLEDType() const override { return ledType_; }
  void SetStrobe(std::uint32_t) override {}
  void DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const override {
    *maxMilliseconds = *minMilliseconds = 0;
  }
  int LEDTorchControl(std::uint32_t command) override;  // an eEmissionCommand
  bool IsMaybeLit() const override { return standbyLost_; }
  std::uint32_t ProjectorState(bool, std::uint8_t*) override { return laserState_; }

  bool ISRReady() const override { return true; }
  int GetProjectorErrors(ProjectorError* errors) override;
  int ProjectorTemperatureReadGet(sProjectorTemperature* temperatures) override;  // may switch the laser off or on
  std::uint32_t ValidateConfig(int) override;
  int RecoverESDFault(std::uint32_t) override;
  // Returns an eGarvexState, or kFailed. Unless it is cached, reading it leaves the laser off.
  std::uint32_t GetProjectorStatus(eProjectorComponent component, bool cached) override;

  int TofSetLaserIntensity(std::uint16_t level) override;
  int TofGetLaserIntensity(std::uint16_t* intensity) override;
  int TofSetLaserIntensityScale(float scale) override;
  int TofSetBankLaserIntensity(std::uint8_t bank) override;  // 1 for a bank above 3
  int TofGetProjectorCompliance(sCIspTofProjectorCompliance* compliance) override;
  int MiscOutputParamGet(eProjectorOutputParam parameter, float* value) override;

 private:
  using FaultBytes = std::array<std::uint8_t, 4>;

  CStrobeGarvex(const char* name, CObject* parent, CSMBusController* bus);

  static int ResetI2C(CSMBusController* bus, std::uint8_t* address);
  strobe::ChipPort Chip() const { return {bus_, address_}; }
  bool IsEarlyModule() const { return moduleConfig_ < 0x40; }
  void CalibrationRead();
  float TraceResistance(float volts) const;
  int ValidateTamperTrace(float* resistance);
  // Both return volts, or 0 if they fail.
  float ADCMeasurement(eGarvexAdcCh channel);
  float HeadRoomSamplerMeasurement(std::uint8_t sampler);
  int GetSafetyState(eGarvexState& state);  // 1: the chip is in none of the known states

  CPooledLock lock_;
  std::uint8_t address_;
  eLaserState laserState_ = LASER_ATTACHED;
  eLaserState savedState_ = LASER_ATTACHED;  // before standby
  bool standby_ = false;
  bool standbyLost_ = false;  // The chip did not take it, and may still emit.
  eGarvexState safetyState_ = GARVEX_UNARMED;
  FaultBytes bootFaults_ = {0xFF, 0xFF, 0xFF, 0xFF};  // as the safety state was last read

  std::uint8_t intensity_ = 0;
  bool intensityLost_ = false;  // The chip did not take it.
  float intensityScale_ = 1;
  std::uint8_t bankIntensities_[4] = {0xAA, 0xAA, 0xAA, 0xAA};
  float supplyVolts_ = 0;

  bool overheated_ = false;
  bool tampered_ = false;
  bool bypassTemperatureRead_ = false;
};
