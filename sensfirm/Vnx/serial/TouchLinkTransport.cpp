#include "sensfirm/Vnx/serial/TouchLinkTransport.h"

#include <algorithm>

#include "sensfirm/Vnx/profile/Profiler.h"
#include "sensfirm/kernel/MVK_arch.h"

namespace {

// Of the profiler.
constexpr std::uint32_t kCode = 8;
constexpr std::uint32_t kBytesEvent = 51;
constexpr std::uint32_t kReceiveEvent = 60;
constexpr std::uint32_t kTransmitEvent = 61;

}  // namespace

void TouchLinkTransport::count(Word word, std::size_t amount) {
  record_.words[word] += amount;
  record_.words[word + 1] += amount;
}

void TouchLinkTransport::log(std::uint32_t event, bool start) const {
  Profiler::logEvent(Profiler::kLinks, index_, kCode, event, MVK_arch_in_thread_context(), start);
}

VnxStatus TouchLinkTransport::open() {
  ring_.clear();
  record_ = {};
  statistics_ = &record_;
  return VNX_ST_OK;
}

VnxStatus TouchLinkTransport::secondPower(bool on) {
  return Vnx_status_of(on ? control(MVK_UART_ERROR_CALLBACK, onError, this) : control(MVK_UART_ERROR_CALLBACK));
}

VnxStatus TouchLinkTransport::startTransmit() {
  const Callback& writable = callback(kWritable);
  log(kTransmitEvent, true);
  ++record_.words[kTransmitStarts];
  beginAnew(kWritten);
  beginAnew(kUnused);
  if (writable.function) control(MVK_UART_TRANSMIT_CALLBACK, writable.function, writable.context);
  const MVK_status status = control(MVK_UART_TRANSMIT_MODE, 1);
  call(kWritable);
  return Vnx_status_of(status);
}

VnxStatus TouchLinkTransport::stopTransmit() {
  constexpr std::int64_t kDrainTime = 1000;  // microseconds
  deviceControl36(port(), kDrainTime);
  log(kTransmitEvent, false);
  control(MVK_UART_TRANSMIT_MODE, 0);
  return Vnx_status_of(control(MVK_UART_TRANSMIT_CALLBACK));
}

VnxStatus TouchLinkTransport::write(const void* data, std::size_t* length, bool fill) {
  auto* bytes = static_cast<std::uint8_t*>(const_cast<void*>(data));
  if (fill) {
    std::size_t one = 1;
    for (std::size_t sent = 0; sent < *length; sent += one) {
      one = 1;
      MVK_dev_transfer(port(), MVK_XFER_MEM_TO_DEV, bytes, &one);
    }
  } else {
    MVK_dev_transfer(port(), MVK_XFER_MEM_TO_DEV, bytes, length);
  }
  count(kWritten, *length);
  return VNX_ST_OK;
}

VnxStatus TouchLinkTransport::startReceive() {
  log(kReceiveEvent, true);
  ++record_.words[kReceiveStarts];
  for (const Word word : {kRead, kPasses, kDiscards, kErrors, kBreaks}) beginAnew(word);
  record_.words[kAttentions + 1] = 0;
  if (callback(kBreak).function) control(MVK_UART_BREAK_CALLBACK, onBreak, this);
  if (callback(kReceived).function) {
    control(MVK_UART_SOURCE_4_CALLBACK, onReceived, this);
    control(MVK_UART_SOURCE_3_CALLBACK, onReceived, this);
  }
  return Vnx_status_of(control(MVK_UART_RECEIVE_MODE, 1));
}

VnxStatus TouchLinkTransport::stopReceive() {
  log(kReceiveEvent, false);
  for (const std::uint32_t function : {MVK_UART_BREAK_CALLBACK, MVK_UART_SOURCE_4_CALLBACK, MVK_UART_SOURCE_3_CALLBACK})
    control(function);
  return Vnx_status_of(control(MVK_UART_RECEIVE_MODE, 0));
}

VnxStatus TouchLinkTransport::read(void* out, std::size_t* length) {
  {
    const MVK_interrupt_guard masked;
    *length = std::min(*length, ring_.waiting());
    std::copy_n(ring_.begin(), *length, static_cast<std::uint8_t*>(out));
    ring_.consumed(*length);
  }
  count(kRead, *length);
  return VNX_ST_OK;
}

std::size_t TouchLinkTransport::receive(void* out, std::size_t room) const {
  MVK_dev_transfer(port(), MVK_XFER_DEV_TO_MEM, out, &room);
  return room;
}

void TouchLinkTransport::onReceived(void* transport) {
  constexpr int kMostPasses = 3;
  auto* self = static_cast<TouchLinkTransport*>(transport);
  for (int pass = 0; pass < kMostPasses; ++pass) {
    self->count(kPasses);
    if (!(self->ring_.room() ? self->fillRing() : self->discard())) return;
  }
}

// These tell whether there may be more.

bool TouchLinkTransport::fillRing() {
  const std::size_t room = ring_.room();
  const std::size_t moved = receive(ring_.end(), room);
  Profiler::logEvent(Profiler::kLinks, index_, kCode, kBytesEvent, 0, ring_.readPosition(), ring_.writePosition());
  count(kMoved, moved);
  if (!moved) return false;
  ring_.written(moved);
  call(kReceived);
  return ring_.room();  // the ring goes on at its beginning
}

bool TouchLinkTransport::discard() {
  std::uint8_t bytes[8];
  const std::size_t lost = receive(bytes, sizeof bytes);
  count(kDiscards);
  return lost && lost < sizeof bytes;
}

void TouchLinkTransport::onBreak(void* transport) {
  auto* self = static_cast<TouchLinkTransport*>(transport);
  std::uint8_t byte;
  self->count(kBreaks);
  self->receive(&byte, sizeof byte);
  self->call(kBreak);
}

void TouchLinkTransport::onError(void* transport, std::uint32_t error) {
  auto* self = static_cast<TouchLinkTransport*>(transport);
  std::uint8_t byte;
  self->count(kErrors);
  self->receive(&byte, sizeof byte);
  self->state_ = static_cast<std::uint8_t>(error);
  self->call(kLineError);
}
