/*
 * Gives the parts of the UART driver their common register offsets and helpers. Setup, transfer
 * and interrupt handling change fields of the same registers through _mvk_uart_change, and
 * _mvk_uart_line_guard makes several steps look like one to the port's interrupt handler.
 */
#pragma once

#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/drivers/MVK_uart.h"

// What the files of the UART driver share.

inline constexpr std::uint64_t _MVK_UART_CONTROL = 0x04;
inline constexpr std::uint64_t _MVK_UART_FIFO_CONTROL = 0x08;
inline constexpr std::uint64_t _MVK_UART_STATUS = 0x10;
inline constexpr std::uint64_t _MVK_UART_DIVISOR = 0x28;
inline constexpr std::uint64_t _MVK_UART_ADJUSTMENTS[] = {0x34, 0x38};

inline constexpr std::uint32_t _MVK_UART_FIFO_ON = 1;
inline constexpr std::uint32_t _MVK_UART_TRANSMIT_LEVELS = 3u << 6;  // a quarter of the level
inline constexpr std::uint32_t _MVK_UART_TRANSMITTER_EMPTY = 1u << 2;

inline MVK_uart_device* _mvk_uart(MVK_device* device) { return static_cast<MVK_uart_device*>(device); }

// Clears mask, then sets value; a mask of 0 only adds bits. Interrupts stay masked between read
// and write, because rearm_source_3 changes the control register in interrupt context and one of
// two overlapping changes would be lost.
inline void _mvk_uart_change(const MVK_device* self, std::uint64_t offset, std::uint32_t mask, std::uint32_t value) {
  const MVK_interrupt_guard masked;
  MVK_write32(self, offset, (MVK_read32(self, offset) & ~mask) | value);
}

inline bool _mvk_uart_has_fifo(const MVK_device* self) {
  return MVK_read32(self, _MVK_UART_FIFO_CONTROL) & _MVK_UART_FIFO_ON;
}

// Masks the port's line for a while.
class _mvk_uart_line_guard {
 public:
  explicit _mvk_uart_line_guard(MVK_interrupt_id irq) : was_enabled(MVK_interrupt_disable(irq)), irq_(irq) {}
  ~_mvk_uart_line_guard() {
    // Guards can be nested: an inner one finds the line off and leaves it to the outer one.
    if (was_enabled) MVK_interrupt_enable(irq_);
  }
  _mvk_uart_line_guard(const _mvk_uart_line_guard&) = delete;
  _mvk_uart_line_guard& operator=(const _mvk_uart_line_guard&) = delete;

  const bool was_enabled;

 private:
  MVK_interrupt_id irq_;
};

void _mvk_uart_on_interrupt(void* device);
MVK_status _mvk_uart_set_callback(MVK_uart_device* self, std::uint32_t function, MVK_argument handler,
                                  MVK_argument context);

std::uint32_t _mvk_uart_received(const MVK_device* self);  // bytes that wait
std::uint32_t _mvk_uart_queued(const MVK_device* self);
MVK_status _mvk_uart_transfer(MVK_device* device, std::uint32_t flags, void* buffer, std::size_t* count);
MVK_status _mvk_uart_drain(MVK_uart_device* self, std::int64_t timeout_us);
