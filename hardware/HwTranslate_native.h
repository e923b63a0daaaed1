#pragma once

#include <cstdint>

// For a firmware that maps its register windows: gives the physical address of what it passes to Hw.h. Null until then.
extern std::uint64_t (*HwTranslate)(std::uint64_t address);
