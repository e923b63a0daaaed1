#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/filters/PDAF/Sensor.h"

// Phase-detection focus.
// UNBUILT: the filter releases its inputs and produces nothing.
class CPDAF : public CMultiFilter {
 public:
  CPDAF(const char* name, CObject* parent, int priority, std::uint64_t channels);

  enum eInput : std::uint32_t { INPUT_PIXELS, kInputs = 3 };
  enum eOutput : std::uint32_t { OUTPUT_FOCUS, OUTPUT_SPARE, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  virtual int configure(std::uint64_t channel, const PDAF::Sensor& sensor);
  int setDebug(std::uint64_t channel, std::uint32_t mask, bool set);
  void rpcSetupChanged();
};
