// Moves bytes through a port, with its FIFO or without, and waits until the last one has left.

#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/drivers/MVK_uart_parts.h"

namespace {

constexpr std::uint64_t kFifoStatus = 0x18;
constexpr std::uint64_t kTransmitted = 0x20;
constexpr std::uint64_t kReceived = 0x24;

constexpr std::uint32_t kTransmitFull = 1u << 9;
constexpr std::uint32_t kDataReady = 1u << 0;  // without FIFO
constexpr std::uint32_t kHoldingEmpty = 1u << 1;

bool has_byte(const MVK_device* self) {
  if (_mvk_uart_has_fifo(self)) return _mvk_uart_received(self) != 0;
  return MVK_read32(self, _MVK_UART_STATUS) & kDataReady;
}

// The wait flag counts only with the FIFO. Without it the function waits for the holding register
// in any case and does not return false.
bool has_room(const MVK_device* self, bool wait) {
  if (_mvk_uart_has_fifo(self)) {
    while (MVK_read32(self, kFifoStatus) & kTransmitFull)
      if (!wait) return false;
    return true;
  }
  while (!(MVK_read32(self, _MVK_UART_STATUS) & kHoldingEmpty)) {
  }
  return true;
}

class Deadline {
 public:
  // A time-out of 0 or less means no limit, as the clock does not get to kNever.
  explicit Deadline(std::int64_t timeout_us) : end_(timeout_us > 0 ? now() + timeout_us : kNever) {}

  bool has_passed() const { return now() >= end_; }
  // Returns at once when the time is up, so no negative time reaches the semaphore.
  void wait_for(_mvk_semaphore* semaphore) const {
    if (end_ == kNever)
      MVK_semaphore_wait(semaphore);
    else if (const std::int64_t left = end_ - now(); left > 0)
      MVK_semaphore_wait_timeout(semaphore, left);
  }

 private:
  static constexpr std::int64_t kNever = INT64_MAX;
  static std::int64_t now() { return MVK_timebase_get_us(MVK_timebase); }
  const std::int64_t end_;
};

// Level and result are in the register's own position, not in bytes, so the result can be passed
// back as it is.
std::uint32_t exchange_level(const MVK_device* self, std::uint32_t level) {
  const std::uint32_t before = MVK_read32(self, _MVK_UART_FIFO_CONTROL) & _MVK_UART_TRANSMIT_LEVELS;
  _mvk_uart_change(self, _MVK_UART_FIFO_CONTROL, _MVK_UART_TRANSMIT_LEVELS, level);
  return before;
}

void set_transmit_callback(MVK_uart_device* self, MVK_uart_handler function, void* context) {
  _mvk_uart_set_callback(self, MVK_UART_TRANSMIT_CALLBACK, function, context);
}

// Borrows the transmit callback: with the level at 0 the port interrupts when the FIFO has run
// empty, and the callback signals drained. The user's callback is not called meanwhile and comes
// back afterwards, also when the time is up.
void empty_fifo(MVK_uart_device* self, const Deadline& deadline) {
  const auto user = self->transmit;
  std::uint32_t level;
  {
    const _mvk_uart_line_guard masked(self->irq);
    // The wait below needs this interrupt to wake it, and the guard only turns on again what was
    // on before.
    MVK_assert(masked.was_enabled, "interrupt_status == true");
    level = exchange_level(self, 0);
    const auto signal = [](void* semaphore) { MVK_semaphore_signal(static_cast<_mvk_semaphore*>(semaphore)); };
    set_transmit_callback(self, signal, &self->drained);
  }
  while (_mvk_uart_queued(self) && !deadline.has_passed()) deadline.wait_for(&self->drained);
  // The level goes back first, so that the user's callback is not set while the borrowed level is
  // in force.
  exchange_level(self, level);
  set_transmit_callback(self, user.function, user.context);
}

}  // namespace

// Four bits of the count lie together and the fifth apart: 0x007 means 7 bytes, 0x100 means 16.
std::uint32_t _mvk_uart_received(const MVK_device* self) {
  const std::uint32_t status = MVK_read32(self, kFifoStatus);
  return (status & 0xf) | (status >> 8 & 1) << 4;
}

// Here the fifth bit is kTransmitFull, so 0x050 means 5 bytes and 0x200 a full FIFO of 16.
std::uint32_t _mvk_uart_queued(const MVK_device* self) {
  const std::uint32_t status = MVK_read32(self, kFifoStatus);
  return (status >> 4 & 0xf) | (status >> 9 & 1) << 4;
}

// Returns MVK_ST_OK even when fewer bytes moved than wanted, or none, so the caller must look at
// count. Reading does not wait, and it wins when several directions are given. MVK_XFER_FILL sends
// the first byte of the buffer over and over.
MVK_status _mvk_uart_transfer(MVK_device* self, std::uint32_t flags, void* buffer, std::size_t* count) {
  if (!(flags & (MVK_XFER_DEV_TO_MEM | MVK_XFER_MEM_TO_DEV | MVK_XFER_FILL))) return MVK_ST_BAD_ARGUMENT;
  auto* bytes = static_cast<std::uint8_t*>(buffer);
  const std::size_t wanted = *count;
  std::size_t moved = 0;
  if (flags & MVK_XFER_DEV_TO_MEM) {
    while (moved < wanted && has_byte(self)) bytes[moved++] = MVK_read32(self, kReceived);
  } else {
    for (; moved < wanted && has_room(self, flags & MVK_UART_XFER_WAIT); ++moved)
      MVK_write32(self, kTransmitted, bytes[flags & MVK_XFER_FILL ? 0 : moved]);
  }
  *count = moved;
  return MVK_ST_OK;
}

MVK_status _mvk_uart_drain(MVK_uart_device* self, std::int64_t timeout_us) {
  const Deadline deadline(timeout_us);
  if (_mvk_uart_has_fifo(self)) {
    if (!self->irq) return MVK_ST_NOT_SUPPORTED;
    empty_fifo(self, deadline);
  }
  // The same deadline covers both steps. empty_fifo reports no time-out itself; it shows here,
  // because the transmitter is then still busy.
  while (!(MVK_read32(self, _MVK_UART_STATUS) & _MVK_UART_TRANSMITTER_EMPTY))
    if (deadline.has_passed()) return MVK_ST_TIMED_OUT;
  return MVK_ST_OK;
}
