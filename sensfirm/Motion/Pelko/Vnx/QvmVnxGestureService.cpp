/*
 * Feeds acceleration, rotation rate and activity to a lift detector and passes its notifications
 * to the host. Notifications that the host has queued itself take the same way through
 * handleNotification, which switches the gyroscope, asks about the smart cover and decides whether
 * a message goes out. Accelerometer samples are the clock: each primary one feeds the detector and
 * then advances the queue, so queued notifications wait while no samples come. The gyroscope runs
 * only between the notifications that turn it on and off.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxGestureService.h"

#include <utility>

#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Motion/Shared/QvmProfile.h"
#include "sensfirm/Vnx/service/Vnx_wake_hint.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint32_t kInterval = 10 * kQvmMillisecond;
constexpr std::uint32_t kBatchInterval = 20 * kQvmMillisecond;

enum ProfileEvent : std::uint32_t {
  kProfileControl = 0x101,
  kProfileProhibited = 0x301,
  kProfileLift = 0x401,
  kProfileMessage = 0x501
};

// Packed to 10 bytes, since the host's delay follows the two single bytes without a gap;
// readCommand compares the length with exactly this size.
struct [[gnu::packed]] TimedCommand {
  static constexpr std::uint8_t kCode = 3;

  std::uint8_t code;
  std::uint8_t kind;
  std::uint64_t delay;  // microseconds
};

struct ControlCommand {
  static constexpr std::uint8_t kCode = 5;

  std::uint8_t code;
  std::uint8_t mode;
  std::uint8_t options;
  std::uint8_t unused;
};

struct Message {
  std::uint8_t type = 6;
  QvmGestureNotification notification;
  std::uint8_t hostEnabled;
  std::uint8_t zero[2] = {};
};
static_assert(sizeof(Message) == 8);

template <typename Command>
bool readCommand(const void* input, std::uint32_t length, Command* command) {
  return length == sizeof *command && Vnx_read(input, length, command) && command->code == Command::kCode;
}

}  // namespace

void QvmVnxGestureService::ready(RunLoop* runLoop) {
  using Self = QvmVnxGestureService;
  // A nonzero status from either sensor ends the start here, before the callback is set and
  // anything is switched on.
  if (!accelerometer_.registerDataCallback<&Self::onSensorSample>(kQvmAccelerometer, this) ||
      !gyroscope_.registerDataCallback<&Self::onSensorSample>(kQvmGyroscope, this))
    return;
  const auto callback = [](void* self, const QvmGestureNotification& notification, std::uint64_t) {
    static_cast<Self*>(self)->handleNotification(notification);
  };
  detector_.setCallback(callback, this);
  // The cover may be missing; allowLift checks for its record before asking it.
  smartCover_.findByName("xwq-smart-cover");
  // A repeated call renews the registrations and the callback above, but doesn't attach the
  // subscribers again.
  if (started_) return;

  activity_.attach<&Self::onActivity>(runLoop, this);
  newGyroBias_.attach<&Self::onGyroBias>(runLoop, this);
  // Only the accelerometer gets an interval here. The gyroscope waits for switchGyro.
  accelerometer_.setInterval(kInterval);
  accelerometer_.setProperty22(kBatchInterval);
  activity_.setDemanding();
  started_ = true;
}

VnxStatus QvmVnxGestureService::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  static constexpr auto kDescriptor = QvmByteReportDescriptor(3, 16);
  return QvmAnswerDescriptor(kDescriptor, out, capacity, length);
}

VnxStatus QvmVnxGestureService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength,
                                               void* out, std::uint32_t* length) {
  if (code != kQvmHostCommand) return VNX_ST_UNSUPPORTED;
  // Stays 1 unless the queue is full, which the host sees as a 0 in the answer and not as an error
  // status.
  std::uint32_t done = 1;
  if (TimedCommand timed; readCommand(input, inputLength, &timed))
    done = queueNotification(timed.kind, timed.delay);
  else if (ControlCommand command; readCommand(input, inputLength, &command))
    control(command.mode, command.options);
  else
    return VNX_ST_UNSUPPORTED;
  // The command has been carried out by now, so an answer that can't be delivered only becomes
  // empty.
  if (Vnx_answer(out, length, done) != VNX_ST_OK) *length = 0;
  return VNX_ST_OK;
}

void QvmVnxGestureService::control(std::uint8_t mode, std::uint8_t options) {
  enum Mode : std::uint8_t { kMark = 5, kReset = 7 };
  QVM_LOG("[Gesture] Received Control Mode,%d,Options,%d", mode, options);
  QvmProfile(kProfileControl, mode, options);
  if (mode == kReset) detector_.reset();
  if (mode == kMark && !options) detector_.markControl();
}

// The delay counts from the notification before.
bool QvmVnxGestureService::queueNotification(std::uint8_t kind, std::uint64_t delay) {
  // This kind empties the queue. A kind already taken from it is dropped by runQueue at the next
  // sample.
  if (kind == QvmGestureNotification::kNone) {
    queue_.clear();
    return true;
  }
  if (queue_.full()) return false;
  // Delays of 100 ms and 50 ms, queued at 1000 ms into an empty queue, fall due at 1100 ms and
  // 1150 ms.
  queue_.push({kind, delay + (queue_.empty() ? Vnx_get_current_timestamp() : queue_.newest().deadline)});
  return true;
}

// Takes at most one entry per sample. Its kind is then handed on with every sample until the next
// entry is due, or until the queue is found empty; the last entry is thus handed on once.
void QvmVnxGestureService::runQueue(std::uint64_t time) {
  if (queue_.empty()) {
    queuedKind_ = QvmGestureNotification::kNone;
  } else if (time >= queue_.oldest().deadline) {
    queuedKind_ = queue_.oldest().kind;
    queue_.dropOldest();
  }
  if (queuedKind_ != QvmGestureNotification::kNone) handleNotification({queuedKind_});
}

void QvmVnxGestureService::onSensorSample(const QvmSensorReport& report) {
  if (const auto gyro = report.axes(VNX_REPORT_GYRO)) {
    // The bias is subtracted after the conversion to radians, and counts as zero until one is
    // ready.
    const QvmVector3f bias = gyroBias_.ready ? gyroBias_.bias : QvmVector3::zero();
    return detector_.feedGyro(gyro->values * kQvmRadiansPerDegree - bias, report.time());
  }
  const auto accel = report.axes(VNX_REPORT_ACCEL);
  // Samples that arrive while ready is still setting up are ignored.
  if (!accel || !accel->isPrimary || !started_) return;
  lastAccelTime_ = report.time();
  detector_.feedAccel(accel->values, lastAccelTime_);
  runQueue(lastAccelTime_);
}

void QvmVnxGestureService::handleNotification(const QvmGestureNotification& notification) {
  using Notification = QvmGestureNotification;
  constexpr std::uint32_t kWakeCode = 7;
  const std::uint8_t kind = notification.kind;
  // The kind is remembered in either case, but only a repeat in host mode is dropped.
  if (std::exchange(lastKind_, kind) == kind && notification.mode == Notification::kFromHost) return;
  if (kind == Notification::kGyroOn || kind == Notification::kGyroOff) switchGyro(kind == Notification::kGyroOn);

  // allowLift wakes the host, so it must run for a lift only, and once. A permitted lift is sent
  // even while the host's endpoint is off; other kinds need it on.
  const bool forced = kind == Notification::kLifted && allowLift();
  const bool prohibited = kind == Notification::kLifted && !forced;
  QvmProfile(kProfileMessage, prohibited, hostEnabled_, forced);
  if (prohibited || !(hostEnabled_ || forced)) return;
  const Message message{.notification = notification, .hostEnabled = hostEnabled_};
  Vnx_service_post_wake_hint(record(), VNX_FLAG_WAKE | kWakeCode << 16, Vnx_get_current_timestamp(), &message,
                             sizeof message);
}

// The bias is followed only while the gyroscope runs. The last one stays in gyroBias_ and serves
// the next start until a newer one comes.
void QvmVnxGestureService::switchGyro(bool on) {
  gyroscope_.setInterval(on ? kInterval : 0);
  gyroscope_.setProperty22(on ? kBatchInterval : 0);
  newGyroBias_.setEnabled(on);
}

bool QvmVnxGestureService::allowLift() {
  constexpr std::uint32_t kCoverIsClosed = 214;
  // Without a cover service every lift is allowed.
  if (smartCover_.record() && smartCover_.getByteProperty(kCoverIsClosed)) {
    QVM_LOG("[Gesture] LTW prohibited");
    QvmProfile(kProfileProhibited);
    return false;
  }
  QvmProfile(kProfileLift);
  Vnx_post_wake_hint();
  return true;
}
