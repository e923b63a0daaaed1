#include "camfirm/ffw64_rtxc/ffw/CPipe.h"

#include <algorithm>
#include <utility>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

bool IsKnown(eMsgClass kind) {
  return kind == eMsgClass::Data || kind == eMsgClass::BufferList || kind == eMsgClass::Command;
}

std::uint64_t BufferCount(const ffwMsg& message) {
  const auto buffers = message.Buffers();
  return buffers.size() - std::ranges::count(buffers, nullptr);
}

}  // namespace

CPipe::CPipe(const char* name, CObject* parent, int depth)
    : CObject(name, parent),
      storage_(static_cast<ffwMsg*>(_ffwMalloc(depth * sizeof(ffwMsg)))),
      queue_(CQueuePool::instance->ObjectAcquire()),
      depth_(storage_ && queue_ ? depth : 0) {
  KS_defqueue(queue_, sizeof(ffwMsg), depth_, storage_);
}

CPipe::~CPipe() {
  Drop();
  CQueuePool::instance->Return(queue_);
  _ffwFree(storage_);
}

void CPipe::AttachFilter(CObject* filter) { consumer_ = filter; }

void CPipe::AttachSemaphore(SemaphoreId semaphore) {
  semaphore_ = semaphore;
  KS_defqsema(queue_, semaphore, QNE);
}

// Interrupts are masked from the look at the consumer until the message is queued, or its sender waits for room: a
// consumer that leaves finds them all. No lock would do, since interrupts post too and senders may wait long.
int CPipe::Post(const ffwMsg* message, int timeout) {
  if (!IsKnown(message->kind)) return kFailed;
  const std::uint64_t buffers = BufferCount(*message);
  CInterruptLock lock;
  if (consumer_) {
    Reserve(*message);
    if (KS_enqueuet(queue_, message, timeout) != RC_GOOD) {
      Unreserve(*message);
      return kFailed;
    }
  }
  buffers_.posted += buffers;
  ++messages_.posted;
  return 0;
}

void CPipe::Reserve(const ffwMsg& message) {
  for (CBuffer* buffer : message.Buffers())
    if (buffer) buffer->Reserve(false, 0);
  buffersInPipe_ += BufferCount(message);
  buffers_.watermark = std::max(buffers_.watermark, buffersInPipe_);
  messages_.watermark = std::max(messages_.watermark, std::min<std::uint64_t>(KS_inqqueue(queue_) + 1, depth_));
}

void CPipe::Unreserve(const ffwMsg& message) {
  buffersInPipe_ -= BufferCount(message);
  for (CBuffer* buffer : message.Buffers())
    if (buffer) buffer->Unreserve(false, 0);
}

int CPipe::Pend(ffwMsg* message, int timeout) {
  if (KS_dequeuet(queue_, message, timeout) != RC_GOOD) return kFailed;
  for (CBuffer* buffer : message->Buffers())
    if (buffer) buffer->Claim(false);
  CInterruptLock lock;
  const std::uint64_t buffers = BufferCount(*message);
  buffersInPipe_ -= buffers;
  buffers_.exchanged += buffers;
  ++messages_.exchanged;
  return 0;
}

bool CPipe::IsFull() const { return std::cmp_greater_equal(KS_inqqueue(queue_), depth_); }

CPipe::Dropped CPipe::Drop() {
  Dropped dropped{};
  for (ffwMsg message; Pend(&message, 0) == 0; ++dropped.messages) {
    dropped.buffers += BufferCount(message);
    for (CBuffer* buffer : message.Buffers())
      if (buffer) buffer->Release();
  }
  return dropped;
}

int CPipe::Info() const {
  CObject::Info();
  const std::uint64_t waiting = KS_inqqueue(queue_);
  outputter_("  pool messages = %d\n", depth_);
  outputter_("  downstream filter = %p [%s]\n", static_cast<void*>(consumer_),
             consumer_ ? consumer_->Name() : "<NONE>");
  outputter_("  Semaphores %#04x [%s]\n", static_cast<unsigned>(semaphore_),
             CSemaphorePool::SemaStatus(semaphore_, nullptr));
  outputter_("  messages:\n");
  outputter_("    posted = %zu\n", messages_.posted);
  outputter_("    exchanged = %zu\n", messages_.exchanged);
  outputter_("    in-use = %zu, watermark = %zu\n", waiting, messages_.watermark);
  outputter_("    free = %zu\n", depth_ - waiting);
  outputter_("  buffer ref messages:\n");
  outputter_("    posted = %zu\n", buffers_.posted);
  outputter_("    exchanged = %zu\n", buffers_.exchanged);
  outputter_("    in-use = %zu, watermark = %zu\n", buffersInPipe_, buffers_.watermark);
  return 0;
}
