#pragma once

#include "sensfirm/Vnx/bus/SampleStream.h"
#include "sensfirm/Vnx/pressure/BMP284.h"

// The chip on a sensor bus, whose sequencer reads each sample.
class BMP284_scm final : public BMP284 {
 public:
  BMP284_scm(bool isSuccessor, MVK_device* bus, const SensorWiring::I2CSensor& wiring)
      : BMP284(isSuccessor), samples_(bus, wiring) {}

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) override {
    return samples_.readRegister(address, buffer, length);
  }
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) override {
    return samples_.writeRegister(address, data, length);
  }

 private:
  void readSamples();

  SampleStream samples_;
};
