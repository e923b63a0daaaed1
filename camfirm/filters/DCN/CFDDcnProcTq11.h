#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eFDDcnInput : std::uint32_t { CFDDCNPROC_INPUT_FRAME, CFDDCNPROC_INPUT_DEPTH };
enum eFDDcnOutput : std::uint32_t { CFDDCNPROC_OUTPUT_FRAME, CFDDCNPROC_OUTPUT_FRAME_D };

// Finds faces in the IR camera's frames with the face-detection network.
// UNBUILT: the filter releases its inputs and produces nothing.
class CFDDcnProcTq11 : public CMultiFilter {
 public:
  CFDDcnProcTq11(const char* name, CObject* parent, int priority, std::uint32_t queueDepth, std::uint64_t channels);

  static constexpr std::uint32_t kPropertyDepthOutput = 0x1808;
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
};
