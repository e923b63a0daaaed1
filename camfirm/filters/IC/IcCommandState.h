#pragma once

#include "camfirm/ffw64_rtxc/ffw/CMsgQueue.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"

// Commands that wait for a frame boundary. A record is in exactly one place: the pool, `current`, a queue, or running.
struct IcCommandState {
  static constexpr int kRecords = 12;
  static constexpr int kQueueDepth = 8;

  // `filter` is what the records' callbacks receive.
  explicit IcCommandState(void* filter)
      : frameQueue(&pool, filter, kQueueDepth), heldQueue(&pool, filter, kQueueDepth) {}

  CPool pool{kRecords, sizeof(CMsgQueue::sEntry), alignof(CMsgQueue::sEntry)};
  CMsgQueue frameQueue;
  CMsgQueue heldQueue;                   // Commands without the apply-now flag, until the trigger command.
  CMsgQueue::sEntry* current = nullptr;  // The record that IC_EVENT_COMMAND is about.
};
