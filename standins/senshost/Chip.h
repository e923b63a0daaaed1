/*
 * Puts the peripherals around one machine together. Members are built in the order of their
 * declaration and take references to earlier ones, so interrupts, power and dma must stay ahead of
 * those that use them. For the same reason a chip must not move once it is built.
 */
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
  PowerManager power{owner};
  Buses buses{owner, power, interrupts};
  DmaShim dma{owner, interrupts};
  // Of the three serial ports, only this one is given a DMA channel.
  Uart basebandPort{owner,      power,         PowerManager::kFirstSerialPort,
                    interrupts, 0x2'4AA0'0000, InterruptController::line(15),
                    &dma.serial};
  Uart freePort{owner,      power,         PowerManager::kSecondSerialPort,
                interrupts, 0x2'4AA0'4000, InterruptController::line(16)};
  Uart touchPort{owner,      power,         PowerManager::kThirdSerialPort,
                 interrupts, 0x2'4AA0'8000, InterruptController::line(17)};
  MemoryPower memoryPower{owner};
};

}  // namespace senshost
