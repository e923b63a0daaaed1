#pragma once

#include <cstdint>

#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"

// One of the two CSI-2 receivers of generation 11, with its D-PHY. Errors are counted, not corrected.
class CMipiCsi2_Tq11 : public CMipiCsi2 {
 public:
  static constexpr std::uint32_t kReceivers = 2;
  static constexpr std::uint64_t HostBlock(std::uint32_t receiver) { return 0x2'2BAB'4000 + 0x400 * receiver; }
  static constexpr std::uint64_t ControllerBlock(std::uint32_t receiver) { return 0x2'2BAB'8000 + 0x2000 * receiver; }

  // The host block decides which receiver this is, and with it the controller block; `second` is only kept.
  CMipiCsi2_Tq11(const char* name, CObject* parent, std::uint64_t host, std::uint64_t second, int interruptLine);

  int Reset() override;
  void InterruptEnable(eCSI2IntSrc) override;  // all sources, whatever the argument
  void InterruptDisable(eCSI2IntSrc) override;
  void ClearAllInt() override;
  void AnalogControl(std::uint16_t, std::uint16_t) override {}
  void DataFormatSet(eFEPixelFormat format) override;
  void DataLaneCountSet(eCSO2LaneCnt lanes) override;
  void ResolSet(std::uint32_t width, std::uint32_t height) override;
  void ShadowRegistersUpdate() override {}
  // Restarts the D-PHY for a rate in bits per second.
  void DphyControl(bool on, eCSO2LaneCnt lanes, std::uint8_t settle, std::uint32_t bitRate) override;
  void DphyPolarityControlData(std::uint32_t invertedLanes) override;
  void DphyPolarityControlClock(bool inverted) override;
  int OnOff(bool on) override;
  std::uint32_t VersionGet() const override;
  int AllRegRecover() override { return 0; }
  int ErrorRecover() override { return 0; }
  void ErrorReport() const override;
  std::uint32_t ErrorCheck() override;  // 1 if there was an error since the last call

 protected:
  void InterruptService() override;

 private:
  void InterruptsWrite(bool on);
  void TestCodeWrite(std::uint16_t code, std::uint8_t data);

  const RegisterBlock host_;
  const RegisterBlock controller_;
};
