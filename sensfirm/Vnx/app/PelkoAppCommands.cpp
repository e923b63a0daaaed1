// Commands for tests and tools: they provoke panics and load, move pins, and reach services that have no endpoint.

#include <algorithm>
#include <cstring>
#include <ranges>
#include <utility>

#include "sensfirm/Vnx/app/PelkoApp.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/runloop/Vnx_deferred.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_cycles.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

namespace {

enum Command : std::uint32_t {
  kEcho = 0,
  kSchedulePanic = 32,
  kScheduleWake = 33,
  kHoldMemory = 34,
  kWritePin = 35,
  kReadPin = 36,
  kBlockRunLoop = 37,
  kSetFlags = 38,
  kForward = 39,
  kMeasureClock = 40,
  kLoadService = 41,
  kHook = 42,
  kPanic = 121,
};

constexpr std::uint64_t kSecond = 1'000'000;  // microseconds

VnxStatus arm(TimerRunLoopEventSource& timer, const void* input, std::uint32_t length) {
  std::uint32_t seconds;
  if (!Vnx_read(input, length, &seconds)) return VNX_ST_BAD_ARGUMENT;
  timer.start(seconds * kSecond, 0);
  return VNX_ST_OK;
}

VnxStatus echo(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) {
  *length = std::min(inputLength, *length);
  if (*length) std::memcpy(out, input, *length);
  return VNX_ST_OK;
}

// Answers with the times before and after.
VnxStatus writePin(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) {
  constexpr std::uint32_t kOutput = MVK_GPIO_KEEP_PULL | MVK_GPIO_OUTPUT_WITH_PAD;
  struct {
    std::uint8_t pin;
    std::uint8_t level;
  } request;
  if (!Vnx_read(input, inputLength, &request)) return VNX_ST_BAD_ARGUMENT;
  std::uint64_t times[2] = {Vnx_get_current_timestamp()};
  if (MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, request.pin, kOutput, nullptr) != MVK_ST_OK) return VNX_ST_ERROR;
  MVK_dev_call(MVK_gpio, MVK_GPIO_SET_LEVEL, request.pin, request.level);
  times[1] = Vnx_get_current_timestamp();
  return Vnx_answer(out, length, times);
}

VnxStatus readPin(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) {
  std::uint8_t pin;
  if (!Vnx_read(input, inputLength, &pin)) return VNX_ST_BAD_ARGUMENT;
  std::uint8_t level = 0;
  MVK_dev_call(MVK_gpio, MVK_GPIO_GET_LEVEL, pin, &level);
  return Vnx_answer(out, length, level);
}

void blockRunLoop(void*) {
  RunLoop::pausePulseMonitor();
  Vnx_sleep_us(kSecond);
  RunLoop::resumePulseMonitor();
}

std::uint64_t waitUntil(std::uint64_t time) {
  std::uint64_t now;
  do now = Vnx_get_current_timestamp();
  while (now < time);
  return now;
}

std::uint64_t measureClock() {
  constexpr std::uint64_t kDuration = 1'000;  // microseconds
  const MVK_interrupt_guard masked;
  const MVK_cycles cycles;
  const std::uint64_t begin = waitUntil(Vnx_get_current_timestamp() + 1);
  const std::uint64_t before = cycles.count();
  const std::uint64_t elapsed = waitUntil(begin + kDuration) - begin;
  return (cycles.count() - before) * kSecond / elapsed;
}

[[noreturn]] void panicForUser(const void* input, std::uint32_t length) {
  const auto* text = static_cast<const char*>(input);
  MVK_panic("user panic: %s", length && !text[length - 1] ? text : "<unknown>");
}

void setWatchdogOfMemory(bool on) { MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_WATCHDOG, on); }

// Locks sensors for tests, and unlocks them in the reverse order.
void lockSensors(bool lock) {
  const std::uint32_t value = lock;
  const auto set = [&](VnxServiceRow* row) {
    Vnx_service_set_property(row, SensorProperty::kTestLock, &value, sizeof value);
  };
  if (lock)
    std::ranges::for_each(std::views::reverse(Vnx_registered_services), set);
  else
    std::ranges::for_each(Vnx_registered_services, set);
}

}  // namespace

VnxStatus PelkoApp::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                   std::uint32_t* length) {
  switch (code) {
    case kEcho:
      return echo(input, inputLength, out, length);
    case kWritePin:
      return writePin(input, inputLength, out, length);
    case kReadPin:
      return readPin(input, inputLength, out, length);
    case kForward:
      return forward(input, inputLength, out, length);
    case kMeasureClock:
      return Vnx_answer(out, length, measureClock());
    case kSchedulePanic:
    case kScheduleWake:
    case kHoldMemory:
    case kBlockRunLoop:
    case kSetFlags:
    case kLoadService:
    case kHook:
    case kPanic:
      *length = 0;
      return control(code, input, inputLength);
    default:
      return VnxService::processCommand(code, input, inputLength, out, length);
  }
}

