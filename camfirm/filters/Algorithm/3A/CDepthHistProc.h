#pragma once

#include "camfirm/bases/CAFilterBase.h"

// Evaluates the depth histograms of a time-of-flight sensor. No channel of this system has the filter.
// UNBUILT: the filter releases its inputs and produces nothing.
class CDepthHistProc : public CAFilterBase {
 public:
  CDepthHistProc(const char* name, CObject* parent, int priority) : CAFilterBase(name, parent, priority, 1, 1, 1) {
    constexpr std::uint64_t kStackBytes = 4096;
    Spawn(kStackBytes, 0, nullptr, true);
  }
};
