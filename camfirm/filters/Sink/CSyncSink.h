#pragma once

#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CMultiSink.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedFifo.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedPool.h"
#include "camfirm/ffw64_rtxc/ffw/ffwMsg.h"

class CBufferPoolDynamicManager;

// The last filter of every channel: all buffers return to the host through it.
//
// Buffers on the frame pins are kept in groups, one for each frame. A message joins the group of any buffer that it
// shares with it, usually the host metadata. A group is handed to the pool manager once the sink alone holds all its
// buffers and every earlier group of the channel has left. Buffers on the other pins are handed over at once.
class CSyncSink : public CMultiSink {
 public:
  enum ePin : std::uint64_t {
    kPinVideoFrame = 0,  // grouped
    kPinFaceDetection = 1,
    kPinDepth = 2,         // grouped
    kPinFrameHistory = 3,  // grouped
    kPinStillFrame = 4,
    kPinUserAgent = 5,
    kPinOdometry = 6,  // grouped
    kPinCapture = 7,
    kPins
  };
  static constexpr std::uint64_t kChannelsMax = 4;
  static constexpr std::uint64_t kGroupsMax = 14;  // waiting, on each channel

  CSyncSink(const char* name, CObject* parent, int priority, std::uint64_t channels, std::uint64_t ports,
            std::uint64_t pins, CBufferPoolDynamicManager* manager);
  using CObject::Info;
  int Info() const override;

  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t infoLength,
                       void* info) override;
  int SignalProcessor(SemaphoreId semaphore) override;
  // Both deliver what waits, whoever still holds it.
  void Stopped() override;
  void ChannelStopped(std::uint64_t channel) override;

 private:
  // The buffers of one frame. The sink holds one reference on each.
  struct SyncBuffer {
    static constexpr std::uint64_t kBuffersMax = 14;

    // Runs on every release of a grouped buffer, in the releasing task.
    static void Callback(void* group, CBuffer* buffer);
    static SyncBuffer* Of(const CBuffer* buffer);  // null for a buffer that is in no group

    std::span<CBuffer* const> Buffers() const { return {buffers, count}; }
    bool Add(CBuffer* buffer);  // false when the group is full
    bool IsComplete() const;
    void Clear();

    CSyncSink* owner;
    std::uint64_t pin;  // of the message that opened the group, as is the frame information
    std::uint64_t count;
    CBuffer* buffers[kBuffersMax];
    std::uint64_t infoLength;
    std::uint8_t info[ffwMsg::kContextMax];
  };

  struct Channel {
    CTypedFifo<SyncBuffer> groups{kGroupsMax};
    std::uint64_t waterMark = 0;
    std::uint64_t drops = 0;
    std::uint64_t lastDelivery = 0;  // time code
  };

  std::uint64_t Group(std::span<CBuffer*> buffers, std::uint64_t pin, std::uint64_t infoLength, const void* info);
  SyncBuffer* GetSyncBuffer(const void* info, std::uint64_t infoLength, std::uint64_t pin);
  void DropOldest(std::uint64_t channel);
  void CheckSyncBufferQ();
  void DeliverAll(Channel& channel);
  void DeliverHead(Channel& channel);
  void HandOver(std::uint64_t pin, std::span<CBuffer*> buffers, std::uint64_t infoLength, const void* info);
  void LatencyTrace(Channel& channel, const SyncBuffer& group);

  CBufferPoolDynamicManager* const manager_;
  Channel channels_[kChannelsMax];
  CTypedPool<SyncBuffer> groupPool_;
  SemaphoreId trigger_;
};
