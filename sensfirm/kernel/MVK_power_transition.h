#pragma once

#include <cstdint>

// For the power thread. Changes the state of the system; from a sleep it returns into the state before. The host gets a
// report when asked. True: something needed the processor, and the idle sleep was given up.
bool MVK_power_transition(std::uint32_t state, bool report);

// Back below all other threads, unless the host's state changes again.
void _mvk_power_calm_down();
