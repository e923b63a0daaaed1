#pragma once

// Waits for an interrupt in the way that saves most on this core. True when it lost its registers and got them back.
bool _mvk_idle_wait();
