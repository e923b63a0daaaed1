#include "sensfirm/Vnx/serial/UartTransport.h"

#include <iterator>
#include <utility>

#include "sensfirm/Vnx/runloop/MethodAction.h"

UartTransport::UartTransport(TransportController* device, SyncFramedPacket* receivePacket,
                             SyncFramedPacket* controlPacket, std::span<Node> nodes)
    : device_(device), receivePacket_(receivePacket), controlPacket_(controlPacket) {
  for (Node& node : nodes) returnNode(&node);
}

void UartTransport::start(RunLoop* runLoop) {
  for (Channel& channel : channels_) channel = {};
  receivePacket_->context = this;
  receivePacket_->completion = [](void* self, VnxStatus status, TransportRequest* packet) {
    if (!status) static_cast<UartTransport*>(self)->received(*static_cast<SyncFramedPacket*>(packet));
  };
  device_->receivePacket = receivePacket_;
  device_->controlPacket = controlPacket_;
  device_->start(runLoop);
  acknowledgementTimer_.init(methodAction<&UartTransport::acknowledgementMissing>, this);
  transmitSource_.init(methodAction<&UartTransport::transmitNext>, this);
  runLoop->addEventSource(&acknowledgementTimer_);
  runLoop->addEventSource(&transmitSource_);
}

void UartTransport::reset() {
  for (Channel& channel : channels_) channel = {};
  device_->reset();
}

std::uint32_t* UartTransport::find(std::uint32_t key) {
  if (key < std::size(settings_)) return &settings_[key];
  if (key - kSubmitted < std::size(counters_)) return &counters_[key - kSubmitted];
  return nullptr;
}

VnxStatus UartTransport::setParameter(std::uint32_t key, std::uint32_t value) {
  if (key >= std::size(settings_)) return device_->setParameter(key, value);
  settings_[key] = value;
  return VNX_ST_OK;
}

VnxStatus UartTransport::getParameter(std::uint32_t key, std::uint32_t* value) {
  const std::uint32_t* word = find(key);
  if (!word) return device_->getParameter(key, value);
  *value = *word;
  return VNX_ST_OK;
}

VnxStatus UartTransport::send(std::uint8_t channel, std::uint8_t type, const void* data, std::uint32_t length,
                              std::uint8_t flags, void* context) {
  const VnxBuffer buffer{data, length};
  return send(channel, type, VnxBuffers(&buffer, 1), flags, context);
}

VnxStatus UartTransport::send(std::uint8_t channel, std::uint8_t type, VnxBuffers buffers, std::uint8_t flags,
                              void* context) {
  const VnxStatus status = queue(channel, type, buffers, flags, context);
  ++*find(status ? kFailedSubmissions : kSubmitted);
  if (status) reportSent(channel, status, context);
  return status;
}

VnxStatus UartTransport::queue(std::uint8_t channel, std::uint8_t type, VnxBuffers buffers, std::uint8_t flags,
                               void* context) {
  if (channel >= kChannels) return VNX_ST_BAD_ARGUMENT;
  Node* node = takeNode();
  if (!node) return VNX_ST_NO_MEMORY;
  node->init(channel, type, flags);
  for (const VnxBuffer& buffer : buffers) {
    const VnxStatus status = node->append(buffer.data, buffer.length);
    if (!status) continue;
    returnNode(node);
    return status;
  }
  node->retries = 0;
  node->userContext = context;
  node->context = this;
  node->completion = [](void* self, VnxStatus status, TransportRequest* request) {
    static_cast<UartTransport*>(self)->transmitted(static_cast<Node*>(request), status);
  };
  queue_.enqueue(node);
  transmitSource_.signal();
  return VNX_ST_OK;
}

void UartTransport::transmitNext() {
  if (inFlight_ || unacknowledged_ || acknowledgements_) return;
  Node* node = static_cast<Node*>(queue_.dequeue());
  if (!node) {
    if (observer) observer->queueEmpty(this);
    return;
  }
  Channel& channel = channels_[node->type];
  node->sequence = ++channel.transmitSequence;
  if (channel.resetPending) node->headerFlags |= SyncFramedPacket::kSenderReset;
  channel.resetPending = false;
  node->finish();
  transmit(node);
}

