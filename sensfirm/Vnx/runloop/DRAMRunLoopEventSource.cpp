#include "sensfirm/Vnx/runloop/DRAMRunLoopEventSource.h"

#include <utility>

#include "sensfirm/Vnx/board/DRAMAccess.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_power.h"

namespace {
constexpr std::uint64_t kTimeoutUs = 500'000;
}

void DRAMRunLoopEventSource::init(MemoryAction memoryAction, void* memoryContext) {
  action_ = memoryAction;
  actionContext_ = memoryContext;
  readiness_.callback = awake;
  readiness_.context = this;
  timeout_.callback = [](void*) { ++timeouts; };
  RunLoopEventSource::init(methodAction<&DRAMRunLoopEventSource::run>, this);
}

void DRAMRunLoopEventSource::request() {
  const ScopedLock guard(&lock_);
  again_ = state_ == State::kRunning;
  if (state_ != State::kIdle) return;
  state_ = State::kRequested;
  MVK_power_keep_awake(true);
  MVK_timer_start(&timeout_, kTimeoutUs);
  MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_ASSERT_ASYNC, &readiness_);
}

void DRAMRunLoopEventSource::awake(void* source) {
  auto* self = static_cast<DRAMRunLoopEventSource*>(source);
  MVK_timer_cancel(&self->timeout_);
  self->signal();
}

// False when it was released meanwhile.
bool DRAMRunLoopEventSource::begin() {
  const ScopedLock guard(&lock_);
  if (state_ == State::kIdle) return false;
  if (state_ == State::kRunning) Vnx_panic_assert("DRAMRunLoopEventSource", 87);
  state_ = State::kRunning;
  ++users;
  DRAMAccess::retain();
  return true;
}

void DRAMRunLoopEventSource::run() {
  if (!begin()) return;
  const bool hold = !releaseAfterRun;  // the next request may change it as soon as the action ends
  const VnxStatus status = action_(actionContext_);
  if (status != VNX_ST_OK) Vnx_panic_assert("DRAMRunLoopEventSource", 102, status);
  if (!hold) release();
}

bool DRAMRunLoopEventSource::release() {
  const ScopedLock guard(&lock_);
  if (state_ == State::kIdle) return false;
  const bool waited = state_ == State::kRequested;
  if (!waited) {
    --users;
    DRAMAccess::release();
  }
  MVK_timer_cancel(&timeout_);
  MVK_timer_cancel(&readiness_.timer);
  MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_RELEASE);
  MVK_power_keep_awake(false);
  clearPending();
  state_ = State::kIdle;
  if (std::exchange(again_, false)) request();
  return waited;
}
