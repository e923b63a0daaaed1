#pragma once

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/drivers/FOCUS/lens/ApsCalibration.h"
#include "camfirm/drivers/FOCUS/lens/HallChannel.h"
#include "camfirm/drivers/FOCUS/lens/RegisterPort.h"

struct sCImageSensorInfo;

// What the ROHM64303 and the ROHM64305 share: an 11-bit DAC with zero current at mid-scale, where the lens is parked,
// and two hall channels. Until a reset has identified the chip, moves by logical position send nothing.
class CAutoFocusROHM11Bit : public CAutoFocusDevice {
 public:
  int Standby(bool on) override;
  int FocusEnable(bool enable, std::uint16_t parkDac) override;
  void FocusLimitsGet(std::uint16_t* min, std::uint16_t* max) const override;  // in 10-bit units
  std::uint32_t SettlingTimeGet() const override { return 30'000; }
  int InfinityToStandby(std::uint32_t* delay) override;
  std::uint32_t StandbyToInfinityDelayGet() const override { return InfinityToStandbyDelayGet(); }

 protected:
  static constexpr std::uint16_t kAddress = 0x0C;
  static constexpr int kMidScale = 1024, kMaxDac = 2047;
  enum eRegister : std::uint8_t {
    REG_ID = 0x00,
    REG_REVISION = 0x01,
    REG_CONTROL = 0x02,
    REG_DAC = 0x03,
    REG_RESONANCE = 0x06
  };
  static constexpr std::uint16_t kRunning = 0x0101, kRunningWithIsrc = 0x0301;  // control words

  CAutoFocusROHM11Bit(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);

  Focus::RegisterPort Port() const { return {bus_, Address()}; }
  int DacWrite(std::uint16_t dac);
  int GatedDacWrite(std::uint16_t dac);
  int Unpark(bool arrived);
  virtual void DeprecatedHardwarePrint() const;
  virtual void PowerDown() {}

  std::uint16_t identity_ = 0;  // as the last reset read it
  std::uint8_t frame_[6] = {};
  Focus::SlowMeasurementCounter reads_;

  bool focusEnabled_ = true;
  bool parking_ = false;  // The lens has been sent to mid-scale, and standby follows.
  std::uint16_t parkDac_ = kMidScale;
  std::uint16_t targetDac_ = kMidScale;                  // before any limit
  std::int16_t& rawDac_ = deviceInfo_.rawActuatorValue;  // what the chip has
  Focus::DacWindow limitedWindow_ = {0, kMaxDac}, gravityWindow_ = {0, kMaxDac};
  float gravity_ = -1;
  sApsCalData cal_;
};

// The older chip. It senses the lens height, but moves only in the open loop.
class CAutoFocusROHM64303 final : public CAutoFocusROHM11Bit {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  ~CAutoFocusROHM64303() override { Standby(true); }

  using CAutoFocusDevice::Info;
  int Info() const override;
  std::uint32_t IDGet() const override { return 0x64303; }
  int Reset() override;
  using CAutoFocusDevice::MoveToPosition;
  int MoveToPosition(std::uint16_t position) override;
  void FocusLimitsSet(std::uint16_t min, std::uint16_t max) override;  // in 10-bit units
  int UpdateZGravity(float gravityZ, bool apply) override;
  std::uint32_t InfinityToStandbyDelayGet() const override { return 33'333'000; }
  int StandbyToInfinity(std::uint32_t* delay) override;

  void APSCalibrationDataSet(const sApsCalData* data) override;
  void APSTriggerPositionRead() override;
  void ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance, bool read) override;
  void APSGetPosition(int* z, int, int, float, bool read) override;
  void APSGetLastDriveValue(int* drive) override { *drive = 0; }

 private:
  CAutoFocusROHM64303(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
      : CAutoFocusROHM11Bit(name, parent, bus, address) {}

  Focus::HallChannel west_, east_;
};
