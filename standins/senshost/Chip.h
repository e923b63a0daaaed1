#pragma once

#include "standins/senshost/Buses.h"
#include "standins/senshost/Gpio.h"
#include "standins/senshost/Mailbox.h"
#include "standins/senshost/MemoryPower.h"
#include "standins/senshost/PowerManager.h"

namespace senshost {

// What surrounds the sensor processor, as far as it does more than keep a value.
struct Chip {
  explicit Chip(machine::Machine& machine) : owner(machine) {}

  machine::Machine& owner;
  InterruptController interrupts{owner};
  Mailbox mailbox{owner, interrupts};
  Gpio pins{owner, interrupts};
  Buses buses{owner, interrupts};
  PowerManager power{owner};
  MemoryPower memoryPower{owner};
};

}  // namespace senshost
