/*
 * Converts colours to points in the histogram's chroma plane, and turns a point back into the
 * gains that make its colour grey. Both directions share the weights, rotation, offsets and scales
 * that the two Configure overloads take from the statistics hardware's settings, so both overloads
 * have to run before the mapping matches the hardware. Locate enters its chain of conversions at
 * the stage its input has reached, and GainsAt undoes the same chain backwards.
 */
#include "camfirm/drivers/Algorithm/3A/AWB/Chroma.h"

#include <algorithm>
#include <cmath>

#include "camfirm/drivers/FE/FEStatConfig.h"

namespace awb {
namespace {

constexpr std::uint8_t log2Lut[256] = {
    0,   16,  32,  51,  64,  74,  83,  90,  96,  101, 106, 111, 115, 118, 122, 125, 128, 131, 133, 136, 138, 141,
    143, 145, 147, 149, 150, 152, 154, 155, 157, 159, 160, 161, 163, 164, 165, 167, 168, 169, 170, 171, 173, 174,
    175, 176, 177, 178, 179, 180, 181, 182, 182, 183, 184, 185, 186, 187, 187, 188, 189, 190, 191, 191, 192, 193,
    193, 194, 195, 195, 196, 197, 197, 198, 199, 199, 200, 201, 201, 202, 202, 203, 203, 204, 205, 205, 206, 206,
    207, 207, 208, 208, 209, 209, 210, 210, 211, 211, 212, 212, 213, 213, 214, 214, 214, 215, 215, 216, 216, 217,
    217, 217, 218, 218, 219, 219, 219, 220, 220, 221, 221, 221, 222, 222, 223, 223, 223, 224, 224, 224, 225, 225,
    225, 226, 226, 226, 227, 227, 227, 228, 228, 228, 229, 229, 229, 230, 230, 230, 231, 231, 231, 232, 232, 232,
    233, 233, 233, 233, 234, 234, 234, 235, 235, 235, 235, 236, 236, 236, 237, 237, 237, 237, 238, 238, 238, 238,
    239, 239, 239, 239, 240, 240, 240, 241, 241, 241, 241, 242, 242, 242, 242, 242, 243, 243, 243, 243, 244, 244,
    244, 244, 245, 245, 245, 245, 246, 246, 246, 246, 246, 247, 247, 247, 247, 248, 248, 248, 248, 248, 249, 249,
    249, 249, 249, 250, 250, 250, 250, 250, 251, 251, 251, 251, 251, 252, 252, 252, 252, 252, 253, 253, 253, 253,
    253, 254, 254, 254, 254, 254, 255, 255, 255, 255, 255, 255, 255, 255};

constexpr float kStepsPerOctave = 32;
constexpr float kScaleOne = 65536;
constexpr float kWindowOrigin = 16 * kScaleOne;  // The 32 x 32 bins are the centre of the hardware's 64 x 64.
constexpr float kGreyLevel = 200;                // Of the brightest channel of a colour that is made up from gains.

// Positions in the matrices of the colour-space conversion.
constexpr int kLumaRow = 3, kCosine = 3, kSine = 6, kOffsetX = 1, kOffsetY = 2;

}  // namespace

// Interpolates between neighbouring entries: 2.5 lies half way from 32 to 51 and gives 41.5. The
// test `level > 0` also sends a value that is no number to 0, so the index is valid for every
// input.
float TableLog(float level) {
  level = level > 0 ? std::min(level, kFullScale) : 0;
  const int below = static_cast<int>(level);
  return Mix(log2Lut[below], log2Lut[std::min(below + 1, 255)], level - below);
}

void ChromaPlane::Configure(const sFEStatCSCConfig& config) {
  const auto& [luma, rotation, offsets] = config.coefficients;
  std::copy_n(&luma[kLumaRow], lumaWeights.size(), lumaWeights.begin());
  cosine = rotation[kCosine];
  sine = rotation[kSine];
  offsetX = offsets[kOffsetX];
  offsetY = offsets[kOffsetY];
}

void ChromaPlane::Configure(const sFEStatColorHistConfig& config) {
  constexpr std::uint32_t kScaleMask = 0x1ffff;
  scaleX = config.horizontalPan & kScaleMask;
  scaleY = config.verticalPan & kScaleMask;
  divisor = config.lumaThreshold[0] > 256 ? 256 : 1;
}

ChromaPlane ChromaPlane::For(const sSlaveCameraColorConfig& config) const {
  const std::int16_t* luma = &config.lumaMatrix[kLumaRow];
  return {.lumaWeights = {luma[kRed], luma[kGreen], luma[kBlue]},
          .cosine = config.chromaMatrix[kCosine],
          .sine = config.chromaMatrix[kSine],
          .offsetX = config.offsetX,
          .offsetY = config.offsetY,
          .scaleX = config.scaleX,
          .scaleY = config.scaleY,
          .divisor = divisor};
}

sSlaveCameraColorConfig ChromaPlane::Fitted(sSlaveCameraColorConfig config) const {
  // Locate multiplies the logarithm by `divisor` before it adds the offset. Multiplying the offset
  // and dividing the scale by the same factor cancels that, so a colour keeps its bin, but for the
  // fraction that the whole-number scale loses.
  config.offsetX *= divisor;
  config.offsetY *= divisor;
  config.scaleX /= divisor;
  config.scaleY /= divisor;
  return config;
}

float ChromaPlane::Luma(const Rgb& colour) const {
  const auto [red, green, blue] = lumaWeights;
  return (colour[kRed] * red + colour[kGreen] * green + colour[kBlue] * blue) / (red + green + blue);
}

float ChromaPlane::Green(const Rgb& colour) const {
  const auto [red, green, blue] = lumaWeights;
  return (colour[kGreen] * (red + green + blue) - colour[kRed] * red - colour[kBlue] * blue) / green;
}

Point ChromaPlane::Locate(Rgb colour, eAWBStatState state, Logarithm logarithm) const {
  if (state == AWB_STAT_GAINS) {
    // The channel with the smallest gain is the brightest and comes out at 200: gains of 2, 1 and
    // 1.6 give 100, 200 and 125.
    const float level = kGreyLevel * std::ranges::min(colour);
    for (float& value : colour) value = level / value;
  }
  if (state <= AWB_STAT_LINEAR) colour[kGreen] = std::min(Luma(colour), kFullScale);
  if (state <= AWB_STAT_LUMA)
    for (float& value : colour) value = logarithm == kExact ? kStepsPerOctave * std::log2(value) : TableLog(value);

  // A rotated colour brings its components in the first two elements; for the earlier states both
  // are replaced below.
  float u = colour[0], v = colour[1];
  if (state <= AWB_STAT_LOGARITHMS) {
    const float red = colour[kRed] - colour[kGreen], blue = colour[kBlue] - colour[kGreen];
    u = (red * cosine - blue * sine) / kUnity;
    v = (blue * cosine + red * sine) / kUnity;
  }
  const auto bin = [this](float value, float offset, float scale) {
    // The origin term comes to 16 bins. With scale 64, divisor 256 and offset 24576, a component
    // of 8 gives (2048 + 24576) / 1024 - 16 = 10. A scale of 0 gives no number.
    return scale / kScaleOne * (value * divisor + offset - kWindowOrigin / scale);
  };
  return {bin(u, offsetX, scaleX), bin(v, offsetY, scaleY)};
}

RelativeGains ChromaPlane::GainsAt(Point white) const {
  const auto chroma = [this](float bin, float offset, float scale) {
    return (bin / (scale / kScaleOne) - (offset - kWindowOrigin / scale)) / divisor;
  };
  const float u = chroma(white.x, offsetX, scaleX), v = chroma(white.y, offsetY, scaleY);
  // The transposed matrix undoes the rotation, provided that the squares of cosine and sine sum to
  // 4096 squared.
  const float red = std::exp2((u * cosine + v * sine) / kUnity / kStepsPerOctave);
  const float blue = std::exp2((v * cosine - u * sine) / kUnity / kStepsPerOctave);

  // Both are relative to luma. What they leave of it is green's share.
  const auto total = static_cast<std::int16_t>(lumaWeights[kRed] + lumaWeights[kGreen] + lumaWeights[kBlue]);
  // With weights 1, 2 and 1, red at 1.2 and blue at 0.8 of luma, this is 4 - 0.8 - 1.2 = 2, and
  // the gains are 2 / 2.4 = 0.83 and 2 / 1.6 = 1.25.
  const float greenShare = total - blue * lumaWeights[kBlue] - red * lumaWeights[kRed];
  return {greenShare / (red * lumaWeights[kGreen]), greenShare / (blue * lumaWeights[kGreen])};
}

}  // namespace awb
