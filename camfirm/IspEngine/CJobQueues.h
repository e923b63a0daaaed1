#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CFifo.h"

// Queues in which jobs wait for their sections. A job never overtakes one of its own queue. There is no lock.
template <typename Job>
class CJobQueues {
 public:
  CJobQueues(std::uint32_t count, std::uint32_t depth)
      : count_(count), queues_(static_cast<CFifo**>(_ffwCalloc(count, sizeof(CFifo*)))) {
    for (std::uint32_t i = 0; i < count_; ++i) queues_[i] = new CFifo(depth);
  }
  ~CJobQueues() {
    for (std::uint32_t i = 0; i < count_; ++i) delete queues_[i];
    _ffwFree(queues_);
  }
  CJobQueues(const CJobQueues&) = delete;
  CJobQueues& operator=(const CJobQueues&) = delete;

  std::uint32_t Count() const { return count_; }
  Job* Head(std::uint32_t queue) const { return reinterpret_cast<Job*>(queues_[queue]->PeekByIndex(0)); }  // or null
  void Pop(std::uint32_t queue) { queues_[queue]->Get(); }
  void Append(std::uint32_t queue, Job* job) { queues_[queue]->Put(reinterpret_cast<std::uint64_t>(job)); }

 private:
  const std::uint32_t count_;
  CFifo** const queues_;
};

// Chains of jobs wait in this queue, which therefore gets more than one turn whenever sections become free.
inline constexpr std::uint32_t kChainQueue = 1;
