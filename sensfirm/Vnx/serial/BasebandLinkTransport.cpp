#include "sensfirm/Vnx/serial/BasebandLinkTransport.h"

#include "sensfirm/Vnx/profile/Profiler.h"

namespace {

constexpr std::uint32_t kStopEvent = 63;  // of the profiler
constexpr std::uint32_t kCode = 3;

VnxStatus move(MVK_device* device, std::uint32_t direction, const void* data, std::size_t* length) {
  return Vnx_status_of(MVK_dev_transfer(device, direction, const_cast<void*>(data), length));
}

}  // namespace

VnxStatus BasebandLinkTransport::open() {
  for (MVK_shim_channel* channel : {channels_.transmit, channels_.receive})
    if (const VnxStatus status = Vnx_status_of(MVK_dev_control(channel, MVK_DEV_INIT, channels_.controller)))
      return status;
  return VNX_ST_OK;
}

void BasebandLinkTransport::listen(MVK_shim_channel* channel, CallbackKind kind) const {
  MVK_dev_control(channel, MVK_SHIM_SET_READY_CALLBACK, callback(kind).function, callback(kind).context);
}

VnxStatus BasebandLinkTransport::startTransmit() {
  listen(channels_.transmit, kWritable);
  control(MVK_UART_TRANSMIT_MODE, 1);
  return Vnx_status_of(control(MVK_UART_TRANSMIT_TRIGGER, MVK_UART_BY_DMA));
}

VnxStatus BasebandLinkTransport::stopTransmit() {
  constexpr std::int64_t kDrainTime = 100;  // microseconds
  Profiler::logEvent(Profiler::kLinks, index_, kCode, kStopEvent);
  deviceControl36(port(), kDrainTime);
  control(MVK_UART_TRANSMIT_TRIGGER, 0);
  control(MVK_UART_TRANSMIT_MODE, 0);
  return Vnx_status_of(MVK_dev_control(channels_.transmit, MVK_SHIM_CLEAR_READY_CALLBACK));
}

VnxStatus BasebandLinkTransport::write(const void* data, std::size_t* length, bool fill) {
  return move(channels_.transmit, fill ? MVK_XFER_FILL : MVK_XFER_MEM_TO_DEV, data, length);
}

VnxStatus BasebandLinkTransport::startReceive() {
  if (callback(kBreak).function) control(MVK_UART_BREAK_CALLBACK, callback(kBreak).function, callback(kBreak).context);
  listen(channels_.receive, kReceived);
  control(MVK_UART_RECEIVE_MODE, 1);
  return Vnx_status_of(control(MVK_UART_RECEIVE_TRIGGER, MVK_UART_BY_DMA));
}

VnxStatus BasebandLinkTransport::stopReceive() {
  for (const std::uint32_t function : {MVK_UART_BREAK_CALLBACK, MVK_UART_SOURCE_4_CALLBACK, MVK_UART_SOURCE_3_CALLBACK})
    control(function);
  control(MVK_UART_RECEIVE_TRIGGER, 0);
  control(MVK_UART_RECEIVE_MODE, 0);
  return Vnx_status_of(MVK_dev_control(channels_.receive, MVK_SHIM_CLEAR_READY_CALLBACK));
}

// Bytes that are too few for the DMA stay in the port.
VnxStatus BasebandLinkTransport::read(void* out, std::size_t* length) {
  const std::size_t room = *length;
  const VnxStatus status = move(channels_.receive, MVK_XFER_DEV_TO_MEM, out, length);
  if (status || *length) return status;
  *length = room;
  return move(port(), MVK_XFER_DEV_TO_MEM, out, length);
}
