/*
 * Fits the radar's scans into the windows that the Tolvin module announces. onPacket() turns its
 * messages into calls of session() and window(), which fire the trigger when a session changes or
 * a scan is due in a new window. schedule() takes the period and duration of the scans and has
 * plan() time the next one, and accepts() later decides whether a finished scan counts. They share
 * the session, window and scan state under lock_.
 */
#include "sensfirm/TarvekFirmwareLIB/TarvekTolvinCoexManager.h"

#include <algorithm>

#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

using Time = TarvekTolvinCoexManager::Time;

constexpr char kSource[] = "TarvekTolvinCoexManager";
// Microseconds that must remain between the end of a scan and the end of its window.
constexpr Time kMargin = 350;
constexpr Time kOverhead = 2'000;  // of each scan
constexpr Time kSpacing = 10'300;  // from one scan to the next within a window

struct Message {
  enum State : std::uint8_t { kSessionOff, kSessionOn, kWindowClosed, kWindowOpened };

  std::uint64_t time;
  std::uint16_t source;
  std::uint8_t type;
  State state;
  std::uint32_t value;  // the session's period, or the window's duration
};
// 8 + 2 + 1 + 1 + 4 bytes, so there is no padding. onPacket() checks the packet's length against
// this size.
static_assert(sizeof(Message) == 16);

const char* onOrOff(bool on) { return on ? "On" : "Off"; }

}  // namespace

void TarvekTolvinCoexManager::onPacket(void* context, VnxServiceRow*, const VnxPacketHeader* header,
                                       std::uint32_t headerLength, const void* data, std::uint32_t length,
                                       std::uint32_t) {
  if (!header || header->code != VNX_REPORT_FACE_MODULE) return tarvek_log(3, kSource, __LINE__, "Invalid packet type");
  Message message;
  // The message follows the header and must fill the rest exactly: after a header of 8 bytes only
  // a length of 24 passes.
  if (length != headerLength + sizeof message || !Vnx_read(data, length, &message, headerLength))
    return tarvek_log(3, kSource, __LINE__, "Invalid Tolvin packet size %u %lu", length - headerLength, sizeof message);
  auto* self = static_cast<TarvekTolvinCoexManager*>(context);
  // Relies on the order of the enum, with the session's states first and the window's after them.
  // Higher values are ignored.
  if (message.state <= Message::kSessionOn)
    self->session(message.state == Message::kSessionOn, message.type, message.time, message.value);
  else if (message.state <= Message::kWindowOpened)
    self->window(message.state == Message::kWindowOpened, message.time, message.value);
}

void TarvekTolvinCoexManager::fire() {
  // Enabled before it is signalled, because window() may have cancelled it.
  trigger_.enable();
  trigger_.signal();
}

void TarvekTolvinCoexManager::session(bool on, std::uint8_t type, Time time, Time period) {
  constexpr std::uint8_t kLastType = 1;
  const ScopedLock guard(&lock_);
  // A repeated "on" with the same period changes nothing, but one with another period starts the
  // session anew. An "off" without a session is ignored.
  if (on ? session_.isOn && session_.period == period : !session_.isOn)
    return tarvek_log(3, kSource, __LINE__, "Tolvin session state [%s] ignored @(%llu)", onOrOff(on), time);
  if (!on) {
    tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Tolvin session type [%d] Off @(%llu)", type, time);
    // From here on accepts() takes every scan, whatever the windows were.
    session_.isOn = false;
    session_.end = time;
    return fire();
  }
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Tolvin session type [%d] period [T=%llu] On @(%llu)", type, period,
             time);
  // Returns before anything has changed, so a session that is already on goes on as it was.
  if (type > kLastType) return tarvek_log(1, kSource, __LINE__, "Invalid session type");
  // Keeps the period but resets the count, so the scans due are counted from now.
  scans_ = {.period = scans_.period, .start = Vnx_get_current_timestamp()};
  // A window left open by the former session doesn't count. The next "opened" message would
  // otherwise be ignored as a repeat.
  window_.isOpen = false;
  session_ = {.isOn = true, .type = type, .start = time, .end = session_.end, .period = period};
  fire();
}

void TarvekTolvinCoexManager::window(bool open, Time time, Time duration) {
  const ScopedLock guard(&lock_);
  if (open == window_.isOpen)
    return tarvek_log(3, kSource, __LINE__, "Invalid scan state [%s] received @(%llu)", open ? "Open" : "Close", time);
  // A delay planned for the previous state of the window must not start a scan in the new one.
  if (session_.isOn) trigger_.cancel();  // the trigger of a session's end must not get lost
  window_.isOpen = open;
  if (!open) {
    window_.closed = time;
    return tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Tolvin scan window Close @(%llu)", time);
  }
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Tolvin scan window with duration [%llu] Open @(%llu)", duration,
             time);
  window_.opened = time;
  window_.ends = time + duration;
  if (mayScanNow(Vnx_get_current_timestamp())) fire();
}

