#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_lock.h"

// The SPI controller. It moves no data by itself: the bus sequencer "spi0" does that.
struct MVK_spi_clocks {  // MVK_DEV_INIT takes others
  std::uint32_t clock_a_hz;
  std::uint32_t clock_b_hz;
  std::uint32_t timing_us;
};

struct MVK_spi_device : MVK_device {
  MVK_spi_clocks clocks;
  MVK_lock lock;
};
extern MVK_spi_device _mvk_spi;
