#pragma once

// Native builds only: called after every register access and wait while the interrupt line is raised. The kernel's port
// sets it, and takes the interrupt there and then if interrupts are open.
extern void (*HwInterruptHook)();
void HwCheckInterrupt();  // for the port to call when it opens interrupts
