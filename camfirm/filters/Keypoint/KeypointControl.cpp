// Three loops act on the detector. The response shift rises while responses clip and falls while they are faint, and
// the thresholds are rescaled with it. Each block's threshold then steps towards a count of 200 to 500 key points. In
// frames that leave the response shift alone, the output shift keeps the strongest magnitude within a band.

#include "camfirm/filters/Keypoint/KeypointControl.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace keypoint {
namespace {

constexpr std::uint16_t kDefaultThreshold = 400;
constexpr int kThresholdStep = 100;
constexpr std::uint32_t kBlockCountMin = 200;
constexpr std::uint32_t kBlockCountMax = 500;

constexpr std::uint8_t kInitialResponseShift = 9;
constexpr std::uint8_t kResponseShiftMax = 15;
constexpr std::uint32_t kFaintMagnitude = 100;
constexpr std::uint8_t kInitialKeyOutShift = 5;
constexpr std::uint8_t kKeyOutShiftMax = 7;

// Clipping is looked at first, so a clipped frame never lowers the shift, and at 15 it leaves it
// alone. Without clipping, a largest magnitude of 80 at shifts 9 and 5 gives -1. A frame with no
// keys has magnitude 0 and counts as faint.
int ResponseShiftStep(const sVisionKeypointOutput& frame, std::uint32_t maxMagnitude) {
  if (frame.clipCount != 0) return frame.responseShift < kResponseShiftMax ? 1 : 0;
  return maxMagnitude < kFaintMagnitude && frame.keyOutShift != 0 && frame.responseShift != 0 ? -1 : 0;
}

// The limits belong to the band. With the defaults 200 and 450, a magnitude of 450 changes
// nothing, 451 raises the shift and 199 lowers it.
int KeyOutShiftStep(const Settings& settings, std::uint8_t shift, std::uint32_t maxMagnitude) {
  if (maxMagnitude < settings.lowerMagnitude) return shift > 0 ? -1 : 0;
  return maxMagnitude > settings.upperMagnitude && shift < kKeyOutShiftMax ? 1 : 0;
}

// Rescaling comes before the step. A threshold of 400 with a rising shift and 600 keys becomes
// 800, then 900; with a falling shift and 100 keys it becomes 200, then 100. The subtraction is
// done in int, so 50 - 100 saturates to 0.
std::uint16_t AdaptedThreshold(std::uint16_t threshold, int shiftStep, std::uint32_t count) {
  if (shiftStep > 0) threshold <<= 1;
  if (shiftStep < 0) threshold >>= 1;
  if (count < kBlockCountMin) return Saturate<std::uint16_t>(threshold - kThresholdStep);
  if (count > kBlockCountMax) return Saturate<std::uint16_t>(threshold + kThresholdStep);
  return threshold;
}

std::uint8_t Overridden(int computed, std::uint32_t override) {
  return static_cast<std::uint8_t>(override == Settings::kNoOverride ? static_cast<std::uint32_t>(computed) : override);
}

}  // namespace

std::uint32_t MaxMagnitude(std::span<const sKeypointWord> keys) {
  std::uint32_t largest = 0;
  for (const sKeypointWord& key : keys) largest = std::max(largest, key.Magnitude());
  return largest;
}

sKeypointThresholds NextThresholds(const Settings& settings, const sVisionKeypointOutput& frame,
                                   std::uint32_t maxMagnitude, bool reset) {
  // The output shift waits while the response shift moves, because that move will itself change
  // the magnitudes.
  const int responseStep = settings.adaptiveThresholds ? ResponseShiftStep(frame, maxMagnitude) : 0;
  const int keyOutStep =
      responseStep == 0 && settings.adaptKeyOutShift ? KeyOutShiftStep(settings, frame.keyOutShift, maxMagnitude) : 0;

  sKeypointThresholds next{};
  // Each step starts from the thresholds the frame reports, so no history is kept here. A fixed
  // threshold outranks adaptation, but the shifts go on adapting.
  for (std::uint32_t block = 0; block < kKeypointBlocks; ++block) {
    next.previousThresholds[block] = frame.thresholds[block];
    if (settings.useFixedThreshold)
      next.thresholds[block] = static_cast<std::uint16_t>(settings.fixedThreshold);
    else if (settings.adaptiveThresholds)
      next.thresholds[block] = AdaptedThreshold(frame.thresholds[block], responseStep, frame.blockCounts[block]);
    else
      next.thresholds[block] = kDefaultThreshold;
  }
  // An override also wins over a reset.
  next.responseShift =
      Overridden(reset ? kInitialResponseShift : frame.responseShift + responseStep, settings.responseShift);
  next.keyOutShift = Overridden(reset ? kInitialKeyOutShift : frame.keyOutShift + keyOutStep, settings.keyOutShift);
  next.previousResponseShift = frame.responseShift;
  next.previousKeyOutShift = frame.keyOutShift;
  return next;
}

}  // namespace keypoint
