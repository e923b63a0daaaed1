#include "sensfirm/Vnx/serial/TransportPort.h"

#include "sensfirm/Vnx/profile/Profiler.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_power.h"

namespace {

constexpr std::uint32_t kCode = 3;  // of the profiler's events
constexpr std::uint32_t kStatisticsEvent = 50;
constexpr std::uint32_t kPowerEvent = 62;
constexpr std::uint32_t kReceivedTag = 9;
constexpr std::uint32_t kSentTag = 10;

}  // namespace

void TransportPort::signalSource(void* source) { static_cast<RunLoopEventSource*>(source)->signal(); }

void TransportPort::attach(RunLoop* runLoop, Listener* listener) {
  listener_ = listener;
  transmitSource_.init(methodAction<&TransportPort::transmitStep>, this);
  receiveSource_.init(methodAction<&TransportPort::receiveStep>, this);
  runLoop->addEventSource(&transmitSource_);
  runLoop->addEventSource(&receiveSource_);
  transport_->registerCallback(LinkTransport::kWritable, signalSource, &transmitSource_);
  transport_->registerCallback(LinkTransport::kReceived, signalSource, &receiveSource_);
  restart();
}

void TransportPort::restart() {
  transport_->setIndex(index_);
  transport_->power(true);
  transport_->open();
  transport_->power(false);
}

VnxStatus TransportPort::setParameter(std::uint32_t key, std::uint32_t value) {
  switch (key) {
    case kBaud:
      setClock(value, 1);
      return VNX_ST_OK;
    case kNoKeepAwake:
      noKeepAwake_ = value != 0;
      return VNX_ST_OK;
    default:
      return VNX_ST_BAD_ARGUMENT;
  }
}

VnxStatus TransportPort::getParameter(std::uint32_t key, std::uint32_t* value) const {
  if (key != kBaud && key != kNoKeepAwake) return VNX_ST_BAD_ARGUMENT;
  *value = key == kBaud ? baud_ : noKeepAwake_;
  return VNX_ST_OK;
}

void TransportPort::setClock(std::uint32_t baud, std::uint32_t stopBits) {
  baud_ = baud;
  stopBits_ = stopBits;
  if (!powerUsers_) return;
  for (const Path* path : {&transmit_, &receive_})
    if (path->users) (transport_->*path->stop)();
  transport_->setClock(baud, stopBits);
  for (const Path* path : {&transmit_, &receive_})
    if (path->users) (transport_->*path->start)();
}

void TransportPort::power(bool on) {
  log(kPowerEvent, on);
  if (on) {
    if (powerUsers_++) return;
    transport_->power(true);
    transport_->secondPower(true);
    setClock(baud_, stopBits_);
  } else {
    if (--powerUsers_) return;
    transport_->secondPower(false);
    transport_->power(false);
  }
}

void TransportPort::retainPathA() { retain(receive_); }
void TransportPort::retainPathB() { retain(transmit_); }

void TransportPort::retain(Path& path) {
  log(path.event, true);
  power(true);
  if (path.users++) return;
  (transport_->*path.start)();
  if (noKeepAwake_) return;
  MVK_power_keep_awake(true);
  ++path.holds;
}

void TransportPort::release(Path& path) {
  log(path.event, false);
  if (!--path.users) {
    (transport_->*path.stop)();
    if (path.holds) {
      MVK_power_keep_awake(false);
      --path.holds;
    }
  }
  power(false);
}

// Tells whether nobody uses the path any more.
bool TransportPort::powerDown(Path& path) {
  if (path.users) release(path);
  return !path.users;
}

void TransportPort::powerDownA() {
  if (powerDown(receive_)) logStatistics(receive_, {2, 3, 10});
}

void TransportPort::powerDownB() {
  if (request_ == Request::kUnderWay) finishRequest(VNX_ST_ABORTED);
  if (powerDown(transmit_)) logStatistics(transmit_, {8, 9, 12});
}

VnxStatus TransportPort::submit(const void* data, std::size_t length, bool fill) {
  Request none = Request::kNone;
  if (!request_.compare_exchange_strong(none, Request::kClaimed)) return VNX_ST_BUSY;
  fill_ = fill;
  data_ = static_cast<const std::uint8_t*>(data);
  left_ = length;
  request_ = Request::kUnderWay;
  transmitSource_.signal();
  return VNX_ST_OK;
}

void TransportPort::transmitStep() {
  if (request_ != Request::kUnderWay || !transmit_.users) return;
  if (!left_) return finishRequest(VNX_ST_OK);
  std::size_t count = left_;
  if (const VnxStatus status = transport_->write(data_, &count, fill_)) return finishRequest(status);
  left_ -= count;
  if (fill_) return;
  Profiler::logData(Profiler::kLinks, index_, kCode, kSentTag, data_, count);
  data_ += count;
}

void TransportPort::finishRequest(VnxStatus status) {
  request_ = Request::kNone;
  listener_->finished(status);
}

void TransportPort::receiveStep() {
  constexpr std::size_t kBytes = 256;
  while (receive_.users) {
    std::uint8_t bytes[kBytes];
    std::size_t count = sizeof bytes;
    if (transport_->read(bytes, &count)) return;
    Profiler::logData(Profiler::kLinks, index_, kCode, kReceivedTag, bytes, count);
    if (!count) return;
    listener_->received(bytes, count);
  }
}

void TransportPort::log(std::uint32_t value, std::uint32_t argument) const {
  Profiler::logEvent(Profiler::kLinks, index_, kCode, value, MVK_arch_in_thread_context(), argument);
}

void TransportPort::logStatistics(const Path& path, const unsigned (&words)[3]) const {
  LinkTransport::Statistics statistics;
  transport_->statistics(&statistics);
  Profiler::logEvent(Profiler::kLinks, index_, kCode, kStatisticsEvent, path.direction, statistics.words[words[0]],
                     statistics.words[words[1]], statistics.words[words[2]]);
}
