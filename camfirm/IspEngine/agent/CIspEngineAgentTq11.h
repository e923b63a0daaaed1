#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eEngineAgentInput : std::uint32_t {
  CISPENGINEAGENT_INPUT_STRIP,
  CISPENGINEAGENT_INPUT_VISION,
  kEngineAgentInputs
};
enum eEngineAgentOutput : std::uint32_t { CISPENGINEAGENT_OUTPUT_FRAME, kEngineAgentOutputs = 3 };

struct sCIspCmdChGeneralProcessCompressConfig {
  std::uint8_t bytes[4116];
};

// Runs the host's memory-to-memory requests on the engine.
// UNBUILT: the filter releases its inputs and produces nothing.
class CIspEngineAgentTq11 : public CMultiFilter {
 public:
  CIspEngineAgentTq11(const char* name, CObject* parent, int priority, std::uint32_t queueDepth,
                      std::uint64_t channels);

  int StripProcessingFrameCntGet(std::uint32_t* count);  // the requests that it has finished
  int StripProcessingCompressConfigSet(const sCIspCmdChGeneralProcessCompressConfig* config);
};
