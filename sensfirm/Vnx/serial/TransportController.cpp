#include "sensfirm/Vnx/serial/TransportController.h"

#include "sensfirm/Vnx/profile/Profiler.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

// Codes of the profiler's events.
constexpr std::uint32_t kStateCode = 0;
constexpr std::uint32_t kSubmitCode = 1;

}  // namespace

void TransportController::start(RunLoop* runLoop) {
  port_.attach(runLoop, this);
  const auto send = [](void* controller) {
    static_cast<TransportController*>(controller)->sendStep(VNX_ST_OK);
    return false;
  };
  submitSource_.init(raise<kQueued>, this);
  sendSource_.init(send, this);
  timer_.init(raise<kTimer>, this);
  attentionSource_.init(raise<kRemoteWake>, this);
  for (RunLoopEventSource* source : {&submitSource_, static_cast<RunLoopEventSource*>(&sendSource_),
                                     static_cast<RunLoopEventSource*>(&timer_), &attentionSource_})
    runLoop->addEventSource(source);
  const auto signal = [](void* source) { static_cast<RunLoopEventSource*>(source)->signal(); };
  port_.transport()->registerCallback(LinkTransport::kAttention, signal, &attentionSource_);

  if (options_ & kWithoutKeepAwake) port_.setParameter(TransportPort::kNoKeepAwake, 1);
  if (options_ & kStartsHeld)
    holdInReset(true);
  else
    reset();
}

std::uint32_t* TransportController::find(std::uint32_t key) {
  if (key - kHandshakeTimeout < std::size(settings_)) return &settings_[key - kHandshakeTimeout];
  if (key - kWakes < kCounters) return &counters_[key - kWakes];
  return nullptr;
}

VnxStatus TransportController::setParameter(std::uint32_t key, std::uint32_t value) {
  std::uint32_t* word = find(key);
  if (!word) return port_.setParameter(key, value);
  *word = value;
  if (key == kWakeRetries) retriesLeft_ = value;
  return VNX_ST_OK;
}

VnxStatus TransportController::getParameter(std::uint32_t key, std::uint32_t* value) {
  const std::uint32_t* word = find(key);
  if (!word) return port_.getParameter(key, value);
  *value = *word;
  return VNX_ST_OK;
}

void TransportController::submit(FramedPacket* packet) {
  queue_.enqueue(packet);
  Profiler::logEvent(Profiler::kLinks, port_.index(), kSubmitCode, packet->packetClass, packet->sequence);
  submitSource_.signal();
}

void TransportController::log(std::uint32_t moment, Event event) const {
  Profiler::logEvent(Profiler::kLinks, port_.index(), kStateCode, moment, state_, event, awaited_, retriesLeft_);
}

void TransportController::queueControl(FramedPacket::Kind kind) {
  const auto wakeSent = [](void* self, VnxStatus, TransportRequest*) { raise<kWakeSent>(self); };
  const auto sleepSent = [](void* self, VnxStatus, TransportRequest*) { raise<kSleepSent>(self); };
  if (kind == FramedPacket::kWake) {
    controlPacket->build(kind, 0, nullptr, 0, wakeSent, this);
    queue_.enqueueFirst(controlPacket);
  } else {
    controlPacket->build(kind, 0, nullptr, 0, sleepSent, this);
    queue_.enqueue(controlPacket);
  }
  startHead();
}

void TransportController::startHead() {
  if (inFlight_ || queue_.isEmpty()) return;
  inFlight_ = static_cast<FramedPacket*>(queue_.dequeue());
  left_ = inFlight_->totalLength();
  lastPacket_ = inFlight_->flags & FramedPacket::kLast;
  sendSource_.interval = 0;
  sendSource_.arm();
}

void TransportController::sendStep(VnxStatus status) {
  if (!inFlight_) return;
  if (status) return complete(status);
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (now < nextSend_) {
    sendSource_.interval = nextSend_ - now;
    return sendSource_.arm();
  }
  if (!left_) return complete(VNX_ST_OK);
  status = port_.submit(inFlight_->data(), left_, false);
  if (status) return complete(status);
  left_ = 0;
}

void TransportController::complete(VnxStatus status) {
  FramedPacket* packet = inFlight_;
  inFlight_ = nullptr;
  nextSend_ = Vnx_get_current_timestamp() + setting(kPacketGap);
  packet->complete(status);
  dispatch(kFinished);
}

void TransportController::received(const void* data, std::size_t length) {
  if (!receivePacket) return;
  const auto* bytes = static_cast<const std::uint8_t*>(data);
  for (;;) {
    const std::size_t taken = receivePacket->hold(bytes, length);
    bytes += taken;
    length -= taken;
    const FramedPacket::Parsed parsed = receivePacket->parse();
    if (parsed != FramedPacket::kIncomplete)
      takePacket(parsed);
    else if (receivePacket->isFull())
      receivePacket->fail();
    else
      return;
  }
}

void TransportController::takePacket(FramedPacket::Parsed parsed) {
  const bool good = parsed == FramedPacket::kComplete;
  const FramedPacket::Kind kind = good ? receivePacket->classify() : FramedPacket::kData;
  receivePacket->complete(good ? VNX_ST_OK : VNX_ST_ERROR);
  receivePacket->consume();
  if (kind == FramedPacket::kWake) dispatch(kRemoteWake);
  if (kind == FramedPacket::kSleep) dispatch(kRemoteSleep);
}
