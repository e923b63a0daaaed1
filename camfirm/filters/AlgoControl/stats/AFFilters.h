#pragma once

#include <cstdint>

struct sMetaData;

namespace algoctl {

struct StatUnit;

// The gains of the three colours on the way into the statistics, 2.14.
struct ChannelFactors {
  std::uint32_t red;
  std::uint32_t green;
  std::uint32_t blue;
};

// The default focus filters. Those that read Bayer pixels are scaled by the frame's gains.
void AfGainedFiltersProgram(const StatUnit& unit, const ChannelFactors& factors);
void AfDefaultKernelsProgram(const StatUnit& unit, const sMetaData& meta);

}  // namespace algoctl
