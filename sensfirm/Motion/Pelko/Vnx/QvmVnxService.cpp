#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Shared/Math/QvmMath.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint32_t kPriority = 11;
alignas(16) std::uint8_t stack[0x3000];

// What the host's power log is told about a wake.
std::uint32_t wakeCodeOf(std::uint8_t reason) {
  constexpr std::uint32_t kOther = 0x21;
  constexpr std::uint32_t kCodes[] = {kOther, 5, kOther, kOther, 6, kOther, 5, kOther, kOther, 0x1a};
  return reason < std::size(kCodes) ? kCodes[reason] : kOther;
}

}  // namespace

void QvmVnxService::ready(RunLoop* mainRunLoop) {
  QvmVnxServiceInterface::sensorRunLoop = mainRunLoop;
  RunLoop* const runLoop = RunLoop::create("qvma", stack, sizeof stack, kPriority);
  if (!accelerometer_.registerDataCallback<&QvmVnxService::onAccelReport>(kQvmAccelerometer, this)) return;
  if (!gyroscope_.findByUsage(kQvmGyroscope)) return;

  MVK_workloop_lock(runLoop);  // no action may find a module that hasn't started
  accelDemand_.attach<&QvmVnxService::onAccelDemand>(mainRunLoop, this);
  commandSource_.init(methodAction<&QvmVnxService::processCommands>, this);
  runLoop->addEventSource(&commandSource_);
  reporter_.start(mainRunLoop);
  logSource_.init(methodAction<&QvmVnxService::flushLog>, this);
  QvmLogRing::shared().setFlushSource(&logSource_);
  mainRunLoop->addEventSource(&logSource_);
  listenToBaseband();
  radio_.start(runLoop, record());
  for (QvmServiceModule* module : modules_) module->start(runLoop, this);
  isReady_ = true;
  MVK_workloop_unlock(runLoop);
}

VnxStatus QvmVnxService::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  static constexpr auto kDescriptor = QvmByteReportDescriptor(1, 5);
  return QvmAnswerDescriptor(kDescriptor, out, capacity, length);
}

VnxStatus QvmVnxService::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) {
  if (key == kStabilisationClient) return Vnx_answer(out, length, std::uint8_t{stabilisation_.hasClient});
  if (key == kStabilisationInterval) return Vnx_answer(out, length, stabilisation_.interval);
  return VNX_ST_UNSUPPORTED;
}

VnxStatus QvmVnxService::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) {
  if (key == kStabilisationClient || key == kStabilisationInterval) return setStabilisation(key, data, length);
  if (key != kCharger) return VNX_ST_UNSUPPORTED;
  QvmChargerStatus status{};
  if (length) std::memcpy(&status, data, std::min<std::size_t>(length, sizeof status));
  qvmEvents.charger.publish(status);
  return VNX_ST_OK;
}

VnxStatus QvmVnxService::setStabilisation(std::uint32_t key, const void* data, std::uint32_t length) {
  std::uint32_t value;
  if (length != sizeof value || !Vnx_read(data, length, &value)) return VNX_ST_BAD_ARGUMENT;
  if (key == kStabilisationClient)
    stabilisation_.hasClient = value;
  else
    stabilisation_.interval = value;
  qvmEvents.stabilisationControl.publish(stabilisation_);
  return VNX_ST_OK;
}

// A sensor announces a change of its sample interval as a rate.
void QvmVnxService::propertyChanged(MVK_argument key, MVK_argument value, MVK_argument size, void* source) {
  if (key.as<std::uint32_t>() != SensorProperty::kSampleInterval || !source || source != gyroscope_.record()) return;
  if (std::uint32_t rate; Vnx_read(value.as<const void*>(), size.as<std::uint32_t>(), &rate))
    qvmEvents.gyroRate.publish(rate);
}

VnxStatus QvmVnxService::sendData(std::uint32_t key, const void* data, std::uint32_t length, void*,
                                  const VnxSendCompletion* completion) {
  if (key == kOrientationKey && reinterpret_cast<std::uintptr_t>(data) == length) {
    reporter_.setOrientation(static_cast<std::uint8_t>(length));
    return VNX_ST_OK;
  }
  if (!completion || !completion->function || !isReady_) return VNX_ST_ERROR;
  return radio_.configureUart(data, length, *completion);
}

void QvmVnxService::setEndpointEnabled(HostEndpoint*, bool enabled) {
  const MVK_lock_guard guard(&hostStateLock_);
  hostState_ = enabled ? kHostAwake : kHostAsleep;
}

bool QvmVnxService::isHostAwake() {
  const MVK_lock_guard guard(&hostStateLock_);
  return hostState_ == kHostAwake;
}

// The message is posted without the lock, which the endpoint asks for when its state changes.
void QvmVnxService::wakeHost(std::uint8_t reason) {
  {
    const MVK_lock_guard guard(&hostStateLock_);
    if (hostState_ != kHostAsleep) return;
    hostState_ = kHostWaking;
  }
  QVM_LOG("Waking AP.  reason=%d", reason);
  const QvmMessage::Short message{QvmMessage::kWake, reason};
  postMessage(&message, sizeof message, VNX_FLAG_WAKE | wakeCodeOf(reason) << 16, Vnx_get_current_timestamp());
}

void QvmVnxService::postMessage(const void* data, std::uint32_t length, std::uint32_t flags, std::uint64_t time) {
  Vnx_service_post_wake_hint(record(), flags, time, data, length);
}

void QvmVnxService::postOrdinary(const void* data, std::uint32_t length) {
  postMessage(data, length, VNX_FLAG_STORE, Vnx_get_current_timestamp());
}

void QvmVnxService::onAccelReport(const QvmSensorReport& report) {
  const auto sample = report.axes(VNX_REPORT_ACCEL);
  if (sample && sample->isPrimary) qvmHistories.accel.push({sample->values, report.time()});
}

void QvmVnxService::onAccelDemand() {
  accelerometer_.setInterval(accelDemand_.isDemanded() ? 10 * kQvmMillisecond : 0);
}

void QvmVnxService::listenToBaseband() {
  VnxServiceRow* baseband;
  if (!Vnx_service_find_by_name("baseband", &baseband)) return;
  const auto callback = [](void* self, VnxServiceRow*, const VnxPacketHeader*, std::uint32_t, const void* data,
                           std::uint32_t length,
                           std::uint32_t) { static_cast<QvmVnxService*>(self)->onSpeedPacket(data, length); };
  if (const VnxStatus status = Vnx_service_register_data_callback(baseband, callback, this, this))
    QVM_LOG("Baseband service registration failed: 0x%08x", status);
}

void QvmVnxService::onSpeedPacket(const void* data, std::uint32_t length) {
  QvmSpeedPacket packet;
  if (length != sizeof packet || !Vnx_read(data, length, &packet) || packet.tag != QvmSpeedPacket::kTag) {
    QVM_LOG("Invalid speed packet!");
    return;
  }
  qvmEvents.basebandSpeed.publish(packet);
  postMessage(QvmMessage::Short{QvmMessage::kBasebandSpeed, std::bit_cast<QvmValueCommand>(packet).value});
}

void QvmVnxService::flushLog() {
  if (!isHostAwake()) return;
  const auto send = +[](void* self, QvmLogRing::Packet& packet) {
    packet.type = QvmMessage::kLog;
    static_cast<QvmVnxService*>(self)->postMessage(packet);
  };
  QvmLogRing::shared().flush(isLogSent() ? send : nullptr, this);
}
