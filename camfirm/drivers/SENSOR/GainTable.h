#pragma once

#include <cstdint>
#include <span>

struct GainStep {
  std::uint16_t code;
  std::uint16_t gain;  // 8.8 fixed point
};

// Takes the step before the first one that exceeds the gain, or else the first step. Returns its code, and replaces the
// gain by its own.
constexpr std::uint32_t GainStepFind(std::span<const GainStep> table, std::uint16_t& gain) {
  std::size_t step = 0;
  while (step + 1 < table.size() && table[step + 1].gain <= gain) ++step;
  gain = table[step].gain;
  return table[step].code;
}
