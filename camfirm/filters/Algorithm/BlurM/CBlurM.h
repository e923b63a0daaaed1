#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CFilter.h"

enum eBlurMPin : std::uint32_t { BLURM_INPUT_PIN_FRAME = 0, BLURM_OUTPUT_PIN_CAF = 0 };

// Measures the sharpness of one channel's frames for the focus filter.
// UNBUILT: the filter releases its inputs and produces nothing.
class CBlurM : public CFilter {
 public:
  CBlurM(const char* name, CObject* parent, int priority, std::uint64_t channel);
};
