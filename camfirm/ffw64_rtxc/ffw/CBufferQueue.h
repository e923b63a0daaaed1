#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CBuffer;

// A kernel queue of buffers.
class CBufferQueue {
 public:
  CBufferQueue(CBuffer** storage, std::uint64_t depth);
  ~CBufferQueue();
  CBufferQueue(const CBufferQueue&) = delete;
  CBufferQueue& operator=(const CBufferQueue&) = delete;

  bool Exists() const { return queue_ != 0; }  // False if the kernel had no queue left.
  void Put(const CBuffer* buffer);             // waits for room
  CBuffer* Get(int timeout);                   // the oldest; null when none came
  std::uint64_t Count() const;

 private:
  QueueId queue_;
};
