#pragma once

#include <cstdint>

extern "C" {

extern std::uint32_t bsp_restart_cntr;  // cold starts since the image was loaded

void cstartup();     // sets up what C++ needs and runs main
void cinitialize();  // clears the zero-filled data and makes the heap
}

// 1 on the first call after a cold start, then 0.
int ffwFirstCheck();
