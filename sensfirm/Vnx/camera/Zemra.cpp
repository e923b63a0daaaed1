#include "sensfirm/Vnx/camera/Zemra.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint16_t kFloodConnector = 25;
constexpr std::uint16_t kPin = 18;  // high when the connector is off
constexpr std::uint32_t kWatchPin = MVK_GPIO_KEEP_PULL | MVK_GPIO_HIGH_LEVEL;
constexpr std::uint32_t kStopWatching = MVK_GPIO_KEEP_PULL | MVK_GPIO_OFF;
constexpr std::uint64_t kSecond = 1'000'000;         // microseconds
constexpr std::uint64_t kRepeatAfter = 5 * kSecond;  // the host may not have listened before

}  // namespace

VnxService* Services::floodModule() {
  static Zemra service(kFloodConnector);
  return &service;
}

VnxStatus Zemra::start(RunLoop* runLoop) {
  const auto add = [&](RunLoopEventSource& source, RunLoopEventSource::Action action) {
    source.init(action, this);
    runLoop->addEventSource(&source);
  };
  add(pin_, methodAction<&Zemra::check>);
  add(repeat_, methodAction<&Zemra::repeat>);
  add(simulation_, methodAction<&Zemra::simulateOff>);
  pin_.setPin(kPin);
  pin_.triggerMode = kWatchPin;
  pin_.oneShot = true;
  return VNX_ST_OK;
}

void Zemra::announce(RunLoop* runLoop) {
  VnxService::announce(runLoop);
  pin_.enable();
  repeat_.start(kRepeatAfter, 0);
}

VnxStatus Zemra::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == kDetected) return Vnx_answer(out, length, std::uint32_t{isDetected_});
  return VnxService::getProperty(key, out, length, extra);
}

VnxStatus Zemra::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key != kSimulate && key != kSimulateAfter) return VnxService::setProperty(key, data, length, extra);
  std::uint32_t value;
  if (!Vnx_read(data, length, &value)) return VNX_ST_BAD_ARGUMENT;
  if (key == kSimulateAfter)
    simulation_.start(value * kSecond, 0);
  else if (isSimulated_ != (value != 0))
    simulate(value);
  return VNX_ST_OK;
}

void Zemra::check() {
  std::uint8_t isOff = 0;
  MVK_dev_call(MVK_gpio, MVK_GPIO_GET_LEVEL, kPin, &isOff);
  if (!isOff) return;
  isDetected_ = true;
  eventTime_ = pin_.lastEdge;
  MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, kPin, kStopWatching, nullptr);
  report(true);
}

void Zemra::repeat() {
  if (isDetected_) report(true);
}

void Zemra::simulateOff() { simulate(true); }

void Zemra::simulate(bool isOff) {
  isSimulated_ = isOff;
  eventTime_ = Vnx_get_current_timestamp();
  report(isOff);
}

void Zemra::report(bool isOff) const {
  Vnx_log(1, "Zemra", 0, "warning : %s B2B %s detected", record()->name, isOff ? "unplug" : "plug");
  const std::uint8_t value = isOff;
  const std::uint32_t flags = std::uint32_t{connector_} << 16 | VNX_FLAG_WAKE;
  Vnx_service_post_data(record(), VNX_REPORT_FLOOD_MODULE, flags, eventTime_, &value, sizeof value);
}
