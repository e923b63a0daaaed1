#pragma once

// The processor's interrupt mask. It belongs to the running context: a kernel's port saves and restores it.
bool HwMaskInterrupts();  // tells whether interrupts were open
void HwOpenInterrupts();  // a pending interrupt is taken before this returns
bool HwInterruptsOpen();

// Native builds only: the kernel's port sets this to its interrupt entry. It is called with interrupts masked, as the
// processor would, when a register access, a wait or HwOpenInterrupts finds them open and the interrupt line raised;
// interrupts are open again when it returns.
extern void (*HwInterruptEntry)();
