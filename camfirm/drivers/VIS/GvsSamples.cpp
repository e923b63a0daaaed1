// Where the camera pointed, and where its lens was, at the moments at which a frame was exposed.

#include <algorithm>
#include <cmath>

#include "camfirm/drivers/VIS/Gvs.h"

namespace {

constexpr double kExposureDelay = 0.003;  // seconds from a frame's time stamp to the middle of its first row's exposure
constexpr float kNearestReach = 1;        // seconds

_sPosition operator+(_sPosition a, _sPosition b) { return {a.x + b.x, a.y + b.y}; }
_sPosition operator-(_sPosition a, _sPosition b) { return {a.x - b.x, a.y - b.y}; }
_sPosition operator*(_sPosition a, float factor) { return {a.x * factor, a.y * factor}; }

// Two samples of a ring, and how far the time is from the first to the second. They are the same sample if there is
// nothing to interpolate.
struct Neighbours {
  std::uint32_t from = kGvsRingSamples;
  std::uint32_t to = kGvsRingSamples;
  float fraction = 0;

  bool Found() const { return from < kGvsRingSamples; }
};

// Both samples must lie within `reach` of the time. Otherwise the nearest one stands alone.
template <class Ring>
Neighbours SamplesAround(const Ring& ring, double time, float reach) {
  std::uint32_t nearest = kGvsRingSamples;
  float least = kNearestReach;
  for (std::uint32_t i = 0; i < kGvsRingSamples; ++i) {
    const float distance = std::fabs(ring.timestamp[i] - time);
    if (!(distance < least)) continue;
    least = distance;
    nearest = i;
  }
  if (nearest == kGvsRingSamples) return {};

  const bool isEarlier = ring.timestamp[nearest] < time;
  const std::uint32_t from = isEarlier ? nearest : (nearest + kGvsRingSamples - 1) % kGvsRingSamples;
  const std::uint32_t to = (from + 1) % kGvsRingSamples;
  const double before = ring.timestamp[from], after = ring.timestamp[to];
  if (!(after >= time && time >= before && after - time <= reach && time - before <= reach)) return {nearest, nearest};
  if (after - before <= 1e-6) return {from, from};
  return {from, to, static_cast<float>((time - before) / (after - before))};
}

// The shifts at the first row of each band. Returns their number.
std::int32_t BandShiftsTake(_sGVSStorageCore& core, const sGvsCaptureTimes& times, double readout) {
  const _sTransformContext& frame = core.transform;
  std::int32_t count = 0;
  for (std::int32_t row = frame.marginY; row < frame.inHeight - frame.marginY; row += frame.bandRows) {
    if (count == kGvsBandShifts) break;
    const float delay = readout * row / std::max(frame.inHeight - 1, 1);
    core.hallShift[count++] = GVSComputeLensMovementForTimeStamp(core.hall, times.first + delay);
  }
  return count;
}

void LensShiftsTake(_sGVSStorageCore& core, _sGVSPicInData& pic, const sGvsCaptureTimes& times) {
  const std::int32_t slices = core.transform.slices;
  std::int32_t count = 1;
  if (slices == 1)
    core.hallShift[0] = GVSComputeLensMovementForTimeStamp(core.hall, times.mid);
  else
    count = BandShiftsTake(core, times, pic.readout);

  if (core.firstFrame) {
    _sPosition sum;
    for (std::int32_t i = 0; i < count; ++i) sum = sum + core.hallShift[i];
    core.shiftReference = count ? sum * (1.0f / count) : _sPosition{};
  }
  for (std::int32_t i = 0; i < count; ++i) core.hallShift[i] = core.hallShift[i] - core.shiftReference;

  if (slices < 2) {
    pic.sliceShift[0] = core.hallShift[0];
    return;
  }
  for (std::int32_t k = 0; k < slices; ++k)
    pic.sliceShift[k] = count ? core.hallShift[(count - 1) * k / (slices - 1)] : _sPosition{};
}

}  // namespace

_sQuaternion GVSComputeQuaternionForTimeStamp(_sMotionDataContext& motion, double time) {
  constexpr float kReach = 0.011f;
  const Neighbours samples = SamplesAround(motion, time, kReach);
  motion.found = samples.Found();
  if (!samples.Found()) return {1};
  const _sQuaternion from = motion.attitude[samples.from], to = motion.attitude[samples.to];
  return samples.from == samples.to ? from : GVSInterpolateQuaternionsByAngle(&from, &to, samples.fraction, 0);
}

_sPosition GVSComputeLensMovementForTimeStamp(const _sHallDataContext& hall, double time) {
  constexpr float kReach = 0.002f;
  const Neighbours samples = SamplesAround(hall, time, kReach);
  if (!samples.Found()) return {};
  return hall.position[samples.from] * (1 - samples.fraction) + hall.position[samples.to] * samples.fraction;
}

void GVSAddRawHallDataIntoRing(_sGVSStorageCore& core, const _sGVSPicInData& pic) {
  constexpr double kNewShare = 0.006;
  _sHallDataContext& ring = core.hall;
  const auto count = std::clamp<std::int32_t>(pic.hallCount, 0, kGvsSamplesPerFrame);
  for (std::int32_t i = 0; i < count; ++i) {
    const sGvsHallSample& sample = pic.hall[i];
    const _sPosition shift = {sample.x, sample.y};
    const std::uint32_t slot = ring.writeIndex;
    ring.writeIndex = (slot + 1) % kGvsRingSamples;
    ring.timestamp[slot] = sample.time + kExposureDelay + core.hallTimeOffset;
    if (core.hallFirst && !core.hallRaw) core.hallDc = shift;
    core.hallFirst = false;
    ring.position[slot] = shift;
    if (core.hallRaw) continue;
    ring.position[slot] = shift - core.hallDc;
    core.hallDc = {static_cast<float>(shift.x * kNewShare + core.hallDc.x * (1 - kNewShare)),
                   static_cast<float>(shift.y * kNewShare + core.hallDc.y * (1 - kNewShare))};
  }
}

void GVSUpdateCaptureTimes(_sGVSStorageCore& core, _sGVSPicInData& pic) {
  const double first = pic.frameTime + kExposureDelay - pic.exposure * 0.5 + core.timeOffset;
  sGvsCaptureTimes times = {pic.frameTime, first + pic.readout * 0.5, first, first + pic.readout};
  if (!core.captureTimesGiven) {
    // The attitudes arrive late, so a frame is stabilised with the times of an earlier one.
    if (!core.historyFilled) std::ranges::fill(core.captureHistory, times);
    core.historyFilled = true;
    const sGvsCaptureTimes earlier = core.captureHistory[core.historyIndex];
    core.captureHistory[core.historyIndex] = times;
    core.historyIndex = (core.historyIndex + 1) % std::size(core.captureHistory);
    times = earlier;
  }
  pic.midTime = times.mid;
  pic.firstTime = times.first;

  const std::int32_t slices = core.transform.slices;
  if (slices >= 2)
    for (std::int32_t k = 0; k < slices; ++k)
      pic.sliceAttitude[k] =
          GVSComputeQuaternionForTimeStamp(core.motion, times.first + k * (times.last - times.first) / (slices - 1));
  pic.sliceAttitude[slices] = GVSComputeQuaternionForTimeStamp(core.motion, times.mid);
  if (slices == 1) pic.sliceAttitude[0] = pic.sliceAttitude[1];
  if (core.lensShiftEnable) LensShiftsTake(core, pic, times);
}
