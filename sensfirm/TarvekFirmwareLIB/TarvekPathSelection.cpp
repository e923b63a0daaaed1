#include "sensfirm/TarvekFirmwareLIB/TarvekPathSelection.h"

#include <algorithm>

namespace {

constexpr std::uint8_t kMasks[] = {128, 192, 224, 48, 240, 40, 56, 36, 52, 44, 252, 18, 26, 14, 65, 53, 19, 23, 255};
constexpr std::uint8_t kLast = std::size(kMasks) - 1;
constexpr std::uint8_t kLeastAdaptive = 3;
constexpr float kWanted = 18'000;

}  // namespace

void TarvekPathSelection::setCosts(const Costs& costs) {
  costs_ = costs;
  for (std::uint32_t i = 0; i <= kLast; ++i) {
    maskCosts_[i] = 0;
    for (std::uint32_t path = 0; path < costs.size(); ++path)
      if (kMasks[i] >> path & 1) maskCosts_[i] += costs[path];
  }
}

std::uint8_t TarvekPathSelection::collect(std::uint32_t paths, float budget) const {
  std::uint8_t mask = 0;
  for (std::uint32_t path = 0; path < paths; ++path) {
    if (costs_[path] <= 0 || costs_[path] > budget) continue;
    mask |= static_cast<std::uint8_t>(1 << path);
    budget -= costs_[path];
  }
  return mask;
}

std::uint8_t TarvekPathSelection::withinBudget(float budget) const {
  if (const std::uint8_t mask = collect(costs_.size(), budget)) return mask;
  return static_cast<std::uint8_t>(1 << (std::ranges::min_element(costs_) - costs_.begin()));
}

std::uint8_t TarvekPathSelection::firstWithinBudget(float budget) const {
  constexpr std::uint32_t kPaths = 5;
  const std::uint8_t mask = collect(kPaths, budget);
  return mask ? mask : 1 << (kPaths - 1);
}

void TarvekPathSelection::restart() {
  adaptive_.index = Adaptive{}.index;
  adaptive_.factor = 1;
  adaptive_.isSkipped = true;
  adaptive_.isChanging = false;
}

std::uint8_t TarvekPathSelection::adaptiveMask() const { return kMasks[adaptive_.index]; }

std::uint8_t TarvekPathSelection::adapt(float level) {
  Adaptive& a = adaptive_;
  a.isStable = true;
  if (a.isSkipped) {
    a.isSkipped = false;
    return adaptiveMask();
  }
  if (a.isChanging) a.factor = std::clamp(level / a.reference, 0.09f, 1.0f);
  a.isChanging = false;
  a.lowerBound = a.factor * kWanted;
  if (a.index < kLast) a.lowerBound *= maskCosts_[a.index] / maskCosts_[a.index + 1];
  if (level > a.upperBound)
    stepDown(level);
  else if (level < a.lowerBound && a.index < kLast)
    stepUp(level);
  else
    a.reference = level;
  return adaptiveMask();
}

void TarvekPathSelection::stepDown(float level) {
  Adaptive& a = adaptive_;
  if (a.index < kLeastAdaptive) return;
  const float cost = maskCosts_[a.index];
  do {
    --a.index;
    a.reference = level * maskCosts_[a.index] / cost;
  } while (a.reference > a.upperBound && a.index >= kLeastAdaptive);
  a.isChanging = true;
  a.isStable = false;
}

void TarvekPathSelection::stepUp(float level) {
  Adaptive& a = adaptive_;
  const float cost = maskCosts_[a.index];
  do {
    ++a.index;
    a.reference = level * maskCosts_[a.index] / cost;
    if (a.index == kLast) break;
    a.lowerBound = a.factor * kWanted * cost / maskCosts_[a.index + 1];
    a.factor = 1;
  } while (a.reference < a.lowerBound);
  a.factor = 1;
  a.isStable = false;
}
