#pragma once

#include <cstddef>

// For the ports of native firmware that goes on after its processor's power was off.

inline constexpr std::size_t kHwSuspendedBytes = 64;

// Keeps there what a function keeps for its caller, and returns 1. After HwResume the same call returns again, with 0.
// A port's own function ends with a jump here, so that both returns are its own.
extern "C" int HwSuspend(void* suspended);

// Call it on the stack where the firmware was suspended. Null if it wasn't: a process can't start it from scratch
// twice.
[[noreturn]] void HwResume(const void* suspended);
