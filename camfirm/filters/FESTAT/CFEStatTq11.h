#pragma once

#include "camfirm/filters/FESTAT/CFEStatTq6.h"

// The front-end statistics filter of one channel.
class CFEStatTq11 : public CFEStatTq6 {
 public:
  CFEStatTq11(const char* name, CObject* parent, int priority, std::uint64_t queueDepth, std::uint64_t channel);
};
