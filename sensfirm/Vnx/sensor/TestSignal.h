#pragma once

#include <cstdint>

// Replaces or disturbs one value of a sample while a host tests its software.
class TestSignal {
 public:
  struct [[gnu::packed]] Settings {
    std::uint32_t kind;
    std::uint32_t operation;
    std::int32_t level;      // 16.16
    std::int32_t amplitude;  // of the noise, 16.16
  };
  static_assert(sizeof(Settings) == 16);

  static void seed(std::uint32_t value);  // of the noise of all signals

  void configure(const Settings& settings);
  float apply(float value) const;

 private:
  float next() const;

  bool on_ = false;
  std::uint32_t operation_ = 0;
  float level_ = 0;
  std::int32_t amplitude_ = 0;
};
