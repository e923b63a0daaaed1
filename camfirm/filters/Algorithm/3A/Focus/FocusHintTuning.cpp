// The focus hint's parameters for each frame. Video with phase detection reacts sooner, unless it is dark: its numbers
// of frames are given for 30 frames a second.

#include <algorithm>
#include <cmath>

#include "camfirm/bases/sCIspCmdVorteChAFFocusNow.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusHint.h"
#include "camfirm/protocol/CameraChannels.h"

namespace af {
namespace {

constexpr std::uint16_t kDimLuxMax = 15;
constexpr std::uint32_t kPdafWaitFrames = 15;

bool IsPhoto(const HintFrame& frame) { return frame.focusNow.type == sCIspCmdVorteChAFFocusNow::kPhoto; }

bool IsAssistedVideo(const HintFrame& frame) {
  return frame.focusNow.IsVideo() && frame.focusNow.usePhaseDetection && frame.meta.frameRate < kHighFrameRate;
}

std::uint32_t Frames(const HintFrame& frame, float count, float perSecond = 30) {
  return static_cast<std::uint32_t>(frame.meta.frameRate / 256.0f * count / perSecond);
}

// Goes from `dark` at 5 lux to `bright` at 15.
float ByLux(const HintFrame& frame, float dark, float bright) {
  const std::uint16_t lux = Lux(frame.meta);
  if (lux < 5 || lux > kDimLuxMax) return lux < 5 ? dark : bright;
  return (bright - dark) / 10 * lux + bright - 15 * (bright - dark) / 10;
}

}  // namespace

void FocusHint::BandsTune(float sigma, std::uint64_t floor, float tolerance) {
  bandSigmaLowF = bandSigmaHighF = sigma;
  bandSigmaLowU = bandSigmaHighU = static_cast<std::uint64_t>(sigma);
  bandFloorF = bandFloorU = floor;
  meanToleranceU = meanToleranceF = tolerance;
}

// The bands are wider for a small region, and for video at a high gain.
void FocusHint::WindowFactorsTune(const HintFrame& frame) {
  const sMetaData& meta = frame.meta;
  const auto side = [](std::uint64_t part, std::uint32_t whole) -> float {
    return static_cast<std::uint16_t>(part * whole / 1000);
  };
  const auto diagonal = [](float width, float height) { return std::sqrt(width * width + height * height); };
  const sBTRect& region = meta.af.focusWindowReport;
  float ratio = diagonal(meta.frameWidth, meta.frameHeight) /
                diagonal(side(region.width, meta.frameWidth), side(region.height, meta.frameHeight));
  if (!(ratio <= 11)) ratio = 1;
  const float limit = frame.pairedTele ? 5 : 10, slope = frame.pairedTele ? 0.04f : 0.02f;
  hintWindowFactor = ratio > limit ? 1.1f : ratio < limit / 2 ? 1 : ratio * slope + 0.9f;
  hintWindowTolerance = hintWindowFactor * (frame.focusNow.IsVideo() ? 7 : 5);

  const float gain = frame.gainLevel / 256.0f;
  if (!frame.focusNow.IsVideo() || gain < 64) return;
  hintWindowFactor *= gain > 120 ? 1.6f : gain * 0.010714286f + 0.31428576f;
  hintWindowTolerance *= gain > 120 ? 1.2f : gain * 0.0035714295f + 0.77142847f;
}

void FocusHint::UpdateFocusHintTuningV1(const HintFrame& frame) {
  const bool video = frame.focusNow.IsVideo(), swapped = frame.followingTele && hintPairChanged;
  const std::uint16_t lux = Lux(frame.meta);
  readyFrames = 1;
  warmupFrames = kHintSamples;
  hintSizePct = video || swapped ? 98 : 80;
  hintBandFactor = video ? (lux > 2 && !frame.tolerant ? 1.75 : 1) : swapped ? 0.95 : 2;
  hintFrameMult = !video && swapped ? 1 : 2;
  objectStepTolerance = 20;
  WindowFactorsTune(frame);
  if (!video && !IsPhoto(frame)) return;

  BandsTune(300, 85, 7);
  stableFraction = 0.666f;
  outOfBandRequired = 5;
  hintRefocusFrameLimit = kPdafWaitFrames;
  scanAngleLimit = 0.088f;
  motionLimit = 0.02f;
  if (!video) {
    if (!frame.pdafFocused) hintRefocusFrameLimit = 1;
  } else if (IsAssistedVideo(frame) && lux > kDimLuxMax) {
    BandsTune(450, 85, 7);
    outOfBandRequired = Frames(frame, 15);
  } else if (IsAssistedVideo(frame)) {
    const float sigma = ByLux(frame, frame.tolerant ? 650 : lux < 3 ? 250 : 325, 450);
    if (frame.pdafFocused) {
      BandsTune(sigma, 90, 2.5f);
      stableFraction = lux < 6 ? 0.35f : 0.4f;
      outOfBandRequired = Frames(frame, 9);
    } else {
      BandsTune(sigma, 95, 1.5f);
      stableFraction = lux < 6 ? 0.45f : 0.55f;
      outOfBandRequired = Frames(frame, 7);
      hintRefocusFrameLimit = 0;
    }
    if (frame.tolerant) stableFraction = 0.66f;
  } else if (frame.pdafFocused) {
    outOfBandRequired = std::max(Frames(frame, 30, 240), 5u);
  } else {
    BandsTune(240, 85, 10);
    stableFraction = 0.5f;
    hintRefocusFrameLimit = readyFrames = 0;
    warmupFrames = 5;
    scanAngleLimit = 0.066f;
    motionLimit = 0.007f;
  }
}

void FocusHint::UpdateFocusHintTuningV3(const HintFrame& frame) {
  const float tolerance = meanToleranceU;
  readyFrames = 1;
  warmupFrames = kHintSamples;
  hintSizePct = 80;
  hintBandFactor = 2;
  hintFrameMult = 2;
  objectStepTolerance = 20;
  BandsTune(300, 85, 7);
  if (!frame.focusNow.IsVideo() && !IsPhoto(frame)) {
    meanToleranceU = tolerance;
    return;
  }

  const bool tele = frame.channel == kTeleChannel;
  double sigmaA = tele ? 3 : 2, sigmaBC = tele ? 10 : 9;
  bandFloorBC = tele ? 0.5f : 0.7f;
  meanToleranceSeries = IsPhoto(frame) ? 20 : 11;
  outOfBandRequired = 5;
  if (IsAssistedVideo(frame) && Lux(frame.meta) > kDimLuxMax) {
    sigmaA = 3;
    sigmaBC = tele ? 9.99f : 13.5f;
    outOfBandRequired = Frames(frame, 15);
  } else if (IsAssistedVideo(frame)) {
    sigmaA = ByLux(frame, frame.tolerant ? 3.25f : 4, 3);
    sigmaBC = sigmaA * (tele ? 3.33f : 4.5f);
    bandFloorBC = frame.pdafFocused ? (tele ? 0.55f : 0.75f) : (tele ? 0.6f : 0.8f);
    meanToleranceSeries = frame.pdafFocused ? 4 : 2.5f;
    outOfBandRequired = Frames(frame, frame.pdafFocused ? 9 : 7);
  }
  bandSigmaA = bandSigmaAHigh = sigmaA;
  bandSigmaBLow = bandSigmaBC = sigmaBC;
  hintRefocusFrameLimit = frame.pdafFocused ? kPdafWaitFrames : 0;
  stableFraction = 0.666f;
  scanAngleLimit = 0.088f;
  motionLimit = 0.02f;
}

}  // namespace af