void UartTransport::transmit(Node* node) {
  inFlight_ = node;
  node->busy = true;
  device_->submit(node);
}

void UartTransport::transmitted(Node* node, VnxStatus status) {
  inFlight_ = nullptr;
  if (status) return fail(node, VNX_ST_NOT_READY);
  if (node->flags & FramedPacket::kNoAcknowledgement) return finish(node, VNX_ST_OK);
  unacknowledged_ = node;
  acknowledgementTimer_.interval = settings_[kAcknowledgementTimeout];
  acknowledgementTimer_.arm();
}

void UartTransport::acknowledgementMissing() {
  if (!unacknowledged_) return;
  ++*find(kTimeouts);
  fail(unacknowledged_, VNX_ST_TIMED_OUT);
}

void UartTransport::fail(Node* node, VnxStatus status) {
  unacknowledged_ = nullptr;
  if (node->retries >= settings_[kMaximumRetries]) {
    reportError(node->type, status);
    return finish(node, status);
  }
  ++node->retries;
  ++*find(kRetries);
  transmit(node);
}

void UartTransport::finish(Node* node, VnxStatus status) {
  const std::uint8_t channel = node->type;
  void* const context = node->userContext;
  unacknowledged_ = nullptr;
  returnNode(node);
  reportSent(channel, status, context);
  transmitSource_.signal();
}

void UartTransport::reportSent(std::uint8_t channel, VnxStatus status, void* context) {
  if (listener) listener->sent(channel, status);
  if (listener) listener->sentWithContext(channel, status, context);
  if (observer) observer->sent(this, channel, status, context);
}

void UartTransport::reportError(std::uint8_t channel, VnxStatus status) {
  if (listener) listener->error(channel, status);
  if (observer) observer->error(this, channel, status);
}

void UartTransport::received(const SyncFramedPacket& packet) {
  const FramedPacket::Kind kind = packet.classify();
  if (kind == FramedPacket::kData) receivedData(packet);
  if (kind == FramedPacket::kAcknowledgement) receivedAcknowledgement(packet);
}

void UartTransport::receivedAcknowledgement(const SyncFramedPacket& packet) {
  Node* node = unacknowledged_;
  if (!node || packet.type != node->type || packet.payload().size() != 1) return;
  acknowledgementTimer_.cancel();
  if (packet.payload().front() == node->sequence)
    finish(node, VNX_ST_OK);
  else
    fail(node, VNX_ST_WRONG_SEQUENCE);
}

void UartTransport::receivedData(const SyncFramedPacket& packet) {
  if (packet.type >= kChannels) return;
  if (!(packet.flags & FramedPacket::kNoAcknowledgement) && !acknowledge(packet)) return;
  if (!accept(packet)) return;
  if (listener) listener->data(packet.type, packet.packetClass, packet.payload());
  if (observer) observer->data(this, packet.type, packet.packetClass, packet.flags, packet.payload());
}

bool UartTransport::acknowledge(const SyncFramedPacket& packet) {
  Node* node = takeNode();
  if (!node) return false;
  const auto sent = [](void* context, VnxStatus, TransportRequest* request) {
    auto* self = static_cast<UartTransport*>(context);
    self->returnNode(static_cast<Node*>(request));
    --self->acknowledgements_;
    self->transmitSource_.signal();
  };
  node->build(FramedPacket::kAcknowledgement, packet.type, &packet.sequence, sizeof packet.sequence, sent, this);
  ++acknowledgements_;
  device_->submit(node);
  return true;
}

bool UartTransport::accept(const SyncFramedPacket& packet) {
  Channel& channel = channels_[packet.type];
  const std::uint8_t last = channel.lastReceived;
  const bool anew = std::exchange(channel.acceptNext, false) || packet.headerFlags & SyncFramedPacket::kSenderReset;
  if (!anew && packet.sequence == last) return false;
  channel.lastReceived = packet.sequence;
  if (anew || packet.sequence == static_cast<std::uint8_t>(last + 1)) return true;
  reportError(packet.type, VNX_ST_UNDERRUN);
  return false;
}
