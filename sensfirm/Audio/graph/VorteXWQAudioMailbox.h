#pragma once

#include <optional>

#include "sensfirm/Audio/graph/SubPacket.h"
#include "sensfirm/Audio/graph/VorteXWQAudioLocalCircularBuffer.h"
#include "sensfirm/Audio/graph/VorteXWQAudioNode.h"

// The end of the input path that serves the host. Each block goes there at once. A host that was asleep gets the
// history when it wakes, and with it what was said before the keyword woke it.
class VorteXWQAudioMailbox final : public VorteXWQAudioNode {
 public:
  enum Property : std::uint32_t { kLargestPayload = 200, kPacketSource = 201 };

  VorteXWQAudioMailbox(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, const StreamFormat& format,
                       std::uint32_t packetSource, VorteXWQAudioLocalCircularBuffer* history);

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;
  VnxStatus notificationCallback(HostEndpoint* endpoint, std::uint32_t type, MVK_argument argument) override;

 private:
  static constexpr std::uint32_t kPayloadBytes = 2304;

  std::uint32_t payloadLimit();
  std::uint32_t _getOutputFramesAvailable() override { return mStreamFormat1.framesIn(payloadLimit()); }
  VnxStatus _writeOutputFrames(const FrameBlock& block) override;
  VnxStatus send(const FrameBlock& block, const SubPacket** packet);
  VnxStatus _dispatchLiveData(const SubPacket& packet);

  alignas(std::uint32_t) std::uint8_t mStaging[sizeof(SubPacket) + kPayloadBytes] = {};
  std::uint32_t mPacketCounter = 0;
  VorteXWQAudioLocalCircularBuffer* const mHistory;  // may be null
  std::optional<std::uint64_t> mLastComplaint;       // microseconds
};
