#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"

// FIFOs between memory and serial ports. A controller has the memory for them, in one or more pools for each direction;
// a channel is a part of a pool with a port at its end. Open a channel with the controller as argument. Bytes move with
// MVK_dev_transfer, as many as the FIFO has or takes.
enum MVK_shim_function : std::uint32_t {
  MVK_SHIM_SET_READY_CALLBACK = 20,  // with its context; each call of it needs a transfer before the next
  MVK_SHIM_CLEAR_READY_CALLBACK = 21,
  MVK_SHIM_SET_TIMEOUT_CALLBACK = 22,
  MVK_SHIM_CLEAR_TIMEOUT_CALLBACK = 23,
  MVK_SHIM_SET_THRESHOLD = 24,   // bytes
  MVK_SHIM_GET_FIFO_LEVEL = 25,  // into a std::uint32_t: bytes that can be moved
};

struct MVK_shim_channel;

enum MVK_shim_direction : std::uint32_t { MVK_SHIM_TX, MVK_SHIM_RX, _MVK_SHIM_DIRECTIONS };

struct MVK_shim_controller : MVK_device {
  std::uint32_t shim_id;
  std::uint32_t n_channels;
  std::uint32_t cpu_group;     // the group of interrupt registers that is this processor's
  std::uint32_t extra_groups;  // a bit for each that is cleared too
  MVK_interrupt_id irq_ready;
  MVK_interrupt_id irq_timeout;
  MVK_interrupt_id irq_unavailable;
  std::uint32_t pool_count;
  std::uint32_t* pools[_MVK_SHIM_DIRECTIONS];  // free bytes

  MVK_shim_channel** channels[_MVK_SHIM_DIRECTIONS]{};  // the driver's
};
extern MVK_shim_controller _mvk_shim;

struct MVK_shim_callback {
  void (*function)(void* context);
  void* context;
};

struct MVK_shim_channel : MVK_device {
  std::uint32_t index;
  std::uint32_t mode_hi;  // these two are the hardware's affair
  std::uint32_t mode_lo;
  std::uint32_t threshold;    // bytes, at first
  std::uint32_t timeout_raw;  // kept with a precision of four bits
  std::uint32_t fifo_bytes;
  std::uint32_t pool;
  MVK_shim_direction direction;
  MVK_shim_callback event{};  // at a reset, and when nobody listens any more

  // The rest belongs to the driver.
  MVK_shim_callback ready{};
  MVK_shim_callback timeout{};
  MVK_shim_controller* parent{};
  std::uint32_t cur_threshold{};
  std::uint32_t tmo_exp{};
  std::uint32_t tmo_mant{};
  std::uint32_t fifo_base_words{};
  std::uint32_t fifo_words{};
};
extern MVK_shim_channel _mvk_shim_serial_tx;  // of the first UART
extern MVK_shim_channel _mvk_shim_serial_rx;
extern MVK_shim_channel _mvk_shim_audio_rx;
extern MVK_shim_channel _mvk_shim_audio_tx;
