#include "hardware/HwInterrupt.h"

#include <utility>

#include "hardware/HwLine_native.h"
#include "standins/machine/Machine.h"

void (*HwInterruptEntry)() = nullptr;

namespace {
bool open = false;  // as after reset
}

bool HwInterruptsOpen() { return open; }

bool HwMaskInterrupts() { return std::exchange(open, false); }

void HwOpenInterrupts() {
  open = true;
  HwTakeInterrupts();
}

void HwTakeInterrupts() {
  while (open && HwInterruptEntry && machine::Machine::current().interruptLine()) {
    open = false;
    HwInterruptEntry();
    open = true;
  }
}
