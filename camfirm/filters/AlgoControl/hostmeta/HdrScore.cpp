/*
 * Scores a frame's colour histogram by adding weighted terms to a bias, where TermOf turns a
 * term's kind and bin into a fraction before the power is applied.
 */
#include "camfirm/filters/AlgoControl/hostmeta/HdrScore.h"

#include <cmath>
#include <numeric>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"

namespace algoctl {
namespace {

// The kinds of term, each followed by those of green and blue.
constexpr int kShareOfRed = 1, kRelativeRed = 5;

// The kind encodes both the measure and the colour: 2 is the share of green, and 6 is green
// relative to its last bin. An unknown kind gives 0.
float TermOf(int kind, std::uint8_t bin, const RgbHistogram& histogram, float total) {
  for (int colour = 0; colour < 3; ++colour) {
    const float share = histogram[colour][bin] / total;
    if (kind == kShareOfRed + colour) return share;
    if (kind == kRelativeRed + colour) return Quotient(share, histogram[colour][UINT8_MAX] / total);
  }
  return 0;
}

}  // namespace

float CalculateHDRScore(std::uint64_t channel, const HdrScoreParams& params, const RgbHistogram& histogram) {
  if (!IsRear(channel) && channel != kFrontChannel) return -1.0f;
  // Only red is summed, on the premise that all three colours count the same pixels.
  const float total = std::accumulate(std::begin(histogram[0]), std::end(histogram[0]), 0u);
  if (total == 0) return 0;
  float score = params.bias;
  // The limit keeps a larger count from reading past the term arrays.
  for (int term = 0; term < std::min<int>(params.count, HdrScoreParams::kTermsMax); ++term)
    score +=
        params.weight[term] * std::pow(TermOf(params.kind[term], params.bin[term], histogram, total), params.exponent);
  return Clamp(score, 0.0f, 1.0f);
}

}  // namespace algoctl
