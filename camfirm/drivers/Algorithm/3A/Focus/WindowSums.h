#pragma once

#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/Focus/FocusScores.h"
#include "camfirm/drivers/FE/FEStats.h"

namespace af {

// Returns sum `index` of a record whose 64-bit sums are aligned to four bytes only.
inline std::uint64_t WideSum(const std::uint32_t* words, std::uint32_t index) {
  return std::uint64_t{words[2 * index + 1]} << 32 | words[2 * index];
}

// Reads a focus window's record in the statistics. Channels 0 to 3 are those of the Bayer pattern, and 4 is luma.
class WindowSums {
 public:
  static constexpr std::uint32_t kLuma = 4;
  static constexpr std::uint32_t kCounters = 6;
  static constexpr std::uint32_t kLumaCounter = 4;

  explicit WindowSums(const _AF_Stat_Elem_Tq10& record) : record_(record) {}

  std::uint64_t Filter(std::uint32_t filter) const {
    constexpr std::uint32_t kSum[kFilters] = {4, 5, 10, 11, 8, 9, 0, 1, 2, 3};
    return WideSum(record_.base, kSum[filter]);
  }
  std::uint64_t Gradients() const { return Filter(0) + Filter(1); }
  std::uint32_t Word(std::uint32_t index) const { return record_.base[24 + 2 * index]; }
  std::uint64_t Channel(std::uint32_t channel) const { return WideSum(record_.extA, channel); }
  std::uint64_t ChannelSquares(std::uint32_t channel) const { return WideSum(record_.extB, channel); }
  // The pixels that were not clipped.
  std::uint32_t Counter(std::uint32_t index) const { return record_.extC[index < kLumaCounter ? index : index + 1]; }

 private:
  const _AF_Stat_Elem_Tq10& record_;
};

}  // namespace af
