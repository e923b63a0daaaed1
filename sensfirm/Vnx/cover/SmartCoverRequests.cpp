// What reaches the service from outside: the host's requests, the radar's updates, and events that a test makes up.

#include <utility>

#include "sensfirm/Vnx/cover/SmartCover.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"
#include "sensfirm/Vnx/util/ScopedLock.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr char kSource[] = "SmartCover";

enum Property : std::uint32_t {
  kVerbose = 40,
  kReport = 208,
  kIsAttached = 209,
  kCoverNear = 210,
  kCaseNear = 211,
  kRadarNear = 212,
  kRadarTimeout = 213,
  kIsClosed = 214,
  kTimes = 215,
  kAttachOnly = 216,
  kHold = 217,
};
enum ReportNumber : std::uint8_t { kAttachNumber = 1, kCoverNumber = 0x80 };
enum Simulated : std::uint32_t { kAttachEvent, kCoverEvent, kRadarEvent, kTimeoutEvent, kCaseEvent, kSimulatedEvents };

constexpr std::uint32_t kSimulate = 42;  // command

VnxStatus refuse(VnxStatus status, int line) {
  Vnx_log_failure(kSource, line, status);
  return status;
}

template <typename T>
VnxStatus answer(void* out, std::uint32_t* length, const T& value) {
  return Vnx_answer(out, length, value) == VNX_ST_OK ? VNX_ST_OK : refuse(VNX_ST_ERROR, __LINE__);
}

}  // namespace

bool SmartCover::matchUsage(std::uint32_t page, std::uint32_t usage) { return page == 0xff09 && usage == 1; }

VnxStatus SmartCover::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  static constexpr std::uint8_t kDescriptor[] = {
      0x06, 0x00, 0xff, 0x0a, 0x29, 0x00, 0xa1, 0x01, 0x85, 0x01, 0x06, 0x09, 0xff, 0x0a, 0x10, 0x00, 0x15, 0x00,
      0x25, 0x01, 0x95, 0x01, 0x75, 0x08, 0x81, 0x02, 0x85, 0x80, 0x06, 0x09, 0xff, 0x0a, 0x01, 0x00, 0x0a, 0x20,
      0x00, 0x15, 0x00, 0x25, 0x01, 0x75, 0x01, 0x95, 0x02, 0x81, 0x02, 0x75, 0x06, 0x95, 0x01, 0x81, 0x01, 0xc0};
  static_assert(sizeof kDescriptor == 54);
  *length = capacity;
  return Vnx_answer(out, length, kDescriptor);
}

VnxStatus SmartCover::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) {
  if (!out || !length || !*length) return refuse(VNX_ST_ERROR, __LINE__);
  // These two come from the last cover report, not from state_, so they show what the host has
  // been told.
  const auto isClosed = static_cast<std::uint8_t>(coverReport_ >> 8 & 1);
  const auto isUnknown = static_cast<std::uint8_t>(coverReport_ >> 9 & 1);
  switch (key) {
    case kVerbose:
      return answer(out, length, isVerbose_);
    case kReport:
      // The order differs from the report's: 0x0180 answers 2, 0x0280 answers 1 and 0x0380 answers
      // 3.
      return answer(out, length, static_cast<std::uint8_t>(isClosed << 1 | isUnknown));
    case kIsAttached:
      return answer(out, length, isAttached_);
    case kCoverNear:
      return answer(out, length, isCoverNear_);
    case kCaseNear:
      return answer(out, length, isCaseNear_);
    case kRadarNear:
      return answer(out, length, isRadarNear_);
    case kRadarTimeout:
      return answer(out, length, radarTimeout_);
    case kIsClosed:
      // This answer goes by state_: kWaitForOpen and the unknown states count as not closed, even
      // though the last report may say otherwise. Asking also leaves a trace in the profile and in
      // times_, so the read has side effects.
      profile(kIsClosedAsked, state_ != kClosed);
      times_[state_ == kClosed ? kClosedQueryMoment : kOpenQueryMoment] = Vnx_get_current_timestamp();
      return answer(out, length, std::uint8_t{state_ == kClosed});
    case kTimes:
      return answer(out, length, times_);
    case kAttachOnly:
      return answer(out, length, attachOnly_);
    default:
      return VNX_ST_ERROR;
  }
}

VnxStatus SmartCover::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) {
  std::uint8_t value;
  // A first byte is needed whatever the key, also by kTimes, which doesn't use its value.
  if (!data || !Vnx_read(data, length, &value)) return refuse(VNX_ST_ERROR, __LINE__);
  switch (key) {
    case kVerbose:
      isVerbose_ = value;
      return VNX_ST_OK;
    case kRadarTimeout:
      // The timeout is read again at its full width of 8 bytes; value holds just its first byte.
      return Vnx_read(data, length, &radarTimeout_) ? VNX_ST_OK : refuse(VNX_ST_ERROR, __LINE__);
    case kTimes:
      times_ = {};
      return VNX_ST_OK;
    case kAttachOnly:
      attachOnly_ = value;
      // Reporting the raw pin needs its edges even with no cover attached. Once that ends, the
      // source stays on for an attached cover and goes off otherwise.
      if (value)
        coverSensor_.enable();
      else if (!isAttached_)
        coverSensor_.disable();
      // If a cover came while attachOnly_ was set, isAttached_ is 1 and state_ still kDetached, so
      // both sides are 1 and the handler runs again, now down the full path. If one went, both are
      // 0.
      if (!value && isAttached_ == (state_ == kDetached)) attachSensor_.signal();  // the state has missed a change
      return VNX_ST_OK;
    case kHold:
      if (value) subscribeRadar(false);
      // exchange returns the old value, so setState runs when a hold ends, not when 0 is written
      // twice. hold_ is already cleared when it is called.
      if (std::exchange(hold_, value) && !value) setState(state_);  // which may have come to need the radar
      return VNX_ST_OK;
    default:
      return VNX_ST_ERROR;
  }
}

