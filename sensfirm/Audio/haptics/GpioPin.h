#pragma once

#include <cstdint>

// A line to the codec. With a use count it stays high for as long as anybody has it set.
struct GpioPin {
  void set() const;
  void clear() const;
  bool data() const;

  std::uint16_t pin;
  std::uint32_t* useCount = nullptr;
  std::uint32_t settleMs = 0;  // after it has risen
};
