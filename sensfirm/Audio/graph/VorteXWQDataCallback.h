#pragma once

#include "sensfirm/Audio/graph/ChannelMap.h"
#include "sensfirm/Audio/graph/SubPacket.h"
#include "sensfirm/Audio/graph/VorteXWQAudioNode.h"

// The end of the input path that serves a listener within the firmware: each block of frames becomes a packet with the
// channels of the map.
class VorteXWQDataCallback final : public VorteXWQAudioNode {
 public:
  enum Property : std::uint32_t { kBufferBytes = 200, kPacketCount = 201, kListener = 202 };

  VorteXWQDataCallback(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, const StreamFormat& input,
                       const StreamFormat& output, const ChannelMap* channelMap);

  CallbackBytes callbackBytes(std::uint32_t key) const override;

 private:
  static constexpr std::uint32_t kPackets = 4;
  static constexpr std::uint32_t kPayloadBytes = 2304;

  std::uint32_t _getOutputFramesAvailable() override { return mOutputFormat.framesIn(kPayloadBytes); }
  VnxStatus _writeOutputFrames(const FrameBlock& block) override;

  alignas(std::uint32_t) std::uint8_t mPackets[kPackets][sizeof(SubPacket) + kPayloadBytes] = {};
  std::uint32_t mPacketIndex = 0;
  bool mIsDiscontinuous = false;
  AudioListener mListener = {};
  const ChannelMap* const mChannelMap;
  const StreamFormat mOutputFormat;
};
