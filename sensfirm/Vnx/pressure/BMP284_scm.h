#pragma once

#include "sensfirm/Vnx/bus/PeriodicWrite.h"
#include "sensfirm/Vnx/bus/SampleStream.h"
#include "sensfirm/Vnx/pressure/BMP284.h"

// The chip on a sensor bus, whose sequencer reads each sample.
class BMP284_scm final : public BMP284 {
 public:
  BMP284_scm(bool isSuccessor, Variant variant, MVK_device* bus, const SensorWiring::I2CSensor& wiring)
      : BMP284(isSuccessor, variant), samples_(bus, wiring), triggers_(bus, wiring, &samples_) {}

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) override {
    return samples_.readRegister(address, buffer, length);
  }
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) override {
    return samples_.writeRegister(address, data, length);
  }
  VnxStatus startSequencedTriggers(std::uint8_t address, std::uint8_t value, std::uint32_t interval) override {
    triggers_.start(address, value, interval);
    return VNX_ST_OK;
  }
  void stopSequencedTriggers() override { triggers_.stop(); }

 private:
  void readSamples();

  SampleStream samples_;
  PeriodicWrite triggers_;
};
