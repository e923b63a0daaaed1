#pragma once

#include <cstdint>

namespace senshost {

// What a sequencer needs for a word on its bus, in the clock's ticks. It needs none unless computing takes time, too.
inline std::uint64_t busWordTicks = 0;

}  // namespace senshost
