#pragma once

#include <cstdint>

#include "camfirm/common/misc/SysUtil.h"

// Conversions of the full 64-bit time code. Microseconds have the type that "%llu" prints.

inline constexpr std::uint64_t kIcTicksPerUs = 6;

constexpr unsigned long long IcMicroseconds(std::uint64_t timeCode) { return timeCode / kIcTicksPerUs; }
constexpr double IcSeconds(std::uint64_t timeCode) { return static_cast<double>(timeCode) / (kIcTicksPerUs * 1e6); }
inline unsigned long long IcNowUs() { return IcMicroseconds(IspTimeCodeGet()); }
constexpr unsigned long long IcPrintable(std::uint64_t value) { return value; }
