#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/CGPIODriver.h"

// The output switches (lines 0-10) and regulator enables (11-25) of the power-management chip, and its ADC.
class CGPIODriverDorvik : public CGPIODriver {
 public:
  CGPIODriverDorvik(const char* name, CObject* parent, CSMBusController* bus);
  ~CGPIODriverDorvik() override;
  static CGPIODriverDorvik* Instance() { return instance; }

  // Code 0xADC prints the ADC channel `list`, or all with 0xCA1B, or the `count` channels of a list of u32 that the
  // host has put into shared memory.
  std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t list, std::uint64_t count, std::uint64_t) override;
  void ChannelsPrint(std::span<const std::uint32_t> channels);

  bool GpioSet(std::uint32_t line, bool on) override;
  std::uint32_t GpioRead(std::uint32_t line) override;
  float GetOutputs(std::uint32_t channel, bool print) override;  // 0 after a failure
  bool GetAdcChannel(std::uint32_t line, int& voltage, int& current) const override;

 private:
  bool ConversionWait();

  static CGPIODriverDorvik* instance;
};
