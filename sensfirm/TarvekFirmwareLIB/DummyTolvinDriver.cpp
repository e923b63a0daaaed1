/*
 * Imitates a periodic scanner by telling the coexistence manager when sessions and windows begin
 * and end. control sets the timing and starts the timer, whose action, cycle, alternates between
 * opening and closing a window on a run loop of its own. Both hold the lock, since they share the
 * timing and the enabled state.
 */
#include "sensfirm/TarvekFirmwareLIB/DummyTolvinDriver.h"

#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {
constexpr char kSource[] = "DummyTolvinDriver";
}

DummyTolvinDriver::DummyTolvinDriver(TarvekTolvinCoexManager& manager) : manager_(manager) {
  constexpr std::uint32_t kPriority = 14;
  // Being static, the stack can serve only one instance.
  alignas(16) static std::uint8_t stack[0x800];
  timer_.init(methodAction<&DummyTolvinDriver::cycle>, this);
  RunLoop::create("dummy_tolvin", stack, sizeof stack, kPriority)->addEventSource(&timer_);
}

VnxStatus DummyTolvinDriver::control(const Request& request) {
  constexpr std::uint8_t kMostDuty = 99;
  constexpr Time kSecond = 1'000'000;
  if (request.duty > kMostDuty) return VNX_ST_ERROR;
  const Time period = request.rate ? kSecond / request.rate : 0;
  // A rate of 10 Hz and a duty of 30 give a period of 100,000 µs with windows of 30,000 µs.
  const Time duration = period * request.duty / 100;
  tarvek_log(3, kSource, __LINE__, "Tolvin scan window : %llu, open window : %llu", duration, period - duration);
  tarvek_log(3, kSource, __LINE__, "%s : %s", "enable", request.enable ? "true" : "false");
  const ScopedLock guard(&lock_);
  // A rate of 0 has no period and therefore counts as a request to stop.
  isEnabled_ = request.enable && period;
  if (!isEnabled_) return VNX_ST_OK;  // the cycle ends with its window
  period_ = period;
  duration_ = duration;
  manager_.session(true, request.sessionType, Vnx_get_current_timestamp(), period);
  timer_.enable();
  timer_.signal();
  return VNX_ST_OK;
}

void DummyTolvinDriver::cycle() {
  constexpr std::uint8_t kNoType = 255;
  const ScopedLock guard(&lock_);
  const Time now = Vnx_get_current_timestamp();
  isOpen_ = !isOpen_;
  if (isOpen_) {
    opened_ = now;
    manager_.window(true, now, duration_);
    return timer_.start(duration_, 0);
  }
  manager_.window(false, now, 0);
  // Counts from the opening, so a late close shortens the pause instead of shifting the next
  // window. A close after 30 of 100 ms leaves 70 ms.
  const Time next = opened_ + period_;
  if (isEnabled_) return timer_.start(next > now ? next - now : 0, 0);
  timer_.cancel();
  manager_.session(false, kNoType, now, 0);
}
