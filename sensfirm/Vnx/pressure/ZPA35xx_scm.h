#pragma once

#include "sensfirm/Vnx/bus/SampleStream.h"
#include "sensfirm/Vnx/pressure/ZPA35xx.h"

// The chip on the second sensor bus, whose sequencer reads each sample.
class ZPA35xx_scm final : public ZPA35xx {
 public:
  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;

 private:
  VnxStatus readChip(std::uint8_t address, void* buffer, std::uint32_t length) override {
    return samples_.readRegister(address, buffer, length);
  }
  VnxStatus writeChip(std::uint8_t address, std::uint8_t value) override {
    return samples_.writeRegister(address, &value, 1);
  }
  void rearmStreaming() override { samples_.rearmStream(); }
  void readSamples();

  SampleStream samples_{&_mvk_scm_i2cm1, SensorWiring::kThirdBarometer};
};
