/*
 * Sends the register access of the base classes through a SampleStream and takes the samples in
 * batches of two.
 */
#pragma once

#include "sensfirm/Vnx/bus/SampleStream.h"
#include "sensfirm/Vnx/compass/HSCDT600A.h"

// The chip on the second sensor bus, whose sequencer reads each sample.
class HSCDT600A_scm final : public HSCDT600A {
 public:
  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) override {
    return samples_.readRegister(address, buffer, length);
  }
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) override {
    return samples_.writeRegister(address, data, length);
  }
  void updateRate() override;
  void readStream() override;
  void restartStreaming() override;

 private:
  // Serves as the stream's threshold and in the announced period: at an interval of 10'000 the
  // batch period is 20'000.
  static constexpr std::uint32_t kBatch = 2;  // samples

  void stream();

  SampleStream samples_{&_mvk_scm_i2cm1, SensorWiring::kSecondCompass};
};
