#pragma once

#include <cstdint>

extern "C" {

extern std::uint64_t suspended;         // not 0: the next start goes on where suspend() was called
extern std::uint32_t bsp_restart_cntr;  // cold starts since the image was loaded

[[noreturn]] void reset();  // where the processor starts, also after its power was off
void low_level_init();      // the first C++ code, in either kind of start
void cstartup();            // a cold start from there: never returns
void cinitialize();         // clears the zero-filled data and makes the heap

// Keeps the registers and returns 1. When the processor starts again with `suspended` set, which that clears, the same
// call returns once more, with 0.
[[gnu::returns_twice]] int suspend();
}

void BSP_init();
void BSP_remap();  // exceptions go to the image's vectors

// 1 on the first call after a cold start, then 0.
int ffwFirstCheck();

bool IsOnStartUpStack(std::uintptr_t address);
