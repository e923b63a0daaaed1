#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"
#include "camfirm/filters/MotionCapture/XWQPackets.h"
#include "camfirm/service/CServiceResource.h"

class CIOPRingBuffer;
class CObject;
struct sXWQRings;

namespace xwq {

// The two rings of one channel of the link. The motion input's task opens, closes and reads it; any task may write.
class Endpoint {
 public:
  enum class ReadResult { kEmpty, kPacket, kCorrupt };

  ~Endpoint() { Close(); }

  // Replaces the rings and drops the messages that are waiting. Returns kFailed and changes nothing if a ring is
  // misaligned or too short for its header. The ring's interrupt signals `trigger`.
  int Open(CObject* owner, const sXWQRings& rings, SemaphoreId trigger, bool initialiseWriter);
  void Close();
  bool HasWriter() const { return writer_ != nullptr; }

  // kCorrupt: the ring held no item that fits a packet, and was emptied.
  ReadResult Read(Packet* packet);
  // Returns kFailed without a writer, or if its ring is full.
  int Write(std::span<const std::uint8_t> bytes);
  int Write(const Packet& packet) { return Write({packet.bytes, packet.size}); }
  void Dump() const;

 private:
  CServiceResource lock_;
  CIOPRingBuffer* reader_ = nullptr;
  CIOPRingBuffer* writer_ = nullptr;
};

// One class of requests, with its own sequence numbers. Requesters take turns, and each waits in its own task until the
// motion input's task hands over the reply with its code and sequence number. All other replies are ignored.
class Exchange {
 public:
  Exchange();
  ~Exchange();

  // Returns the reply's status, or nothing if the request could not be written or was not answered in time. After
  // status 0, `data` holds as much as fits of what followed the status.
  std::optional<int> Request(Endpoint& endpoint, Packet& request, Ticks timeout, std::span<std::uint8_t> data = {});
  void Deliver(const Packet& reply);
  void Cancel();  // ends the wait of the present request, since no reply can come any more

 private:
  struct Pending {
    std::uint16_t code;
    std::uint16_t sequence;
    std::span<std::uint8_t> data;
    std::optional<int> status;
  };

  void PendingSet(Pending* pending);

  CServiceResource turn_;
  CServiceResource pendingLock_;
  Pending* pending_ = nullptr;
  const SemaphoreId replied_;
  std::uint16_t nextSequence_ = 0;
};

}  // namespace xwq
