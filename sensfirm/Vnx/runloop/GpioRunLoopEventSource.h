#pragma once

#include <cstdint>

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

// Signalled by edges or levels of a pin.
struct GpioRunLoopEventSource : RunLoopEventSource {
  using Filter = bool (*)(void* context);  // in interrupt context; false: the edge doesn't count

  void setPin(std::uint16_t newPin);      // also clears filter and debounce time
  void setArgument(std::uint32_t value);  // which level triggers: 0 the low one
  void enable();
  void disable();  // the pin's interrupt; an edge that was seen is still served

  std::uint64_t lastEdge = 0;  // microseconds
  Filter filter = nullptr;
  void* filterContext = nullptr;
  std::uint32_t triggerMode = 0;  // the pin's configuration word
  std::uint32_t debounce = 0;     // microseconds
  std::uint16_t pin = 0;
  std::uint8_t tag = 0;
  bool oneShot = false;  // the first edge ends the interrupt until the next enable
  bool registered = false;

 private:
  static void edge(void* source);
};
