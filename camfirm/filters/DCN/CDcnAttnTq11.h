#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eDcnInput : std::uint32_t { CDCNPROC_INPUT_0, CDCNPROC_INPUT_1 };
enum eDcnOutput : std::uint32_t { CDCNPROC_OUTPUT_0, CDCNPROC_OUTPUT_1 };

// Tells with the attention network whether a face looks at the IR camera.
// UNBUILT: the filter releases its inputs and produces nothing.
class CDcnAttnTq11 : public CMultiFilter {
 public:
  CDcnAttnTq11(const char* name, CObject* parent, int priority, std::uint32_t queueDepth, std::uint64_t channels);

  static constexpr std::uint32_t kPropertyDepthOutput = 0x1908;
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
};
