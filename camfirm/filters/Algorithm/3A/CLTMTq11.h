#pragma once

#include "camfirm/filters/Algorithm/3A/CLTM.h"

// Local tone mapping of generation 11. UNBUILT: the filter releases its inputs and produces nothing.
class CLTMTq11 : public CLTM {
 public:
  enum eInput : std::uint32_t { INPUT_STATISTICS, INPUT_ALGOCONTROL, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_RESULT, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  CLTMTq11(const char* name, CObject* parent, int priority);
};
