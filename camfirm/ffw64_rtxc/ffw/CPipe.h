#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/ffwMsg.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// A bounded queue of messages between active objects, with one consumer.
//
// Post takes a reference on every buffer of the message for the consumer; whoever pends the message gives them back. A
// failed Post leaves the sender's references as they were. Without a consumer Post succeeds and keeps nothing.
class CPipe : public CObject {
 public:
  CPipe(const char* name, CObject* parent, int depth);
  ~CPipe() override;
  using CObject::Info;
  int Info() const override;

  void AttachFilter(CObject* filter);  // the consumer; null detaches, and the former one drops what is left
  const CObject* Consumer() const { return consumer_; }
  void AttachSemaphore(SemaphoreId semaphore);  // signalled while a message waits; 0 unties

  // 0 done, all ones failed. Timeout: 0 polls, positive ticks, negative for ever. Polling Post may be called from
  // interrupt context.
  int Post(const ffwMsg* message, int timeout);
  int Pend(ffwMsg* message, int timeout);
  bool IsFull() const;

  // Throws away every message, with the references that it holds.
  struct Dropped {
    std::uint64_t messages;
    std::uint64_t buffers;
  };
  Dropped Drop();

 private:
  struct Traffic {
    std::uint64_t posted = 0;
    std::uint64_t exchanged = 0;  // taken by the consumer
    std::uint64_t watermark = 0;  // in the pipe at most
  };

  void Reserve(const ffwMsg& message);
  void Unreserve(const ffwMsg& message);

  ffwMsg* storage_;
  QueueId queue_;
  int depth_;
  CObject* consumer_ = nullptr;
  SemaphoreId semaphore_ = 0;
  Traffic messages_;
  Traffic buffers_;
  std::uint64_t buffersInPipe_ = 0;
};