// Expects lock_ to be held, as plan() and fire() do.
bool TarvekTolvinCoexManager::mayScanNow(Time now) const {
  // One scan is due at the start and one more after each period: with a period of 100'000, 250'000
  // after the start, 2 + 1 = 3 are due. Without a period it is just one, which also avoids a
  // division by zero.
  const Time due = scans_.period ? (now - scans_.start) / scans_.period + 1 : 1;
  // Adds to now instead of subtracting from the end, since the times are unsigned and a window
  // that is already over would wrap.
  return session_.isOn && scans_.count < due && window_.ends >= now + scanDuration_ + kMargin;
}

bool TarvekTolvinCoexManager::isSessionOn() {
  const ScopedLock guard(&lock_);
  return session_.isOn;
}

void TarvekTolvinCoexManager::schedule(Time scanPeriod, Time scanDuration) {
  const ScopedLock guard(&lock_);
  const Time now = Vnx_get_current_timestamp();
  // A new period starts the count afresh, while the same one keeps it.
  if (scans_.period != scanPeriod) scans_ = {.period = scanPeriod, .start = now};
  scanDuration_ = scanDuration;
  // Also protects plan(), which subtracts now from the window's end.
  if (!window_.isOpen || window_.ends <= now)
    return tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Current time too late");
  plan(now);
}

// Spreads the scans that still fit evenly over the rest of the window.
void TarvekTolvinCoexManager::plan(Time now) {
  // Scans per session period, rounded down: 200'000 / 50'000 gives 4. Zero ends the planning
  // below, before anything is divided by a period of zero.
  const Time wanted = scans_.period ? session_.period / scans_.period : 0;
  if (!wanted || scans_.count >= (window_.ends - scans_.start) / scans_.period)
    return tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "No need for another scan");
  const Time left = window_.ends - now;
  // Without this the unsigned subtraction below could wrap.
  if (left < scanDuration_ + kMargin)
    return tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "No time to fit another scan");
  // Rounds up. With 30'000 left and a scan of 5'000, 24'650 / 10'300 gives 3.
  const Time fitting = (left - scanDuration_ - kMargin + kSpacing - 1) / kSpacing;
  // At least one, as the check above has shown that one fits, even if the division gives 0 when it
  // fits exactly.
  const Time scans = std::min(std::max<Time>(fitting, 1), wanted);
  // What remains beside the spacing and one scan. For those 3 scans it is 30'000 - 20'600 - 5'000
  // = 4'400, less than the 7'050 needed, so the scan starts at once.
  const Time room = left - kSpacing * (scans - 1) - scanDuration_;
  const Time needed = (kOverhead + kMargin) * scans;
  if (room < needed) {
    tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__,
               "Immediate scan : Remaining scans : [%d] Current scan dur : [%llu] Timer : [%llu]",
               static_cast<int>(scans), scanDuration_, room);
    return fire();
  }
  // Splits the slack into equal gaps before, between and after the scans. If only 2 are wanted in
  // the same window, room is 14'700 and needed 4'700, so the delay is 10'000 / 3 = 3'333.
  const Time delay = (room - needed) / (scans + 1);
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Remaining scans : [%d] Current scan dur : [%llu] Timer : [%llu]",
             static_cast<int>(scans), scanDuration_, delay);
  trigger_.start(delay, 0);
}

bool TarvekTolvinCoexManager::accepts(Time scanStart, Time scanEnd) {
  const ScopedLock guard(&lock_);
  if (!session_.isOn) return true;
  // The scan began before the window did. As long as no window has opened or closed yet, neither
  // test applies. A scan from 1'000 to 6'000 fails the second one if the window closed at 5'000.
  const bool openedLate = (window_.isOpen || window_.closed) && window_.opened > scanStart;
  const bool closedEarly = !window_.isOpen && window_.closed && window_.closed < scanEnd;
  if (openedLate || closedEarly) {
    tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Current scan @(%llu) overlapped with Tolvin, discarding!",
               scanStart);
    return false;
  }
  // Only accepted scans count, so a discarded one stays due for mayScanNow(). Outside a session
  // nothing is counted.
  ++scans_.count;
  return true;
}

TarvekTolvinCoexManager::Snapshot TarvekTolvinCoexManager::snapshot() {
  // Copies the fields under one lock, so that they belong to the same moment.
  const ScopedLock guard(&lock_);
  return {session_.isOn, session_.type, window_.isOpen, session_.start, session_.end, window_.opened, window_.closed};
}
