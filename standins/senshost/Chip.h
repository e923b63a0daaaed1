#pragma once

#include "standins/senshost/Gpio.h"
#include "standins/senshost/Mailbox.h"

namespace senshost {

// What surrounds the sensor processor, as far as it does more than keep a value.
struct Chip {
  explicit Chip(machine::Machine& machine)
      : interrupts(machine), mailbox(machine, interrupts), pins(machine, interrupts) {}

  InterruptController interrupts;
  Mailbox mailbox;
  Gpio pins;
};

}  // namespace senshost
