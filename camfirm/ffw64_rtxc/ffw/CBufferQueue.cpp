#include "camfirm/ffw64_rtxc/ffw/CBufferQueue.h"

#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

CBufferQueue::CBufferQueue(CBuffer** storage, std::uint64_t depth) : queue_(CQueuePool::instance->ObjectAcquire()) {
  KS_defqueue(queue_, sizeof(CBuffer*), depth, storage);
}

CBufferQueue::~CBufferQueue() { CQueuePool::instance->Return(queue_); }

void CBufferQueue::Put(const CBuffer* buffer) { KS_enqueuew(queue_, &buffer); }

CBuffer* CBufferQueue::Get(int timeout) {
  CBuffer* buffer;
  return KS_dequeuet(queue_, &buffer, timeout) == RC_GOOD ? buffer : nullptr;
}

std::uint64_t CBufferQueue::Count() const { return KS_inqqueue(queue_); }
