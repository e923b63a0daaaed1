#pragma once

#include <deque>

#include "standins/senshost/MeasuringChip.h"
#include "standins/senshost/RigidBody.h"

namespace senshost {

// A compass that collects records.
class FifoCompass final : public MeasuringChip {
 public:
  struct Record {
    std::uint8_t marker = 0;
    std::uint8_t status = 3;  // differences to the bits that tell the rate
    std::uint16_t unused = 0;
    std::uint16_t reserved[2] = {0xffff, 0xaaaa};
    std::int16_t temperature = 0;
    std::int16_t field[3] = {};
  };
  static_assert(sizeof(Record) == 16);

  FifoCompass(machine::Clock& clock, std::function<void()> raise);

  Record feels;
  RigidBody* body = nullptr;  // if there is one, the field is its own

  std::uint8_t readRegister(std::uint8_t number) override;
  void writeRegister(std::uint8_t number, std::uint8_t value) override;

 private:
  static constexpr std::uint8_t kData = 0x27;

  bool isFifo(std::uint8_t number) const override { return number == kData; }
  void measure() override;

  std::deque<std::uint8_t> fifo_;
};

}  // namespace senshost