VnxStatus SmartCover::readData(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length,
                               VnxRequest*) {
  std::uint8_t number;
  if (inputLength != sizeof number || !Vnx_read(input, inputLength, &number) || !out || !length || !*length)
    return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
  if (number == kCoverNumber) return answer(out, length, static_cast<std::uint8_t>(coverReport_ >> 8 & 1));
  if (number == kAttachNumber) return answer(out, length, std::uint8_t{state_ != kDetached});
  return VNX_ST_UNSUPPORTED;
}

VnxStatus SmartCover::sendData(std::uint32_t, const void* data, std::uint32_t length, void*, const VnxSendCompletion*) {
  ProximityState state;
  if (length != sizeof state || !Vnx_read(data, length, &state)) return refuse(VNX_ST_BAD_ARGUMENT, __LINE__);
  const RadarEvent event{state.time, state.state};
  {
    // Other threads may call this, so it stores the event and leaves the state machine to
    // radarUpdated on the run loop. The signal comes after the store, or the handler could see the
    // old event.
    const ScopedLock guard(&lock_);
    radarEvent_ = event;
  }
  if (isVerbose_) Vnx_log(1, kSource, __LINE__, "Tarvek update:0x%x ts:%llu", event.flags, event.time);
  radarUpdate_.signal();
  return VNX_ST_OK;
}

VnxStatus SmartCover::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                     std::uint32_t* length) {
  if (code != kSimulate) return VnxService::processCommand(code, input, inputLength, out, length);
  *length = 0;
  return simulate(input, inputLength);
}

VnxStatus SmartCover::simulate(const void* input, std::uint32_t length) {
  SimulatedEvent event;
  if (!Vnx_read(input, length, &event)) return VNX_ST_BAD_ARGUMENT;
  const ScopedLock guard(&lock_);
  auto& queue = simulated_;
  if (queue.count == queue.events.size()) return refuse(VNX_ST_NO_MEMORY, __LINE__);
  // The queue is a ring of 8: with first 6 and count 3, the event goes to slot 9 % 8 = 1.
  queue.events[(queue.first + queue.count++) % queue.events.size()] = event;
  // The timer is started for an event that finds the queue empty; for later ones takeSimulated
  // starts it.
  if (queue.count == 1) simulation_.start(event.delay, 0);
  return VNX_ST_OK;
}

// Also starts the time of the one after it.
bool SmartCover::takeSimulated(SimulatedEvent* event) {
  const ScopedLock guard(&lock_);
  auto& queue = simulated_;
  if (!queue.count) return false;
  *event = queue.events[queue.first];
  queue.first = (queue.first + 1) % queue.events.size();
  // A delay runs from the moment its predecessor is taken: delays of 1,000,000 and 500,000 queued
  // together play after about 1 and 1.5 seconds.
  if (--queue.count) simulation_.start(queue.events[queue.first].delay, 0);
  return true;
}

void SmartCover::simulateNext() {
  static constexpr const char* kNames[kSimulatedEvents] = {"AttachHES", "CoverHES", "Tarvek", "Timeout", "CaseHES"};
  SimulatedEvent event;
  // The kind is checked before it indexes kNames. By then the event is out of the queue and the
  // next one's timer runs, so an unknown kind doesn't hold up the rest.
  if (!takeSimulated(&event) || event.kind >= kSimulatedEvents) return Vnx_log_failure(kSource, __LINE__);
  if (isVerbose_)
    Vnx_log(1, kSource, __LINE__, "Simulated event:%s state:0x%x ts:%llu", kNames[event.kind], event.level,
            Time{Vnx_get_current_timestamp()});
  profile(kSimulated, event.kind, event.level);
  play(event);
}

void SmartCover::play(const SimulatedEvent& event) {
  const Time now = Vnx_get_current_timestamp();
  const bool level = event.level;
  // Stores the new level and tells whether it differs from the old one, so that repeating a level
  // does nothing. A level of 5 counts as 1.
  const auto change = [&](std::uint8_t& known) { return std::exchange(known, level) != level; };
  switch (event.kind) {
    case kAttachEvent:
      if (!change(isAttached_)) return;
      note(kAttachMoment, level, now);
      // Goes past attachOnly_, unlike the pin's handler. On attaching, attachChanged still reads
      // the real cover pin unless hold_ is set.
      return attachChanged(now);
    case kCoverEvent:
      if (!change(isCoverNear_)) return;
      note(kCoverMoment, level, now);
      coverChange_ = now;
      return onEvent(now, kCoverChanged);
    case kRadarEvent:
      // A repeated radar level is passed on as an event, as a real update would be.
      isRadarNear_ = level;
      note(kRadarMoment, level, now);
      return onEvent(now, kRadarUpdated);
    case kTimeoutEvent:
      times_[kTimeoutMoment] = now;
      return onEvent(now, kTimedOut);
    case kCaseEvent:
      if (!change(isCaseNear_)) return;
      note(kCaseMoment, level, now);
      return reportAttach(now, level);
  }
}
