#include "camfirm/filters/Quorlith/BestFrame.h"

#include <iterator>
#include <numeric>

#include "camfirm/bases/sCICConfigurationGet.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"

namespace quorlith {
namespace {

constexpr std::uint32_t kShakeFreeExposure = 10'000;  // microseconds
constexpr float kWeightByAge[] = {1.0f, 0.95f, 0.85f, 0.75f};
constexpr std::uint32_t kAgeStepsPerSecond = 15;

// The sum of the focus scores, brought to one scale for all sensor modes and focus filters.
std::int64_t Sharpness(const sMetaData& meta) {
  const auto& scores = meta.af.usedWindowScores;
  auto sum = static_cast<std::int64_t>(std::accumulate(std::begin(scores), std::end(scores), std::uint64_t{0}));
  if (meta.binningMode == 0) sum >>= 2;
  const std::uint32_t context = meta.ae.csTransition;
  if (context == CONTEXT_LOW_LIGHT || context == CONTEXT_HIGH_FPS) sum >>= context;
  return sum;
}

float Weight(const Candidate& candidate) {
  const std::uint32_t step =
      Quotient<std::uint32_t>(candidate.age * kAgeStepsPerSecond << 8, candidate.meta->frameRate);
  return step < std::size(kWeightByAge) ? kWeightByAge[step] : 0;
}

}  // namespace

// A short exposure is not blurred by shake, so the newest frame wins. Otherwise the sharpest does, with a discount for
// age that rules a frame out after four fifteenths of a second. On a tie the older frame stays.
std::size_t PickBestQuorlithFrame(std::span<const Candidate> candidates) {
  std::size_t best = candidates.size() - 1;
  if (candidates[best].meta->ae.exposureTime < kShakeFreeExposure) return best;
  float bestScore = 0;
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    const float score = static_cast<float>(Sharpness(*candidates[i].meta)) * Weight(candidates[i]);
    if (score <= bestScore) continue;
    bestScore = score;
    best = i;
  }
  return best;
}

}  // namespace quorlith
