// Lets the host configure the profilers, and read their records or give a ring for them.

#include <algorithm>
#include <cstring>
#include <limits>

#include "sensfirm/Vnx/profile/ProfileService.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_interrupt.h"

namespace {

constexpr char kSource[] = "ProfileService";

enum Property : std::uint32_t {
  kConfiguration = 208,
  kRecords = 209,
  kFlushTime = 210,
  kHostRing = 212,
  kHostDriven = 213,
  kSequence = 214,
};

enum Command : std::uint32_t {
  kProfilerCommand = 0x20,
  kFlushAll = 0x21,
  kFlush = 0x22,
  kDrain = 0x23,
  kConfigure = 0x24,
  kConfigureAnew = 0x25,
  kDiscard = 0x26,
};

VnxStatus refuse(VnxStatus status, int line) {
  Vnx_log_failure(kSource, line, status);
  return status;
}

VnxStatus answer(void* out, std::uint32_t* length, std::uint32_t value) {
  return Vnx_answer(out, length, value) == VNX_ST_OK ? VNX_ST_OK : refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
}

}  // namespace

VnxStatus ProfileService::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  switch (key) {
    case kConfiguration:
      return describeProfilers(out, length);
    case kRecords:
      return readRecords(out, length);
    case kFlushTime:
      return answer(out, length, timeToFlush());
    case kHostRing:
      return answer(out, length, hostRing_.isAttached());
    case kHostDriven:
      return answer(out, length, isHostDriven_);
    case kSequence:
      return answer(out, length, sequence);
    default:
      return VnxService::getProperty(key, out, length, extra);
  }
}

VnxStatus ProfileService::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key == kConfiguration) return configureProfilers(data, length);
  if (key == kHostRing) return setHostRing(data, length);
  if (key != kFlushTime && key != kHostDriven) return VnxService::setProperty(key, data, length, extra);
  std::uint32_t value;
  if (length != sizeof value || !Vnx_read(data, length, &value)) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
  if (key == kFlushTime)
    setFlushTimer(value);
  else
    isHostDriven_ = value;
  return VNX_ST_OK;
}

VnxStatus ProfileService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                         std::uint32_t* length) {
  if (code < kProfilerCommand || code > kDiscard)
    return VnxService::processCommand(code, input, inputLength, out, length);
  if (code == kProfilerCommand) return commandProfiler(input, inputLength, out, length);

  *length = 0;
  std::uint32_t records;
  switch (code) {
    case kFlushAll:
      flushProfilers();
      flush();
      return VNX_ST_OK;
    case kFlush:
      flush();
      return VNX_ST_OK;
    case kDrain:
      kick_.signal();
      return VNX_ST_OK;
    case kConfigure:
      return configureProfilers(input, inputLength);
    case kConfigureAnew:
      return configureAnew(input, inputLength);
    default:
      if (!Vnx_read(input, inputLength, &records)) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
      discardDownTo(records);
      return VNX_ST_OK;
  }
}

// As many descriptions as fit.
VnxStatus ProfileService::describeProfilers(void* out, std::uint32_t* length) const {
  std::span<Profiler::Entry> room(static_cast<Profiler::Entry*>(out), *length / sizeof(Profiler::Entry));
  *length = 0;
  forEachProfiler([&](Profiler* profiler) {
    if (!profiler->isEnabled()) return;
    std::uint32_t count;
    profiler->describe(room, &count);
    room = room.subspan(count);
    *length += count * sizeof(Profiler::Entry);
  });
  return VNX_ST_OK;
}

// An entry for a profiler that can't be configured doesn't keep the others from being applied.
VnxStatus ProfileService::configureProfilers(const void* data, std::uint32_t length) const {
  Profiler::Entry entry;
  if (!length || length % sizeof entry) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
  for (std::uint32_t at = 0; Vnx_read(data, length, &entry, at); at += sizeof entry)
    if (entry.profiler >= kProfilers) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);

  VnxStatus result = VNX_ST_OK;
  for (std::uint32_t at = 0; Vnx_read(data, length, &entry, at); at += sizeof entry) {
    Profiler* target = profiler(entry.profiler);
    const VnxStatus status = target ? target->configure(entry) : VNX_ST_UNSUPPORTED;
    if (status == VNX_ST_OK) continue;
    if (status != VNX_ST_UNSUPPORTED) return refuse(status, __LINE__);
    Vnx_log(1, kSource, __LINE__, "Configuring profiler %d failed", static_cast<int>(entry.profiler));
    result = status;
  }
  return result;
}

VnxStatus ProfileService::configureAnew(const void* text, std::uint32_t length) {
  const auto* start = static_cast<const char*>(text);
  const std::size_t size = length ? strnlen(start, length) : 0;
  if (size == length) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
  const std::string_view configuration(start, size);
  resetProfilers();
  const bool worked = configure(configuration, kInit) && configure(configuration, kReady);
  return worked ? VNX_ST_OK : refuse(VNX_ST_ERROR, __LINE__);
}

VnxStatus ProfileService::commandProfiler(const void* input, std::uint32_t inputLength, void* out,
                                          std::uint32_t* length) const {
  std::uint32_t words[2];  // the profiler's index, and what it makes of the rest
  if (!Vnx_read(input, inputLength, &words) || words[0] >= kProfilers) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
  Profiler* target = profiler(words[0]);
  return target ? target->command(input, inputLength, out, length) : refuse(VNX_ST_NO_SERVICE, __LINE__);
}

VnxStatus ProfileService::readRecords(void* out, std::uint32_t* length) {
  if (!*length) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
  const std::size_t room = *length / sizeof(ProfileRecord);
  if (queue_.count() > room) flushProfilers();
  auto* next = static_cast<std::uint8_t*>(out);
  const MVK_interrupt_guard masked;
  const std::size_t count = std::min(room, queue_.count());
  for (std::size_t i = 0; i < count; ++i, next += sizeof(ProfileRecord)) {
    const ProfileRecord record = queue_.pop();
    std::memcpy(next, &record, sizeof record);
  }
  *length = static_cast<std::uint32_t>(count * sizeof(ProfileRecord));
  return VNX_ST_OK;
}

VnxStatus ProfileService::setHostRing(const void* data, std::uint32_t length) {
  struct {
    std::uint32_t enable;
    std::uint32_t size;
    std::uint64_t address;
  } ring;
  if (length != sizeof ring || !Vnx_read(data, length, &ring)) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
  if (!ring.enable) {
    hostRing_.detach();
    endFlushTimer();
    return VNX_ST_OK;
  }
  const VnxStatus status = hostRing_.attach(ring.address, ring.size);
  if (status == VNX_ST_OK) threshold_ = std::min(queueSlots_, hostRing_.areaBytes() / sizeof(ProfileRecord)) / 2;
  return status;
}

void ProfileService::setFlushTimer(std::uint32_t delay) {
  endFlushTimer();
  if (!delay) return;
  flushDeadline_ = timestamp() + delay;
  flushTimer_.start(delay, 0);
}

void ProfileService::endFlushTimer() {
  flushTimer_.cancel();
  flushDeadline_ = kNoDeadline;
}

std::uint32_t ProfileService::timeToFlush() const {
  constexpr std::uint32_t kOverdue = std::numeric_limits<std::uint32_t>::max();
  if (flushDeadline_ == kNoDeadline) return 0;
  const std::uint64_t now = timestamp();
  return now < flushDeadline_ ? static_cast<std::uint32_t>(flushDeadline_ - now) : kOverdue;
}
