#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/common/misc/CSystemConfigurator.h"

namespace dsc {

inline constexpr std::uint32_t kMaxPipelineClock = 533'000'000;  // Hz

struct PipelineClock {
  eISPClock level;
  std::uint16_t dither;     // 0: the level's fixed frequency serves
  std::uint32_t frequency;  // Hz

  bool operator==(const PipelineClock&) const = default;
};

// Returns the lowest level that gives the required frequency, with a margin of 20 % where the level has room for it.
// Returns nothing above kMaxPipelineClock.
std::optional<PipelineClock> PipelineClockFor(std::uint64_t required);

// The run of hardware queues that a sensor interface gets.
struct QueueChain {
  std::uint32_t mask;
  std::uint32_t queues;
};

// The chain grows with the lanes of the camera's serial link. Returns nothing unless there are one to four.
std::optional<QueueChain> QueueChainFor(const sConnectivity& wiring);

}  // namespace dsc
