// The driver of a single channel: sets up its FIFO, tells when it is ready, and moves its bytes.

#include <algorithm>
#include <cstring>

#include "sensfirm/kernel/drivers/MVK_shim_parts.h"

namespace {

// Offsets from the registers of the channel's direction.
constexpr std::uint64_t kDirectionRegisters = 0x800;
constexpr std::uint64_t kConfiguration = 0x00;
constexpr std::uint64_t kTimeout = 0x04;
constexpr std::uint64_t kPlacement = 0x08;
constexpr std::uint64_t kThreshold = 0x0c;
constexpr std::uint64_t kRun = 0x10;
constexpr std::uint64_t kReadyOn = 0x14;
constexpr std::uint64_t kLevel = 0x1c;
constexpr std::uint32_t kLevelBits = 0xffff;

constexpr std::uint64_t kPorts[] = {0x1000, 0x2000};

MVK_shim_channel* channel(MVK_device* device) { return static_cast<MVK_shim_channel*>(device); }

std::uint64_t offset(const MVK_shim_channel* self, std::uint64_t which) {
  return kDirectionRegisters * self->direction + which;
}
void write(const MVK_shim_channel* self, std::uint64_t which, std::uint32_t value) {
  MVK_write32(self, offset(self, which), value);
}

std::uint32_t level(const MVK_shim_channel* self) { return MVK_read32(self, offset(self, kLevel)) & kLevelBits; }

void listen_ready(const MVK_shim_channel* self) {
  write(self, kReadyOn, 1);
  _mvk_shim_write(self, _MVK_SHIM_READY_ON);
}

void ignore_ready(MVK_shim_channel* self) {
  const MVK_interrupt_guard masked;
  write(self, kReadyOn, 0);
  _mvk_shim_write(self, _MVK_SHIM_READY_OFF);
  self->ready = {};
}

void ignore_timeout(MVK_shim_channel* self) {
  const MVK_interrupt_guard masked;
  _mvk_shim_write(self, _MVK_SHIM_TIMEOUT_OFF);
  self->timeout = {};
}

MVK_status configure(const MVK_shim_channel* self) {
  constexpr std::uint32_t kSizeBits = 0x3fff;
  write(self, kTimeout, self->tmo_mant | self->tmo_exp << 8);
  write(self, kPlacement, self->fifo_base_words | (self->fifo_words & kSizeBits) << 16);
  write(self, kConfiguration, self->mode_lo | (self->mode_hi & 3) << 4);
  write(self, kThreshold, self->cur_threshold);
  write(self, kRun, 1);
  if (self->timeout.function) _mvk_shim_write(self, _MVK_SHIM_TIMEOUT_ON);
  if (self->ready.function) listen_ready(self);
  return MVK_ST_OK;
}

bool encode_timeout(MVK_shim_channel* self) {
  constexpr std::uint32_t kMostMantissa = 15;
  constexpr std::uint32_t kMostExponent = 3;
  self->tmo_mant = self->timeout_raw;
  for (self->tmo_exp = 0; self->tmo_mant > kMostMantissa; ++self->tmo_exp) self->tmo_mant /= 4;
  return self->tmo_exp <= kMostExponent;
}

// FIFOs are carved from the top of their pool downwards, for ever.
MVK_status take_memory(MVK_shim_channel* self) {
  constexpr std::uint32_t kWordBytes = 4;
  if (self->pool >= self->parent->pool_count) return MVK_ST_BAD_ARGUMENT;
  std::uint32_t& free = self->parent->pools[self->direction][self->pool];
  if (free < self->fifo_bytes) return MVK_ST_NO_MEMORY;
  free -= self->fifo_bytes;
  self->fifo_base_words = free / kWordBytes;
  self->fifo_words = self->fifo_bytes / kWordBytes;
  return MVK_ST_OK;
}

MVK_status open(MVK_shim_channel* self, MVK_shim_controller* parent) {
  MVK_assert(parent->flags & MVK_DEV_MAPPED, "((instance->parent))->rdi_mapped", "dev_shim_v2");
  MVK_assert(self->index < parent->n_channels, "instance->index < shim->n_channels", "dev_shim_v2");
  if (self->threshold > self->fifo_bytes || !encode_timeout(self)) return MVK_ST_BAD_ARGUMENT;
  self->parent = parent;
  self->cur_threshold = self->threshold;
  MVK_status status = MVK_dev_map(self);
  if (status == MVK_ST_OK) status = take_memory(self);
  if (status != MVK_ST_OK) return status;
  parent->channels[self->direction][self->index] = self;
  return configure(self);
}

void tell(const MVK_shim_callback& event) {
  if (event.function) event.function(event.context);
}

MVK_status reset(MVK_shim_channel* self) {
  write(self, kRun, 0);
  tell(self->event);
  write(self, kRun, 0);  // the event may have started it
  write(self, kRun, 1);
  ignore_ready(self);
  return self->event.function ? MVK_ST_OK : MVK_ST_NOT_SUPPORTED;
}

MVK_status set_ready(MVK_shim_channel* self, const MVK_shim_callback& callback) {
  if (!callback.function) return MVK_ST_BAD_ARGUMENT;
  const MVK_interrupt_guard masked;
  self->ready = callback;
  listen_ready(self);
  return MVK_ST_OK;
}

MVK_status set_timeout(MVK_shim_channel* self, const MVK_shim_callback& callback) {
  if (!callback.function) return MVK_ST_BAD_ARGUMENT;
  const MVK_interrupt_guard masked;
  self->timeout = callback;
  _mvk_shim_write(self, _MVK_SHIM_TIMEOUT_ON);
  return MVK_ST_OK;
}

MVK_status set_threshold(MVK_shim_channel* self, std::uint32_t threshold) {
  if (threshold > self->fifo_bytes) return MVK_ST_BAD_ARGUMENT;
  const MVK_interrupt_guard masked;
  const std::uint32_t listening = _mvk_shim_read(self->parent, _MVK_SHIM_READY_ON, self->direction);
  _mvk_shim_write(self, _MVK_SHIM_READY_OFF);
  self->cur_threshold = threshold;
  write(self, kThreshold, threshold);
  if (listening >> self->index & 1) _mvk_shim_write(self, _MVK_SHIM_READY_ON);
  return MVK_ST_OK;
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument first, MVK_argument second) {
  MVK_shim_channel* self = channel(device);
  const MVK_shim_callback callback{first.as<void (*)(void*)>(), second.as<void*>()};
  switch (function) {
    case MVK_DEV_INIT:
      return open(self, first.as<MVK_shim_controller*>());
    case MVK_DEV_RESET:
      return reset(self);
    case MVK_DEV_SUSPEND:
      write(self, kRun, 0);
      return MVK_ST_OK;
    case MVK_DEV_RESUME:
      return configure(self);
    case MVK_SHIM_SET_READY_CALLBACK:
      return set_ready(self, callback);
    case MVK_SHIM_CLEAR_READY_CALLBACK:
      ignore_ready(self);
      tell(self->event);
      return MVK_ST_OK;
    case MVK_SHIM_SET_TIMEOUT_CALLBACK:
      return set_timeout(self, callback);
    case MVK_SHIM_CLEAR_TIMEOUT_CALLBACK:
      ignore_timeout(self);
      return MVK_ST_OK;
    case MVK_SHIM_SET_THRESHOLD:
      return set_threshold(self, first.as<std::uint32_t>());
    case MVK_SHIM_GET_FIFO_LEVEL:
      *first.as<std::uint32_t*>() = level(self);
      return MVK_ST_OK;
    default:
      return MVK_dev_default_control(device, function, first, second);
  }
}

// The port takes accesses of every width. Memory is reached with the widest ones that its alignment allows.
template <typename Move>
void move_aligned(std::uint8_t* bytes, std::size_t count, Move move) {
  std::uint8_t* const end = bytes + count;
  while (bytes < end) {
    const auto address = reinterpret_cast<std::uintptr_t>(bytes);
    const std::size_t left = end - bytes;
    const std::size_t size = address & 1 || left < 2 ? 1 : address & 2 || left < 4 ? 2 : 4;
    move(bytes, size);
    bytes += size;
  }
}

std::uint32_t receive_unit(std::uint64_t port, std::size_t size) {
  if (size == 1) return HwRead8(port);
  return size == 2 ? HwRead16(port) : HwRead32(port);
}

void send_unit(std::uint64_t port, std::size_t size, std::uint32_t unit) {
  if (size == 1) return HwWrite8(port, static_cast<std::uint8_t>(unit));
  if (size == 2) return HwWrite16(port, static_cast<std::uint16_t>(unit));
  HwWrite32(port, unit);
}

void receive(std::uint64_t port, std::uint8_t* buffer, std::size_t count) {
  move_aligned(buffer, count, [port](std::uint8_t* bytes, std::size_t size) {
    const std::uint32_t unit = receive_unit(port, size);
    std::memcpy(bytes, &unit, size);
  });
}

void send(std::uint64_t port, std::uint8_t* buffer, std::size_t count) {
  move_aligned(buffer, count, [port](const std::uint8_t* bytes, std::size_t size) {
    std::uint32_t unit = 0;
    std::memcpy(&unit, bytes, size);
    send_unit(port, size, unit);
  });
}

void fill(std::uint64_t port, std::uint8_t byte, std::size_t count) {
  const std::uint32_t word = byte * 0x01010101u;
  for (const std::size_t size : {4, 2, 1})
    for (; count >= size; count -= size) send_unit(port, size, word);
}

MVK_status transfer(MVK_device* device, std::uint32_t direction, void* buffer, std::size_t* count) {
  const MVK_shim_channel* self = channel(device);
  const bool receives = direction == MVK_XFER_DEV_TO_MEM;
  if (!receives && direction != MVK_XFER_MEM_TO_DEV && direction != MVK_XFER_FILL) return MVK_ST_BAD_ARGUMENT;
  if (receives != (self->direction == MVK_SHIM_RX)) return MVK_ST_BAD_ARGUMENT;

  auto* bytes = static_cast<std::uint8_t*>(buffer);
  const std::uint64_t port = MVK_register_address(self, kPorts[self->direction]);
  *count = std::min<std::size_t>(*count, level(self));
  if (receives)
    receive(port, bytes, *count);
  else if (direction == MVK_XFER_MEM_TO_DEV)
    send(port, bytes, *count);
  else if (*count)
    fill(port, *bytes, *count);
  _mvk_shim_write(self, self->ready.function ? _MVK_SHIM_READY_ON : _MVK_SHIM_READY_OFF);
  return MVK_ST_OK;
}

MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_METHOD(MVK_DEV_TRANSFER, transfer),
                              MVK_unimplemented};

constexpr MVK_shim_channel make(std::uint64_t window, std::uint32_t index, MVK_shim_direction direction,
                                std::uint32_t fifo_bytes, std::uint32_t mode_hi, std::uint32_t mode_lo) {
  constexpr std::uint64_t kWindowSize = 0x3000;
  constexpr std::uint32_t kFirstThreshold = 256;
  return {{methods, window, kWindowSize, 0}, index, mode_hi, mode_lo, kFirstThreshold, 0, fifo_bytes, 0, direction};
}

}  // namespace

constinit MVK_shim_channel _mvk_shim_serial_tx = make(0x2'4AA0'1000, 0, MVK_SHIM_TX, 256, 0, 0);
constinit MVK_shim_channel _mvk_shim_serial_rx = make(0x2'4AA0'1000, 0, MVK_SHIM_RX, 256, 0, 0);
constinit MVK_shim_channel _mvk_shim_audio_rx = make(0x2'4AA0'D000, 3, MVK_SHIM_RX, 0x2000, 2, 1);
constinit MVK_shim_channel _mvk_shim_audio_tx = make(0x2'4AA1'5000, 5, MVK_SHIM_TX, 0x1c00, 2, 1);
