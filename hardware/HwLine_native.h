#pragma once

// False before the firmware's first call of Hw.h and during each. The machine acts then, and may call functions that it
// shares with the firmware.
extern bool HwFirmwareRuns;

void HwTakeInterrupts();  // those that are pending, if interrupts are open
