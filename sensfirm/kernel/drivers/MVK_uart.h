#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_semaphore.h"

// Bytes move with MVK_dev_transfer, as many as the queues have or take at once.
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t baud)> MVK_UART_SET_BAUD{3};
inline constexpr std::uint32_t MVK_UART_XFER_WAIT = 0x8000;  // with MVK_XFER_MEM_TO_DEV: until all bytes are queued

// Callbacks have their context as the second argument and run in interrupt context. Null takes one away.
enum MVK_uart_function : std::uint32_t {
  MVK_UART_READ_STATUS = 11,  // these answer into a std::uint32_t, the second argument
  MVK_UART_RECEIVED = 39,
  MVK_UART_QUEUED = 40,

  MVK_UART_BAUD = 20,
  MVK_UART_STOP_BITS = 25,
  MVK_UART_FIFO = 37,
  MVK_UART_FLOW_CONTROL = 38,

  MVK_UART_RECEIVE_MODE = 23,  // 0 off
  MVK_UART_TRANSMIT_MODE = 24,
  MVK_UART_RECEIVE_TRIGGER = 27,  // an MVK_uart_trigger; 0 also switches the direction off
  MVK_UART_TRANSMIT_TRIGGER = 28,
  MVK_UART_TRANSMIT_LEVEL = 32,  // 0, 4, 8 or 12 bytes left; the previous level goes to the second argument
  MVK_UART_RECEIVE_LEVEL = 33,   // 4, 8, 12 or 16 bytes

  MVK_UART_SOURCE_3_CALLBACK = 34,  // bytes wait and no more come
  MVK_UART_SOURCE_4_CALLBACK = 21,  // the receive level is reached
  MVK_UART_TRANSMIT_CALLBACK = 22,  // the transmit level is reached
  MVK_UART_BREAK_CALLBACK = 31,
  MVK_UART_ERROR_CALLBACK = 35,  // an MVK_uart_error_handler

  MVK_UART_DRAIN = 36,  // waits until everything is sent; the argument points to a time-out in microseconds, 0 none

  // What these options do is the hardware's affair.
  MVK_UART_CONTROL_BIT_4 = 26,  // MVK_ST_NOT_READY while the last request is under way
  MVK_UART_CONTROL_BIT_5 = 29,
  MVK_UART_LINE_BIT_8 = 30,
};

// Of MVK_UART_RECEIVE_TRIGGER and MVK_UART_TRANSMIT_TRIGGER. Bits 4-5 or 6-7 have the level.
enum MVK_uart_trigger : std::uint32_t {
  MVK_UART_BY_DMA = 1,
  MVK_UART_DMA_OPTION = 2,
};

using MVK_uart_handler = void (*)(void* context);
using MVK_uart_error_handler = void (*)(void* context, std::uint32_t error);  // 1, 2 or 4

template <typename Handler>
struct MVK_uart_callback {
  Handler function;
  void* context;
};

struct MVK_uart_device : MVK_device {
  MVK_interrupt_id irq;  // 0 none
  std::uint32_t clock_hz;
  std::uint16_t oversampling;  // 0 the usual one
  std::uint32_t control_bit10;

  // The rest belongs to the driver.
  MVK_uart_callback<MVK_uart_handler> transmit{};
  MVK_uart_callback<MVK_uart_handler> source_4{};
  MVK_uart_callback<MVK_uart_handler> source_3{};
  MVK_uart_callback<MVK_uart_error_handler> error{};
  MVK_uart_callback<MVK_uart_handler> line_break{};
  std::uint32_t* saved_regs{};  // while suspended
  _mvk_semaphore drained{};
};
extern MVK_uart_device _mvk_uart_0;  // to the baseband processor
extern MVK_uart_device _mvk_uart_1;
extern MVK_uart_device _mvk_uart_2;  // to the touch controller
