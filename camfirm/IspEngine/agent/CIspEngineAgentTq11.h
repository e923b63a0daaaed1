#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eEngineAgentInput : std::uint32_t {
  CISPENGINEAGENT_INPUT_STRIP,
  CISPENGINEAGENT_INPUT_VISION,
  kEngineAgentInputs
};
enum eEngineAgentOutput : std::uint32_t { CISPENGINEAGENT_OUTPUT_FRAME, kEngineAgentOutputs = 3 };

// Runs the host's memory-to-memory requests on the engine.
// UNBUILT: the filter releases its inputs and produces nothing.
class CIspEngineAgentTq11 : public CMultiFilter {
 public:
  CIspEngineAgentTq11(const char* name, CObject* parent, int priority, std::uint32_t queueDepth,
                      std::uint64_t channels);
};
