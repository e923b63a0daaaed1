/*
 * Binds the compass driver to a SampleStream on one I2C bus. Register reads and writes and the
 * FIFO stream share samples_, so the base class reaches the chip through the overrides here, while
 * readStream brings in its records.
 */
#pragma once

#include "sensfirm/Vnx/bus/SampleStream.h"
#include "sensfirm/Vnx/compass/HSCDTD602A.h"

// The chip on the second sensor bus, whose sequencer reads the FIFO.
class HSCDTD602A_scm final : public HSCDTD602A {
 public:
  HSCDTD602A_scm();

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) override {
    return samples_.readRegister(address, buffer, length);
  }
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) override {
    return samples_.writeRegister(address, data, length);
  }
  void readStream() override;
  void restartStreaming() override;

 private:
  void stream();

  SampleStream samples_{&_mvk_scm_i2cm1, SensorWiring::kCompass};
};
