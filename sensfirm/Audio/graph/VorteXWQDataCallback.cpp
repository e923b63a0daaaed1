#include "sensfirm/Audio/graph/VorteXWQDataCallback.h"

#include <algorithm>
#include <utility>

namespace {
constexpr AudioLog kLog("VorteXWQDataCallback");
}

VorteXWQDataCallback::VorteXWQDataCallback(std::uint32_t identifier, VorteXWQAudioPropertyTable& table,
                                           const StreamFormat& input, const StreamFormat& output,
                                           const ChannelMap* channelMap)
    : VorteXWQAudioNode(identifier, MVK_tag("call"), table, kNotAttachable, nullptr, {.downstream = 0, .upstream = 1}),
      mChannelMap(channelMap),
      mOutputFormat(output) {
  mStreamFormat1 = input;
  table.define(kBufferBytes, sizeof mPackets);
  table.define(kPacketCount, kPackets);
  table.defineData(kListener, &mListener);
}

CallbackBytes VorteXWQDataCallback::callbackBytes(std::uint32_t key) const {
  return key == kListener ? CallbackBytes{.length = sizeof mListener, .isRefused = true} : CallbackBytes{};
}

VnxStatus VorteXWQDataCallback::_writeOutputFrames(const FrameBlock& block) {
  ++value(AudioNodeProperties::kIOCycleCount);
  if (!mListener.function) return VNX_ST_OK;
  const std::uint32_t packets = std::min(value(kPacketCount), kPackets);
  if (mPacketIndex >= packets) return kLog.null("outBuffer", VNX_ST_NO_RESOURCE);

  const std::span<std::uint8_t> slot = mPackets[mPacketIndex];
  const std::span<std::uint8_t> room = slot.subspan(sizeof(SubPacket));
  std::span<const std::uint8_t> payload = block.bytes(mStreamFormat1.frameBytes());
  payload = mChannelMap ? room.first(mChannelMap->extract(payload, room).written)
                        : payload.first(std::min(payload.size(), room.size()));

  const SubPacket header{.source = getIdentifier(),
                         .type = SubPacket::kAudioData,
                         .flags = std::exchange(mIsDiscontinuous, false) ? SubPacket::kDiscontinuity : 0,
                         .time = block.when.time};
  const SubPacket* const packet = SubPacket::build(slot, header, payload);
  if (!packet) return kLog.null("outPacket", VNX_ST_INTERNAL);
  mListener.function(mListener.context, packet, packet->totalLength, block.when.time, block.when.counter);

  value(AudioNodeProperties::kBytesWritten) += payload.size();
  mPacketIndex = (mPacketIndex + 1) % packets;
  return VNX_ST_OK;
}