// Commands without an answer.
VnxStatus PelkoApp::control(std::uint32_t code, const void* input, std::uint32_t length) {
  switch (code) {
    case kSchedulePanic:
      return arm(panic_, input, length);
    case kScheduleWake:
      return arm(wake_, input, length);
    case kHoldMemory:
      return holdMemory(input, length);
    case kBlockRunLoop:
      Vnx_deferred_call(blockRunLoop, nullptr);
      return VNX_ST_OK;
    case kSetFlags:
      return setFlags(input, length);
    case kLoadService:
      return loadService(input, length);
    case kHook:
      if (!length) return fail(340, VNX_ST_BAD_ARGUMENT);
      if (hook) hook(input, length);
      return VNX_ST_OK;
    default:
      panicForUser(input, length);
  }
}

VnxStatus PelkoApp::holdMemory(const void* input, std::uint32_t length) {
  constexpr std::uint32_t kLongest = 9;  // the watchdog bites after 10 seconds
  struct {
    std::uint32_t delay;
    std::uint32_t duration;
  } seconds;
  if (!Vnx_read(input, length, &seconds) || seconds.duration > kLongest) return VNX_ST_BAD_ARGUMENT;
  memoryHoldSeconds_ = seconds.duration;
  if (seconds.delay)
    memoryHold_.start(seconds.delay * kSecond, 0);
  else
    beginMemoryHold();
  return VNX_ST_OK;
}

VnxStatus PelkoApp::setFlags(const void* input, std::uint32_t length) {
  enum : std::uint32_t {
    kLockSensors = 1,
    kHoldMemoryAwake = 2,  // for as long as the last kHoldMemory told
    kStayAwake = 4,
  };
  std::uint32_t flags;
  if (!Vnx_read(input, length, &flags)) return VNX_ST_BAD_ARGUMENT;
  const std::uint32_t changed = std::exchange(flags_, flags) ^ flags;
  if (changed & kLockSensors) lockSensors(flags & kLockSensors);
  if (changed & flags & kHoldMemoryAwake) {
    setWatchdogOfMemory(false);
    beginMemoryHold();
  } else if (changed & kHoldMemoryAwake) {
    endMemoryHold();
    setWatchdogOfMemory(true);
  }
  if (changed & kStayAwake) setStayAwake(flags & kStayAwake ? 1 : 0);
  return VNX_ST_OK;
}

// Keeps a service's run loop busy from time to time.
VnxStatus PelkoApp::loadService(const void* input, std::uint32_t length) {
  constexpr std::uint32_t kShortestPeriod = 100;  // the timer's interrupt must end before the next one is due
  struct {
    std::uint32_t period;  // microseconds, as the time
    std::uint32_t time;
    std::uint32_t masksInterrupts;
  } request;
  if (!Vnx_read(input, length, &request)) return VNX_ST_BAD_ARGUMENT;
  if (request.period && request.period < kShortestPeriod) return VNX_ST_BAD_ARGUMENT;
  if (loaded_) {
    load_.cancel();
    const VnxStatus status = Vnx_service_internal_command(loaded_, VNX_COMMAND_REMOVE_SOURCE, &load_);
    if (status != VNX_ST_OK) return fail(206, status);
    loaded_ = nullptr;
  }
  if (!request.period) return VNX_ST_OK;

  char name[32] = {};
  std::memcpy(name, static_cast<const char*>(input) + sizeof request,
              std::min<std::size_t>(length - sizeof request, sizeof name - 1));
  VnxServiceRow* row;
  if (!Vnx_service_find_by_name(name, &row)) return fail(215, VNX_ST_NO_SERVICE);
  const VnxStatus status = Vnx_service_internal_command(row, VNX_COMMAND_ADD_SOURCE, &load_);
  if (status != VNX_ST_OK) return fail(218, status);
  loaded_ = row;
  loadTime_ = request.time;
  loadMasksInterrupts_ = request.masksInterrupts;
  load_.start(request.period, request.period);
  return VNX_ST_OK;
}

// Lets the host use services that have no endpoint. `endpoint()` marks what comes from there.
VnxStatus PelkoApp::forward(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) const {
  enum Operation : std::uint32_t { kGetProperty = 0, kSetProperty = 1, kCommand = 2 };
  struct {
    std::uint32_t service;
    std::uint32_t operation;
    std::uint32_t code;
  } request;
  const std::uint32_t room = std::exchange(*length, 0);
  if (!Vnx_read(input, inputLength, &request)) return VNX_ST_BAD_ARGUMENT;
  const void* data = static_cast<const std::uint8_t*>(input) + sizeof request;
  const std::uint32_t dataLength = inputLength - sizeof request;
  VnxServiceRow* row;
  if (!Vnx_service_find_by_id(request.service, &row)) return VNX_ST_NO_DEVICE;

  switch (request.operation) {
    case kSetProperty:
      return Vnx_service_set_property(row, request.code, data, dataLength, endpoint());
    case kGetProperty:
      *length = room;
      return Vnx_service_get_property(row, request.code, out, length, endpoint());
    case kCommand:
      if (request.code >= VNX_COMMAND_INTERNAL) return VNX_ST_UNSUPPORTED;
      if (row == record() && request.code == kForward) return VNX_ST_NOT_ALLOWED;  // it could nest without end
      *length = room;
      return Vnx_service_command(row, request.code, data, dataLength, out, length, endpoint());
    default:
      return VNX_ST_BAD_ARGUMENT;
  }
}
