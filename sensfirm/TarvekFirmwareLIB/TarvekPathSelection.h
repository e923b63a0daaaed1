#pragma once

#include <array>
#include <cstdint>

// Which of the radar's eight signal paths a measurement uses, as a bit for each. Every path has a cost.
class TarvekPathSelection {
 public:
  using Costs = std::array<float, 8>;

  struct Adaptive {
    std::uint8_t index = 11;
    bool isChanging = false;  // the next level tells what the change did
    bool isStable = false;
    bool isSkipped = true;
    float upperBound = 24'000;
    float lowerBound = 0;
    float reference = 0;
    float factor = 1;
  };

  void setCosts(const Costs& costs);

  std::uint8_t withinBudget(float budget) const;       // the cheapest path if need be
  std::uint8_t firstWithinBudget(float budget) const;  // of the first five; the last of them if need be

  // Follows the level that the latest scan had: more paths while it is low.
  std::uint8_t adapt(float level);
  void restart();
  std::uint8_t adaptiveMask() const;
  const Adaptive& adaptive() const { return adaptive_; }

 private:
  std::uint8_t collect(std::uint32_t paths, float budget) const;
  void stepDown(float level);
  void stepUp(float level);

  Costs costs_ = {};
  std::array<float, 19> maskCosts_ = {};
  Adaptive adaptive_;
};
