#include "camfirm/filters/MotionCapture/XWQLink.h"

#include <utility>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CIOPRingBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"

namespace xwq {
namespace {

constexpr int kInterrupt = CMotionCaptureBase::GetXwqIspInt();
constexpr std::uint64_t kAcknowledgeRegister = 0x2'2B40'098C;
constexpr std::uint32_t kAcknowledge = 0x80;
constexpr std::uint64_t kNotifierWindow = 0xF000'0000;

bool HoldsRing(std::uint64_t address, std::uint32_t length) {
  return address != 0 && address % alignof(IopRingHeader) == 0 && length > sizeof(IopRingHeader);
}

void DumpRing(const char* role, const CIOPRingBuffer* ring) {
  if (!ring) return;
  ringbufferInfo info;
  ring->DebugInfo(&info);
  CLogger::Log("%s: rdptr 0x%x wrptr 0x%x read %u written %u interrupts %u\n", role, info.readOffset, info.writeOffset,
               info.read, info.written, info.interrupts);
}

}  // namespace

int Endpoint::Open(CObject* owner, const sXWQRings& rings, SemaphoreId trigger, bool initialiseWriter) {
  const bool wantsWriter = rings.writeAddress != 0 && rings.writeLength != 0;
  if (!HoldsRing(rings.readAddress, rings.readLength) ||
      (wantsWriter && !HoldsRing(rings.writeAddress, rings.writeLength)))
    return kFailed;

  const CResourceLock lock(lock_);
  Close();
  // The reader takes its length from the peer's header, but never more than the host has mapped.
  reader_ =
      new CIOPRingBuffer("IOPRingBufferReader", owner, reinterpret_cast<void*>(rings.readAddress), rings.readLength,
                         true, kInterrupt, trigger, kAcknowledgeRegister, kAcknowledge, false, IspTimeCodeGet);
  if (!reader_) return kFailed;
  reader_->DiscardAllMessage();
  if (!wantsWriter) return 0;

  CLogger::Print("CmdXWQRingBufferSet(): create writeRingBufferLen with CmdXWQRingBufferSet = %d\n", initialiseWriter);
  const std::uint64_t notifier = rings.notifierAddress | kNotifierWindow;
  writer_ =
      new CIOPRingBuffer("IOPRingBufferWriter", owner, reinterpret_cast<void*>(rings.writeAddress), rings.writeLength,
                         false, kInterrupt, 0, notifier, rings.notifierValue, initialiseWriter, IspTimeCodeGet);
  CLogger::Print("Writer regAddr 0x%lx regValue 0x%x\n", notifier, rings.notifierValue);
  return 0;
}

void Endpoint::Close() {
  const CResourceLock lock(lock_);
  delete std::exchange(reader_, nullptr);
  delete std::exchange(writer_, nullptr);
}

Endpoint::ReadResult Endpoint::Read(Packet* packet) {
  if (!reader_) return ReadResult::kEmpty;
  ringbufferInfo ring;
  reader_->DebugInfo(&ring);
  if (ring.readOffset == ring.writeOffset) return ReadResult::kEmpty;

  unsigned long size = sizeof packet->bytes;
  unsigned format = 0;
  if (reader_->ReadMessage(packet->bytes, size, false, nullptr, nullptr, &format) != 0) {
    reader_->DiscardAllMessage();  // the item would otherwise block the ring for good
    return ReadResult::kCorrupt;
  }
  packet->size = size;
  packet->legacy = format == IopRingHeader::kOlderFormat;
  return ReadResult::kPacket;
}

int Endpoint::Write(std::span<const std::uint8_t> bytes) {
  const CResourceLock lock(lock_);
  return writer_ ? writer_->WriteMessage(bytes.data(), bytes.size(), 0, 0) : kFailed;
}

void Endpoint::Dump() const {
  const CResourceLock lock(lock_);
  DumpRing("Reader", reader_);
  DumpRing("Writer", writer_);
}

Exchange::Exchange() : replied_(CSemaphorePool::instance->ObjectAcquire()) {}

Exchange::~Exchange() { CSemaphorePool::instance->Return(replied_); }

void Exchange::PendingSet(Pending* pending) {
  const CResourceLock lock(pendingLock_);
  pending_ = pending;
  KS_pend(replied_);
}

std::optional<int> Exchange::Request(Endpoint& endpoint, Packet& request, Ticks timeout, std::span<std::uint8_t> data) {
  const CResourceLock turn(turn_);
  request.header.sequence = nextSequence_++;
  Pending pending{static_cast<std::uint16_t>(request.header.code | kReply), request.header.sequence, data, {}};
  PendingSet(&pending);
  if (endpoint.Write(request) == 0) KS_waitt(replied_, timeout);
  PendingSet(nullptr);
  return pending.status;
}

void Exchange::Deliver(const Packet& reply) {
  const CResourceLock lock(pendingLock_);
  if (!pending_ || reply.Code() != pending_->code || reply.Sequence() != pending_->sequence) return;
  Pending& pending = *std::exchange(pending_, nullptr);
  pending.status = reply.ReplyStatus();
  if (pending.status == 0) reply.CopyPayload(pending.data.data(), pending.data.size(), kReplyDataOffset);
  KS_signal(replied_);
}

void Exchange::Cancel() {
  const CResourceLock lock(pendingLock_);
  if (std::exchange(pending_, nullptr)) KS_signal(replied_);
}

}  // namespace xwq
