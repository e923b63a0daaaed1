#pragma once

#include "standins/senshost/Buses.h"
#include "standins/senshost/DmaShim.h"
#include "standins/senshost/Gpio.h"
#include "standins/senshost/Mailbox.h"
#include "standins/senshost/MemoryPower.h"
#include "standins/senshost/PowerManager.h"
#include "standins/senshost/Uart.h"

namespace senshost {

// What surrounds the sensor processor, as far as it does more than keep a value.
struct Chip {
  explicit Chip(machine::Machine& machine) : owner(machine) {}

  machine::Machine& owner;
  InterruptController interrupts{owner};
  Mailbox mailbox{owner, interrupts};
  Gpio pins{owner, interrupts};
  Buses buses{owner, interrupts};
  DmaShim dma{owner, interrupts};
  Uart basebandPort{owner, interrupts, 0x2'4AA0'0000, InterruptController::line(15), &dma.serial};
  Uart freePort{owner, interrupts, 0x2'4AA0'4000, InterruptController::line(16)};
  Uart touchPort{owner, interrupts, 0x2'4AA0'8000, InterruptController::line(17)};
  PowerManager power{owner};
  MemoryPower memoryPower{owner};
};

}  // namespace senshost
