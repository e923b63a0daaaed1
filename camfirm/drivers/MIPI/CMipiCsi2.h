#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/common/misc/PixelFormats.h"

enum eCSO2LaneCnt : std::uint32_t { CSI2_LANES_1 = 0, CSI2_LANES_2 = 1, CSI2_LANES_3 = 2, CSI2_LANES_4 = 3 };
enum eCSI2IntSrc : std::uint32_t { CSI2_INT_ALL = 0 };  // other values are masks of the block's interrupt bits

// A MIPI CSI-2 receiver, with the registers of the earlier chips. One task at a time configures it.
class CMipiCsi2 : public CDeviceDriver {
 public:
  // Runs in interrupt context, with the low half of the status register's address and its content.
  using Callback = void (*)(void* argument, std::uint32_t statusRegister, std::uint32_t status);

  CMipiCsi2(const char* name, CObject* parent, std::uint64_t registers, int interruptLine);
  ~CMipiCsi2() override;

  int Reset() override;
  int Standby(bool) override { return 0; }

  void InstallCallback(Callback callback, void* argument);
  virtual void InterruptEnable(eCSI2IntSrc source);
  virtual void InterruptDisable(eCSI2IntSrc source);
  virtual void ClearAllInt();
  virtual void AnalogControl(std::uint16_t high, std::uint16_t low);
  virtual void DataFormatSet(eFEPixelFormat format);
  virtual void DataLaneCountSet(eCSO2LaneCnt lanes);
  virtual void ResolSet(std::uint32_t width, std::uint32_t height);
  virtual void ShadowRegistersUpdate();
  virtual void DphyControl(bool on, eCSO2LaneCnt lanes, std::uint8_t settle, std::uint32_t option);
  virtual void DphyPolarityControlData(std::uint32_t) {}
  virtual void DphyPolarityControlClock(bool) {}
  virtual int OnOff(bool on);
  virtual std::uint32_t VersionGet() const;
  virtual int AllRegRecover();  // resets the block and puts its configuration back
  virtual int ErrorRecover();   // 1: the block does not answer
  virtual void ErrorReport() const;
  virtual std::uint32_t ErrorCheck() { return 0; }

 protected:
  // The body of the interrupt handler.
  virtual void InterruptService();

  Callback callback_ = nullptr;
  void* callbackArgument_ = nullptr;
  std::uint32_t lastStatus_ = 0;

 private:
  static int ISR(void* receiver);

  int interruptHandle_ = 0;
};
