#pragma once

#include <cstdint>

// How long something takes, in ticks of the kernel timebase.
struct TimingStats {
  void begin();
  void stop();

  std::uint64_t total;
  std::uint32_t count;
  std::uint32_t maximum;
  std::uint64_t start;
  std::uint64_t end;
};
static_assert(sizeof(TimingStats) == 32);
