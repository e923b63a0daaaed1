#pragma once

#include "sensfirm/kernel/MVK_device.h"

// Control functions of a DMA shim channel; bytes move with MVK_dev_transfer.
enum MVK_shim_function : std::uint32_t {
  MVK_SHIM_SET_READY_CALLBACK = 20,
  MVK_SHIM_CLEAR_READY_CALLBACK = 21,
  MVK_SHIM_SET_TIMEOUT_CALLBACK = 22,
  MVK_SHIM_CLEAR_TIMEOUT_CALLBACK = 23,
  MVK_SHIM_SET_THRESHOLD = 24,
  MVK_SHIM_GET_FIFO_LEVEL = 25,
};
