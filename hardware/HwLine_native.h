#pragma once

void HwTakeInterrupts();  // those that are pending, if interrupts are open
