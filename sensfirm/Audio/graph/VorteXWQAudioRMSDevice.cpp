#include "sensfirm/Audio/graph/VorteXWQAudioRMSDevice.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr AudioLog kLog("VorteXWQAudioRMSDevice");
constexpr float kGain = 17.782794f / 32768;  // 10 ^ 1.25 at full scale

float squareOfSample(std::span<const std::uint8_t> bytes, std::size_t index) {
  std::int16_t sample;
  std::memcpy(&sample, &bytes[index * sizeof sample], sizeof sample);
  return static_cast<float>(sample * sample);
}

}  // namespace

VorteXWQAudioRMSDevice::VorteXWQAudioRMSDevice(VorteXWQAudioPropertyTable& table, const StreamFormat& format)
    : VorteXWQAudioNode(MVK_tag("rms "), MVK_tag("rms "), table, kNotAttachable, nullptr,
                        {.downstream = 0, .upstream = 1}) {
  mStreamFormat0 = mStreamFormat1 = format;
  table.defineData(kConfiguration, &mConfiguration);
  table.defineData(kEnabled, &mEnabled);
  table.defineData(kVectorMode, &mVectorMode);
  table.defineData(kWindowFrames, &mWindowFrames);
  table.defineData(kMeanSquares, &mMeanSquares);
}

VnxStatus VorteXWQAudioRMSDevice::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  if (value(AudioNodeProperties::kDeviceDownstreamDeviceCount))
    return kLog.condition("0 == mPropertyTable[AudioNodeProperties::kDeviceDownstreamDeviceCount].value",
                          VNX_ST_UNSUPPORTED);
  return kLog.call("super::init(inProvider, inRunLoop)", VorteXWQAudioNode::init(provider, runLoop));
}

VnxStatus VorteXWQAudioRMSDevice::_writeOutputFrames(const FrameBlock& block) {
  if (!mEnabled) return VNX_ST_OK;
  ++value(AudioNodeProperties::kIOCycleCount);
  const std::uint64_t frameBytes = mStreamFormat1.frameBytes();
  const std::span<const std::uint8_t> bytes = block.bytes(frameBytes);
  const bool isMeasurable = mWindowFrames && frameBytes && frameBytes <= kLanes * sizeof(std::int16_t);
  if (isMeasurable && mVectorMode) smoothBlock(bytes, frameBytes);
  if (isMeasurable && !mVectorMode) smoothFrames(bytes, frameBytes);
  value(AudioNodeProperties::kBytesWritten) += bytes.size();
  return VNX_ST_OK;
}

// Takes four samples at a time, whatever channels they belong to, and then folds the lanes that hold the same channel.
// The block's mean enters with the share of the window that the block fills.
void VorteXWQAudioRMSDevice::smoothBlock(std::span<const std::uint8_t> bytes, std::uint32_t frameBytes) {
  constexpr std::uint32_t kGroupBytes = kLanes * sizeof(std::int16_t);
  const std::uint32_t frames = bytes.size() / frameBytes;
  const std::uint32_t framesPerGroup = kGroupBytes / frameBytes;
  const std::uint32_t groups = std::min<std::uint32_t>(frames / framesPerGroup, bytes.size() / kGroupBytes);
  if (!groups) return;

  const float weight = kGain * kGain / groups;
  std::array<float, kLanes> lanes = {};
  for (std::uint32_t i = 0; i < groups * kLanes; ++i) lanes[i % kLanes] += weight * squareOfSample(bytes, i);
  if (framesPerGroup == 4) lanes = {(lanes[0] + lanes[1] + lanes[2] + lanes[3]) / 4};
  if (framesPerGroup == 2) lanes = {(lanes[0] + lanes[2]) / 2, (lanes[1] + lanes[3]) / 2};

  const float kept = static_cast<float>(mWindowFrames - std::min(frames, mWindowFrames)) / mWindowFrames;
  for (std::uint32_t i = 0; i < kLanes; ++i) mMeanSquares[i] = mMeanSquares[i] * kept + lanes[i] * (1 - kept);
}

void VorteXWQAudioRMSDevice::smoothFrames(std::span<const std::uint8_t> bytes, std::uint32_t frameBytes) {
  const float kept = static_cast<float>(mWindowFrames - 1) / mWindowFrames;
  const float weight = kGain * kGain / mWindowFrames;
  const std::uint32_t channels = std::min<std::uint32_t>(mStreamFormat1.channels, frameBytes / sizeof(std::int16_t));
  for (; bytes.size() >= frameBytes; bytes = bytes.subspan(frameBytes))
    for (std::uint32_t i = 0; i < channels; ++i)
      mMeanSquares[i] = mMeanSquares[i] * kept + weight * squareOfSample(bytes, i);
}
