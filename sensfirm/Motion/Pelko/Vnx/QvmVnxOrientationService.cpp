/*
 * Works out the device's orientation from its sensors and tells the host, the touch service and
 * the motion service when it changes. Accelerometer samples drive this: each one that the detector
 * accepts may lead to a report, and then decides whether the gyroscope should run. The last
 * reported orientation stays in cached_, for the host to fetch and for a repeat when its endpoint
 * wakes. Activity changes go to the touch service alone, in the record that also holds the
 * orientation. The host's wish, enabled_, governs only the gyroscope, not the reports.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxOrientationService.h"

#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Motion/Shared/QvmProfile.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

enum ProfileEvent : std::uint32_t {
  kProfileCached = 0x100,
  kProfileTouch = 0x200,
  kProfileChange = 0x300,
  kProfileResend = 0x600
};

// A sensor's report 2: one of seven usages in 8 bits, then a time in 64 bits.
constexpr std::uint8_t kDescriptor[] = {0x05, 0x20, 0x09, 0x8a, 0xa1, 0x01, 0x85, 0x02, 0x06, 0x0c, 0xff, 0x19,
                                        0x64, 0x2a, 0x6a, 0x00, 0x15, 0x00, 0x26, 0x07, 0x00, 0x95, 0x01, 0x75,
                                        0x08, 0x81, 0x00, 0x06, 0x00, 0xff, 0x0a, 0x23, 0x00, 0xa1, 0x00, 0x06,
                                        0x15, 0xff, 0x09, 0x02, 0x95, 0x01, 0x75, 0x40, 0x81, 0x02, 0xc0, 0xc0};

}  // namespace

void QvmVnxOrientationService::ready(RunLoop* runLoop) {
  // A service that isn't found is only logged; report and notifyTTW test the handles before they
  // send anything to them.
  if (!Vnx_service_find_by_name("qvma", &motion_)) QVM_LOG("[Orientation] Could not find qvma");
  if (!Vnx_service_find_by_name("ttw", &touch_)) QVM_LOG("[Orientation] Could not find ttw");
  // Attached without a demand, unlike the other two: switchGyro asks for samples once the device
  // moves.
  gyro_.attach<&QvmVnxOrientationService::onGyro>(runLoop, this);
  accel_.attach<&QvmVnxOrientationService::onAccel>(runLoop, this);
  accel_.setDemanding();
  activity_.attach<&QvmVnxOrientationService::onActivity>(runLoop, this);
  activity_.setDemanding();
}

VnxStatus QvmVnxOrientationService::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) {
  if (key != SensorProperty::kSampleInterval) return VNX_ST_UNSUPPORTED;
  std::uint32_t wanted;
  if (length != sizeof wanted || !Vnx_read(data, length, &wanted)) return VNX_ST_BAD_ARGUMENT;
  // The form factor has to be configured before this, because with a form factor of 0 the wish
  // isn't kept. Turning on doesn't start the gyroscope either; that waits for the next sample in
  // motion.
  enabled_ = wanted && detector_.formFactor;
  if (wanted) {
    QVM_LOG("[Orientation] AP wants orientation on");
  } else {
    QVM_LOG("[Orientation] AP wants orientation off");
    stopGyro();
  }
  return VNX_ST_OK;
}

VnxStatus QvmVnxOrientationService::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  return QvmAnswerDescriptor(kDescriptor, out, capacity, length);
}

VnxStatus QvmVnxOrientationService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength,
                                                   void* out, std::uint32_t* length) {
  enum Command : std::uint8_t { kGetCached = 2, kConfigure = 4, kKeyboardState = 5 };
  if (code != kQvmHostCommand) return VNX_ST_UNSUPPORTED;
  // The first byte selects the command, so there must be one; each case then checks for the bytes
  // it reads itself.
  if (!inputLength) return VNX_ST_BAD_ARGUMENT;
  const auto* bytes = static_cast<const std::uint8_t*>(input);
  switch (bytes[0]) {
    case kGetCached:
      // Returns directly because sendCached sets the length, which the other commands leave at 0.
      return sendCached(out, length);
    case kConfigure:
      if (inputLength < 3) return VNX_ST_BAD_ARGUMENT;
      detector_.formFactor = bytes[1];
      seenCover_ = bytes[2];
      QVM_LOG("[Orientation] Config form factor %u, seen cover %u", detector_.formFactor, seenCover_);
      break;
    case kKeyboardState:
      if (inputLength < 2) return VNX_ST_BAD_ARGUMENT;
      // The state is only logged and changes nothing here.
      QVM_LOG("[Orientation] Keyboard state %u from AP", bytes[1]);
      break;
    default:
      return VNX_ST_UNSUPPORTED;
  }
  *length = 0;
  return VNX_ST_OK;
}

VnxStatus QvmVnxOrientationService::sendCached(void* out, std::uint32_t* length) {
  // The answer carries the time of the sample that brought the change, not the time of the
  // request.
  if (Vnx_answer(out, length, cached_) != VNX_ST_OK) {
    *length = 0;
    return VNX_ST_BAD_ARGUMENT;
  }
  QvmProfile(kProfileCached, cached_.code);
  QVM_LOG("[Orientation] Sending cached orientation %u", cached_.code);
  return VNX_ST_OK;
}

void QvmVnxOrientationService::setEndpointEnabled(HostEndpoint*, bool enabled) {
  QVM_LOG("[Orientation] Turning off gyro on endpoint power state change");
  // Stops on both transitions. After a wake the gyroscope comes back with the next sample in
  // motion, provided that a form factor is set.
  stopGyro();
  enabled_ = enabled && detector_.formFactor;
  if (!enabled) {
    QVM_LOG("[Orientation] endpoint off");
    return;
  }
  QVM_LOG("[Orientation] endpoint wake; resending %u", detector_.code());
  QvmProfile(kProfileResend, detector_.code());
  postReport();
}

void QvmVnxOrientationService::onAccel() {
  while (const auto sample = accel_.next()) {
    // Read before feedAccel, which may change it.
    const std::uint8_t previous = detector_.code();
    // A sample that the detector doesn't accept leaves the gyroscope as it is, too.
    if (!detector_.feedAccel(*sample)) continue;
    if (detector_.code() != previous) report(detector_.code(), sample->time);
    switchGyro(sample->time);
  }
}

void QvmVnxOrientationService::onGyro() {
  while (const auto sample = gyro_.next()) detector_.feedGyro(*sample);
}

void QvmVnxOrientationService::switchGyro(std::uint64_t time) {
  constexpr std::uint64_t kHoldTime = 10 * kQvmSecond;
  if (!detector_.isInMotion()) {
    // Each sample in motion renews the 10 s. After motion at 30 s, a sample at exactly 40 s still
    // leaves the gyroscope on, and the first one after that turns it off.
    if (!gyro_.isDemanding() || lastMotionTime_ + kHoldTime >= time) return;
    QVM_LOG("[Orientation] stationary; turning gyro off");
    return stopGyro();
  }
  if (!enabled_) return;
  lastMotionTime_ = time;
  if (gyro_.isDemanding()) return;
  QVM_LOG("[Orientation] in motion; turning gyro on");
  // The detector is prepared first, and the stored samples are skipped, so that it gets no rates
  // from before this start.
  detector_.startGyro();
  gyro_.skipStored();
  gyro_.setDemanding();
}

// Both are stopped together, so that the detector doesn't count on samples that no longer come.
// Callers needn't know whether the gyroscope is running.
void QvmVnxOrientationService::stopGyro() {
  gyro_.disable();
  detector_.stopGyro();
}

void QvmVnxOrientationService::report(std::uint8_t code, std::uint64_t time) {
  cached_ = {.code = code, .time = time};
  // Without a known orientation the touch record keeps the last one, while the host and the motion
  // service do get kNone.
  if (code != QvmOrientationDetector::kNone) {
    // The codes from kFaceUp on are faces, the lower ones vertical positions. One of the two
    // fields is always set to 0, so the touch service never sees both.
    const bool isFace = code >= QvmOrientationDetector::kFaceUp;
    touchRecord_.face = isFace ? code : 0;
    touchRecord_.vertical = isFace ? 0 : code;
  }
  QvmProfile(kProfileChange, code);
  QVM_LOG("[Orientation] updating orientation change %u", code);
  postReport();
  notifyTTW();
  if (!motion_) return;
  // The pointer holds the code itself and points at nothing, so the receiver must not read through
  // it. As the sending is asynchronous, this also spares a buffer that would have to outlive the
  // call.
  const auto* codeAsData = reinterpret_cast<const void*>(std::uintptr_t{code});
  if (const VnxStatus status = Vnx_service_send_data_async(motion_, QvmVnxService::kOrientationKey, codeAsData, code,
                                                           nullptr, nullptr, nullptr))
    QVM_LOG("[Orientation] notify qvma failed %d", status);
}

void QvmVnxOrientationService::postReport() {
  Vnx_service_post_wake_hint(record(), 0, Vnx_get_current_timestamp(), &cached_, sizeof cached_);
}

void QvmVnxOrientationService::onActivity() {
  const std::uint32_t activity = activity_.read().activity.code;
  const std::uint8_t gross = activity & QvmActivity::kStatic ? 2 : 0;
  // The new value is stored in any case, but the touch service hears only of a change between
  // static and not static.
  if (std::exchange(touchRecord_.gross, gross) == gross) return;
  QVM_LOG("[Orientation] Activity (%u), Orientation (%u)", activity, touchRecord_.face);
  notifyTTW();
}

void QvmVnxOrientationService::notifyTTW() {
  if (!touch_) return;
  const auto [face, vertical, gross] = touchRecord_;
  QvmProfile(kProfileTouch, gross, face, vertical);
  QVM_LOG("[Orientation] TTW Gross,%u, Face,%u, Vertical,%u", gross, face, vertical);
  // The whole record goes out each time, so a change of activity repeats the orientation and the
  // other way round.
  if (const VnxStatus status = Vnx_service_send_data(touch_, &touchRecord_, sizeof touchRecord_, motion_))
    QVM_LOG("[Orientation] notifyTTW failed %d", status);
}
