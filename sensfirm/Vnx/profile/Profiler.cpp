#include "sensfirm/Vnx/profile/Profiler.h"

// There is no profiler yet.

void Profiler::logEvent(Index, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                        std::uint32_t) {}

void Profiler::logData(Index, std::uint32_t, std::uint32_t, std::uint32_t, const void*, std::size_t) {}
