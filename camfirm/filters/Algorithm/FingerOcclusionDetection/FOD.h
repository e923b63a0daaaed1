#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eFODPin : std::uint32_t { FOD_INPUT_STATISTICS = 0, FOD_OUTPUT_RESULT = 0 };

// Detects a finger in front of the lens.
// UNBUILT: the filter releases its inputs and produces nothing.
class FOD : public CMultiFilter {
 public:
  FOD(const char* name, CObject* parent, int priority, std::uint64_t channels);
};
