#include "sensfirm/Audio/graph/VorteXWQAudioMailbox.h"

#include <algorithm>

#include "sensfirm/Audio/graph/VorteXWQAudioController.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {
constexpr AudioLog kLog("VorteXWQAudioMailbox");
using Key = AudioNodeProperties;
}  // namespace

VorteXWQAudioMailbox::VorteXWQAudioMailbox(std::uint32_t identifier, VorteXWQAudioPropertyTable& table,
                                           const StreamFormat& format, std::uint32_t packetSource,
                                           VorteXWQAudioLocalCircularBuffer* history)
    : VorteXWQAudioNode(identifier, MVK_tag("mbox"), table, kNotAttachable, nullptr, {.downstream = 0, .upstream = 1}),
      mHistory(history) {
  mStreamFormat0 = mStreamFormat1 = format;
  table.define(kLargestPayload, kPayloadBytes);
  table.define(kPacketSource, packetSource);
}

VnxStatus VorteXWQAudioMailbox::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  AUDIO_TRY("super::init(inProvider, inRunLoop)", VorteXWQAudioNode::init(provider, runLoop));
  if (value(Key::kDeviceDownstreamDeviceCount))
    return kLog.condition("0 == mPropertyTable[AudioNodeProperties::kDeviceDownstreamDeviceCount].value",
                          VNX_ST_UNSUPPORTED);
  if (value(Key::kDeviceUpstreamDeviceCount) != 1)
    return kLog.condition("1 == mPropertyTable[AudioNodeProperties::kDeviceUpstreamDeviceCount].value",
                          VNX_ST_UNSUPPORTED);
  if (mHistory) mHistory->init();
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioMailbox::notificationCallback(HostEndpoint* endpoint, std::uint32_t type,
                                                     MVK_argument argument) {
  constexpr std::uint32_t kHostIsWaking = 3;
  if (type != VnxService::kEnable || argument.as<std::uint32_t>() != kHostIsWaking || !mHistory) return VNX_ST_OK;
  const MVK_lock_guard guard(&mLock);
  sendRegionReport(getProvider()->record(), endpoint, mHistory->regions());
  return VNX_ST_OK;
}

std::uint32_t VorteXWQAudioMailbox::payloadLimit() { return std::min(value(kLargestPayload), kPayloadBytes); }

VnxStatus VorteXWQAudioMailbox::_writeOutputFrames(const FrameBlock& block) {
  constexpr std::uint64_t kComplaintInterval = 7'000'000;  // microseconds
  const SubPacket* packet = nullptr;
  const VnxStatus status = send(block, &packet);
  if (status == VNX_ST_OK) return status;

  const std::uint64_t now = Vnx_get_current_timestamp();
  if (mLastComplaint && now - *mLastComplaint < kComplaintInterval) return status;
  mLastComplaint = now;
  AUDIO_LOG("%s::%s(%p %d %lld %lld) {pckt %p} fail, st %#x", "Mbox", __func__, block.buffer.data(), block.frames,
            static_cast<long long>(block.when.time), static_cast<long long>(block.when.counter), packet, status);
  return status;
}

VnxStatus VorteXWQAudioMailbox::send(const FrameBlock& block, const SubPacket** packet) {
  if (!block.buffer.data()) return VNX_ST_INTERNAL;
  ++value(Key::kIOCycleCount);
  const std::span<const std::uint8_t> bytes = block.bytes(mStreamFormat1.frameBytes());
  const SubPacket header{.source = value(kPacketSource),
                         .type = SubPacket::kAudioData,
                         .sequence = ++mPacketCounter,
                         .time = block.when.time};
  *packet = SubPacket::build({mStaging, sizeof header + payloadLimit()}, header, bytes);
  if (!*packet) return VNX_ST_NO_MEMORY;

  value(Key::kBytesWritten) += bytes.size();
  AUDIO_PASS(_dispatchLiveData(**packet));
  if (mHistory)
    mHistory->append(bytes, {.time = block.when.time,
                             .length = block.when.counter * mStreamFormat1.frameBytes(),
                             .reportLength = (*packet)->totalLength + kRegionLeadInBytes});
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioMailbox::_dispatchLiveData(const SubPacket& packet) {
  if (!getProvider()) return kLog.null("provider", VNX_ST_INTERNAL);
  Vnx_service_post_data(getProvider()->record(), VNX_REPORT_AUDIO, 0, packet.time, &packet, packet.totalLength);
  return VNX_ST_OK;
}
