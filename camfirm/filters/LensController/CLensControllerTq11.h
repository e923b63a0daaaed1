#pragma once

#include <cstdint>

#include "camfirm/filters/LensController/CLensController.h"

// The lens controller of generation 11.
// UNBUILT: the filter releases its inputs and produces nothing.
class CLensControllerTq11 : public CLensController {
 public:
  CLensControllerTq11(const char* name, CObject* parent, int priority, std::uint32_t reserved, std::uint64_t channels);
};
