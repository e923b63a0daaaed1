#pragma once

#include "camfirm/filters/Algorithm/3A/CLSC.h"

// Lens shading that adapts to the statistics. UNBUILT: the filter releases its inputs and produces nothing.
class CLSC2 : public CLSC {
 public:
  enum eInput : std::uint32_t { INPUT_CAPTURE, INPUT_STATISTICS, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_RESULT, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  CLSC2(const char* name, CObject* parent, int priority);
};
