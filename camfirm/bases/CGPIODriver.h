#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriverPeripheral.h"

enum gpioAttrib : std::uint32_t {};

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The base of the drivers of GPIO lines, which are numbered from 0 for each driver.
class CGPIODriver : public CDeviceDriverPeripheral {
 public:
  static constexpr int kNoAdcChannel = -1;

  CGPIODriver(const char* name, CObject* parent, std::uint64_t id, std::uint16_t lineCount)
      : CDeviceDriverPeripheral(name, parent, sDeviceId{id}), lineCount_(lineCount) {}

  int Reset() override { return PortReset(0); }
  int Standby(bool on) override { return 0; }
  virtual int Deinit() { return 0; }  // before a suspension and before the driver is deleted
  int Init() { return PortInit(0); }
  virtual int PortInit(std::uint32_t port) { return 0; }
  virtual int PortReset(std::uint32_t port) { return 0; }
  virtual std::uint8_t ChipRevisionGet() const { return revision_; }

  std::uint16_t LineCountGet() const { return lineCount_; }
  bool IsValidLine(std::uint32_t line) const { return line < lineCount_; }
  virtual int Configure(std::uint32_t line, gpioAttrib attributes) { return 0; }
  int Reconfigure(std::uint32_t line, gpioAttrib attributes) { return Configure(line, attributes); }
  virtual bool GpioSet(std::uint32_t line, bool on) = 0;  // false: there is no such line
  virtual std::uint32_t GpioRead(std::uint32_t line) = 0;

  // Measures an ADC channel, in mV, µA or °C, and finds the channels that measure a line's output.
  virtual float GetOutputs(std::uint32_t channel, bool print) { return 0; }
  virtual bool GetAdcChannel(std::uint32_t line, int& voltage, int& current) const { return false; }

  // Interrupts of a line; 1: not supported.
  virtual int IsrRegister(std::uint32_t line, void* argument) { return 1; }
  virtual int IsrUnregister(std::uint32_t line, void* argument) { return 1; }
  virtual int IsrClear(std::uint32_t line) { return 1; }

 protected:
  std::uint8_t revision_ = 0xFF;

 private:
  const std::uint16_t lineCount_;
};

#pragma GCC diagnostic pop
