#pragma once

#include "sensfirm/kernel/MVK_device.h"

// Settings of the wrapper around the processor. Suspend reads back what the registers have, resume writes it again.
struct MVK_wrapper_configuration_device : MVK_device {
  std::uint8_t value_a;  // one bit
  std::uint8_t value_b;
  std::uint8_t value_c;  // four bits
  bool option_400;
  bool skip_80c;
};
extern MVK_wrapper_configuration_device _mvk_wrapper_configuration;

enum MVK_wrapper_configuration_function : std::uint32_t {
  MVK_WRAPPER_SET_A = 20,  // set while the processor sleeps
  MVK_WRAPPER_SET_B = 21,
  MVK_WRAPPER_SET_C = 23,
};
