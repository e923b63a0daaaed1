/*
 * Maps a required clock rate to a level and a camera's wiring to a run of queues, using constant
 * tables and no state, so the same input always gives the same answer.
 */
#include "camfirm/controller/target/Tq11/PipelineClock.h"

#include <algorithm>

namespace dsc {

std::optional<PipelineClock> PipelineClockFor(std::uint64_t required) {
  constexpr std::uint32_t kLowClock = 300'000'000;
  constexpr std::uint16_t kDither = 8000;
  struct Level {
    eISPClock level;
    std::uint32_t limit;
  };
  if (required <= kLowClock) return PipelineClock{ISP_CLOCK_LOW, 0, kLowClock};
  for (const auto [level, limit] : {Level{ISP_CLOCK_MEDIUM, 427'000'000}, Level{ISP_CLOCK_HIGH, kMaxPipelineClock}}) {
    if (required > limit) continue;
    // A demand of 310 MHz becomes 372 and fits the medium level. For 400 the margin would give
    // 480, above 427, so exactly 400 is used.
    const std::uint64_t withMargin = required * 6 / 5;
    return PipelineClock{level, kDither, static_cast<std::uint32_t>(withMargin <= limit ? withMargin : required)};
  }
  return std::nullopt;
}

std::optional<QueueChain> QueueChainFor(const sConnectivity& wiring) {
  constexpr QueueChain kMipi = {0x3, 2};
  constexpr QueueChain kByLanes[] = {{0xf, 4}, {0xff, 8}, {0x3ff, 11}, {0x3fff, 15}};
  if (wiring.AUX == sConnectivity::kAuxMipi) return kMipi;
  const auto lanes =
      std::ranges::count_if(wiring.lpdpLanes, [](std::int32_t lane) { return lane != sConnectivity::kNone; });
  // The count indexes the table from one, so zero must be refused too.
  if (lanes < 1 || lanes > std::ssize(kByLanes)) return std::nullopt;
  return kByLanes[lanes - 1];
}

}  // namespace dsc
