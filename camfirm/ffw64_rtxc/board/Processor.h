#pragma once

#include "hardware/HwInterrupt.h"

// Interrupts of the running context. Disable answers 1 when they were enabled before.
inline int ArmDisableInterrupts() { return HwMaskInterrupts(); }
inline void ArmEnableInterrupts() { HwOpenInterrupts(); }
inline int ArmGetInterruptState() { return HwInterruptsOpen(); }

// Interrupts stay masked while this lives.
class CInterruptLock {
 public:
  CInterruptLock() : wereEnabled_(ArmDisableInterrupts()) {}
  ~CInterruptLock() {
    if (wereEnabled_) ArmEnableInterrupts();
  }
  CInterruptLock(const CInterruptLock&) = delete;
  CInterruptLock& operator=(const CInterruptLock&) = delete;

 private:
  int wereEnabled_;
};
