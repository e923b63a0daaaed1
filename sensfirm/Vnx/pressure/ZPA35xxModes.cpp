// Takes the chip from mode to mode. Each change takes time, and measuring can only be reached through standby.

#include "sensfirm/Vnx/pressure/ZPA35xx.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint8_t kControl = 32;
constexpr std::uint8_t kModeBits = 7;
constexpr std::uint8_t kStandbyMode = 4;
constexpr std::uint8_t kMeasuringMode = 6;

// Microseconds that the changes take.
constexpr std::uint32_t kChangeTime = 1110;
constexpr std::uint32_t kWakeTime = 2100;
constexpr std::uint32_t kMeasureTime = 2110;

}  // namespace

void ZPA35xx::requestMode(Mode mode) {
  target_ = mode;
  if (!isChanging_) proceed();
}

void ZPA35xx::proceed() {
  step();
  if (isChanging_) transitionTimer_.start(restOfChange(), 0);
}

std::uint64_t ZPA35xx::restOfChange() const {
  const std::uint64_t now = Vnx_get_current_timestamp();
  return now < settled_ ? settled_ - now : 0;
}

VnxStatus ZPA35xx::step() {
  if (mode_ == target_) return VNX_ST_OK;
  if (target_ == kIdle) return enter(kIdle, control_ & ~kModeBits, kChangeTime);
  if (target_ == kStandby) return enter(kStandby, kStandbyMode, kChangeTime);
  if (mode_ == kIdle) return enter(kStandby, kStandbyMode, kWakeTime);
  const VnxStatus status = enter(kMeasuring, kMeasuringMode, kMeasureTime);
  if (status == VNX_ST_OK) rearmStreaming();
  return status;
}

VnxStatus ZPA35xx::enter(Mode mode, std::uint8_t control, std::uint32_t settleTime) {
  if (const VnxStatus status = writeChip(kControl, control)) {
    Vnx_log_failure("ZPA35xx", __LINE__, status);
    target_ = mode_;
    return status;
  }
  control_ = control;
  mode_ = mode;
  isChanging_ = true;
  settled_ = Vnx_get_current_timestamp() + settleTime;
  return VNX_ST_OK;
}

void ZPA35xx::finishTransition() {
  if (const std::uint64_t rest = restOfChange()) return transitionTimer_.start(rest, 0);
  isChanging_ = false;
  proceed();
}

VnxStatus ZPA35xx::changeMode(Mode mode) {
  target_ = mode;
  while (isChanging_ || mode_ != mode) {
    if (isChanging_) {
      if (const std::uint64_t rest = restOfChange()) Vnx_sleep_us(static_cast<std::int64_t>(rest));
      transitionTimer_.cancel();
      isChanging_ = false;
    }
    if (const VnxStatus status = step()) return status;
  }
  return VNX_ST_OK;
}
