/*
 * Leaves register access and the arrival of samples to subclasses, which call takeSample() with
 * what they read.
 */
#pragma once

#include "sensfirm/Vnx/compass/ChipCompass.h"

// A compass chip that keeps one sample.
class HSCDT600A : public ChipCompass {
 public:
  HSCDT600A();

  virtual void updateRate() {}  // after the rate was set

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus setEnabled(bool on) override;
  VnxStatus configure(std::uint32_t interval, std::uint32_t batch) override;
  std::span<const std::uint8_t> registerList() const override;

 protected:
  // Has the layout of the eight registers from kData on, so that a bus read can fill it directly;
  // order and sizes must stay.
  struct Sample {
    std::int16_t field[3];
    std::int16_t temperature;  // 1/16 °C
  };
  static_assert(sizeof(Sample) == 8);
  static constexpr std::uint8_t kData = 0x04;

  void takeSample(std::uint64_t time, const Sample& sample);

 private:
  std::uint8_t identity_ = 0;
};
