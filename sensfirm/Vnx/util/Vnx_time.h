#pragma once

#include <cstdint>

std::uint64_t Vnx_get_current_timestamp();  // microseconds

// The calling thread sleeps, the processor stays awake.
void Vnx_sleep_us(std::int64_t microseconds);
void Vnx_sleep_ms(std::int64_t milliseconds);

// Time stamps of the hub's timebase.
inline constexpr std::uint64_t VNX_TICKS_PER_US = 24;
constexpr std::uint64_t Vnx_ticks_to_us(std::uint64_t ticks) { return ticks / VNX_TICKS_PER_US; }
constexpr std::uint64_t Vnx_us_to_ticks(std::uint64_t microseconds) { return microseconds * VNX_TICKS_PER_US; }
