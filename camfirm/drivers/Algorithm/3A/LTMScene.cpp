/*
 * Condenses the thumbnail and the histograms of one frame into the numbers that shape its tone
 * curves: peak colours, luma histograms, a contrast weight, a highlight level, flare and slope
 * limits. The functions share no state and write only to their outputs and results. Samples of 16
 * bits are scaled to the range from 0 to 1 on the way, while positions in the fine histograms are
 * divided down to the 32 bins of the curves.
 */
#include "camfirm/drivers/Algorithm/3A/LTMScene.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <utility>

#include "camfirm/common/math/Lookup.h"

namespace ltm {
namespace {

constexpr float kFullScale = 65535;
constexpr int kFineBinsPerBin = Histograms::kGlobalBins / kBins;

// The thumbnail's pixels that a block looks at along one direction: its own, and two on each side.
struct Window {
  Window(int block, int length, int fullLength) {
    // With a full row of 8 blocks the thumbnail is 32 pixels wide, and block 3 starts at pixel 12
    // and looks at 10 to 17. The limits cut the margin off at the border.
    const int start = (length - fullLength) / 2 + kThumbnailScale * block;
    first = std::max(start - 2, 0);
    end = std::min(start + kThumbnailScale + 2, length);
  }
  int first, end;
};

// Returns the largest component of the block's window, and the luma of its pixel.
std::pair<float, float> BrightestColour(const Thumbnail& thumbnail, int block) {
  const Window down(block / thumbnail.grid.columns, thumbnail.Height(), kThumbnailScale * kRowsMax);
  const Window across(block % thumbnail.grid.columns, thumbnail.Width(), kThumbnailScale * kColumnsMax);
  int largest = -1, luma = 0;
  for (int y = down.first; y < down.end; ++y) {
    for (int x = across.first; x < across.end; ++x) {
      const int pixel = y * thumbnail.Width() + x;
      const int component = std::max({thumbnail.At(pixel, Thumbnail::kRed), thumbnail.At(pixel, Thumbnail::kGreen),
                                      thumbnail.At(pixel, Thumbnail::kBlue)});
      if (component <= largest) continue;
      largest = component;
      luma = thumbnail.At(pixel, Thumbnail::kLuma);
    }
  }
  return {Clamp(thumbnail.gain / kFullScale * (thumbnail.halfScale ? 2 * largest : largest), 0, 1),
          std::min(luma * thumbnail.lumaGain, 65535.99f) / kFullScale};
}

int BinOf(float luma) { return Clamp(Saturate<int>(luma * kBins / 65536), 0, kBins - 1); }

// Draws a curve from luma to second luma through the mean of each occupied bin, so it needs raw
// counts and sums. Bin 0 is left out because the curve starts at (0, 0). The other 31 bins and the
// two end points fill the arrays exactly at most.
void ThumbnailCurveMake(const Bins& counts, const Bins& secondSums, float kernelSide, Curve& out) {
  Curve x = {}, y = {};
  std::size_t points = 1;
  for (int bin = 1; bin < kBins; ++bin) {
    if (counts[bin] == 0) continue;
    x[points] = kKnotPositions[bin];
    y[points++] = secondSums[bin] / counts[bin] / kFullScale;
  }
  x[points] = y[points] = 1;
  ++points;
  interpLTC({x.data(), points}, {y.data(), points}, kKnotPositions, out);
  // The curve may darken but not brighten: a value of 0.6 at knot 16 is cut to 0.5.
  for (int k = 0; k < kKnots; ++k) out[k] = std::min(out[k], kKnotPositions[k]);
  for (int pass = 0; pass < 6; ++pass) {
    // Smoothing pulls the ends towards their neighbours, so they are pinned again before the next
    // pass can spread that inwards.
    Smooth(out, kernelSide);
    out.front() = 0;
    out.back() = 1;
  }
}

}  // namespace

void calculateThumbRGB(const Thumbnail& thumbnail, const Curve& perceptualCurve, float highlightCompression,
                       float sceneMix, Peaks& out) {
  constexpr float kCompressionStart = 0.2f;
  const std::span blocks(out.blocks, thumbnail.grid.Blocks());
  Peak sum;
  float weights = 0;
  for (std::size_t block = 0; block < blocks.size(); ++block) {
    auto [component, luma] = BrightestColour(thumbnail, block);
    // Luma above 0.2 is compressed in proportion to its excess: at 0.7 and a compression of 0.5
    // the factor is 0.75, which leaves 0.525.
    if (component > 0) luma *= 1 - std::max(luma - kCompressionStart, 0.0f) * highlightCompression;
    // Brightening a colour until its largest component reaches 1 scales its luma alike: a
    // component of 0.5 with a luma of 0.3 has room up to 0.6.
    const float headroom = std::max(luma, std::min(1.0f, Quotient(luma, component)));
    blocks[block] = {SampleAt(perceptualCurve, kBins * headroom), luma};
    sum.brightness += component * blocks[block].brightness;
    sum.luma += component * luma;
    weights += component;
  }
  out.scene = {Quotient(sum.brightness, weights), Quotient(sum.luma, weights)};
  for (Peak& peak : blocks)
    peak = {Lerp(peak.brightness, out.scene.brightness, sceneMix), Lerp(peak.luma, out.scene.luma, sceneMix)};
}

void generateGlobalHistFromThumbnail(const Thumbnail& thumbnail, float exposure, float kernelSide,
                                     SceneHistograms& out) {
  Bins secondSums = {};
  out.luma = out.exposedLuma = {};
  for (int pixel = 0; pixel < thumbnail.Pixels(); ++pixel) {
    const float luma = thumbnail.lumaGain * thumbnail.At(pixel, Thumbnail::kLuma);
    ++out.luma[BinOf(luma)];
    secondSums[BinOf(luma)] += thumbnail.lumaGain * thumbnail.At(pixel, Thumbnail::kSecondLuma);
    ++out.exposedLuma[BinOf(luma * exposure)];
  }
  // The ratio and the curve work on pixel counts, so both come before the divisions below.
  out.darkRatio = Quotient(out.exposedLuma[0], out.luma[0]);
  ThumbnailCurveMake(out.luma, secondSums, kernelSide, out.curve);

  const float pixels = thumbnail.Pixels(), clipped = out.exposedLuma.back();
  // At most one clipped pixel stays in the last bin. The divisor lies halfway between the reduced
  // total and the full one: with 101 of 768 pixels clipped, 668 remain and the divisor is 718.
  out.exposedLuma.back() = std::min(clipped, 1.0f);
  const float meanTotal = (pixels - clipped + out.exposedLuma.back() + pixels) / 2;
  for (float& count : out.luma) count /= pixels;
  for (float& count : out.exposedLuma) count /= meanTotal;
}

float ContrastWeight(const Bins& luma) {
  constexpr int kDarkBins = 5;
  // The score is 1 plus the entropy in bits, plus a bonus that falls from 5 in bin 0 to 1 in bin
  // 4. Empty bins are skipped because their logarithm is not finite. An image within one bright
  // bin scores 1 and yields 0.1, and a score of 2.8 or more yields 1.
  float score = 1;
  for (int bin = 0; bin < kBins; ++bin)
    if (luma[bin] > 0) score -= luma[bin] * (std::log2(luma[bin]) - std::max(kDarkBins - bin, 0));
  return Clamp((score - 0.8f) / 2, 0, 1);
}

float HighlightLevel(const Histograms& histograms) {
  const auto& luminance = histograms.global[Histograms::kLuminance];
  float cumulative[Histograms::kGlobalBins];
  std::partial_sum(std::begin(luminance), std::end(luminance), cumulative);
  return IndexOf(cumulative, 0.99f * std::end(cumulative)[-1]) / Histograms::kGlobalBins;
}

Flare calculateSceneFlare(const Histograms& histograms, float highlight, float fraction, int cap, bool rgbCurve) {
  constexpr int kRangeMax = 99;
  const int widest = std::min(cap * kFineBinsPerBin, kRangeMax);
  const std::size_t range = Clamp(RoundAway(highlight * cap * kFineBinsPerBin), 1, widest);
  float storage[kRangeMax] = {};
  const std::span sums(storage, range);
  const auto accumulate = [&] { std::partial_sum(sums.begin(), sums.end(), sums.begin()); };

  if (rgbCurve) {
    for (int colour = 0; colour < Histograms::kLuminance; ++colour)
      for (std::size_t bin = 0; bin < range; ++bin) sums[bin] += histograms.global[colour][bin];
    accumulate();
    const float outer = IndexOf(sums, fraction);
    // Summing the sums once more makes them reach the fraction earlier, if anywhere else, so the
    // second level is not above the first.
    accumulate();
    const float level = IndexOf(sums, fraction);
    return {level / kFineBinsPerBin, 0.85f * std::min(1.0f, Quotient(level, outer))};
  }

  float level[2], share[2];
  for (int colour = 0; colour < 2; ++colour) {
    std::copy_n(histograms.global[colour], range, storage);
    accumulate();
    level[colour] = IndexOf(sums, fraction);
    share[colour] = SampleAt(sums, level[colour] + kFineBinsPerBin);
  }
  // Levels 4 fine bins apart count as a disagreement of 0.5. With both shares at 0.25 the strength
  // is then 0.5 * 0.5 = 0.25.
  const float disagreement = std::hypot((level[0] - level[1]) / kFineBinsPerBin, share[0] - share[1]);
  return {level[1] / kFineBinsPerBin, std::sqrt(std::min(share[1], 1.0f)) * (1 - std::min(1.0f, disagreement))};
}

void calculateHighlightSceneModel(float adaptation, float exposure, float gain, float excessGain,
                                  const Bins& sceneLimits, Bins& out) {
  // The response at (j / 16)^2 is a weighted sum of these two components.
  static constexpr float kComponents[][2] = {{0, 0},     {10, 101},   {33, 262},   {58, 366},   {84, 409},  {111, 408},
                                             {141, 375}, {183, 315},  {223, 234},  {257, 149},  {287, 69},  {312, -4},
                                             {334, -70}, {353, -129}, {369, -182}, {384, -229}, {396, -270}};
  constexpr int kPoints = std::size(kComponents);
  const float first = (178.4236f / (adaptation + 12.1314f) + 184.3381f) / 1024;
  const float second = (-285.5299f / (adaptation + 10.5532f) + 3.1761f) / 1024;
  float x[kPoints], y[kPoints];
  for (int j = 0; j < kPoints; ++j) {
    x[j] = static_cast<float>(j * j) / ((kPoints - 1) * (kPoints - 1));
    y[j] = first * kComponents[j][0] + second * kComponents[j][1];
  }

  const float white = Lerp(y[5], y[6], 0.6363636f);  // the response at 1/8
  const auto responseAt = [&](int knot) {
    const float position = kKnotPositions[knot], squared = position * position;
    // An exposure of 8 or more spans the whole fitted range, and one of 1 ends at 1/8, where the
    // response is `white`. Below 1 the blend still leads the top knot to `white`, so the curve's
    // end does not sink with the exposure.
    const float response = interpolate(x, y, position * std::min(1.0f, exposure / 8));
    return exposure < 1 ? (1 - squared) * response + squared * position * white : response;
  };
  for (int k = 0; k < kBins; ++k)
    out[k] = std::max(0.0f, responseAt(k + 1) - responseAt(k) - sceneLimits[k]) * excessGain + sceneLimits[k] * gain;
}

}  // namespace ltm
