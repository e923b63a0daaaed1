#pragma once

#include <utility>

#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformISRManager.h"
#include "standins/camhost/Chip.h"
#include "tests/camfirm/KernelTest.h"

// The chip's interrupts, served by the firmware's manager, beside those that a kernel test raises itself.
class InterruptTest : public KernelTest {
 protected:
  InterruptTest() { own_ = std::exchange(rtxc::interruptHandler, takeAll); }

  void raise(unsigned interrupt) {
    chip.interrupt(interrupt);
    HwOpenInterrupts();
  }

  camhost::Chip chip{machine};
  CPlatformISRManager manager{"ISRManager", nullptr};

 private:
  static std::uint64_t* takeAll(std::uint64_t* frame) { return irqc(own_(frame)); }
  inline static std::uint64_t* (*own_)(std::uint64_t*) = nullptr;
};
