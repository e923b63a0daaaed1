#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/ffwMsg.h"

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

  void AttachFilter(CObject* filter);    // the consumer; null detaches
  void AttachSemaphore(long semaphore);  // signalled while a message waits; 0 unties

  // 0 done, all ones failed. Timeout: 0 polls, positive ticks, negative for ever. Polling Post may be called from
  // interrupt context.
  int Post(const ffwMsg* message, int timeout);
  int Pend(ffwMsg* message, int timeout);
};
