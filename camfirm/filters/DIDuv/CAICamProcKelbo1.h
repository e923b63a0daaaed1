#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eDIDuvPin : std::uint32_t {
  CBEFDPROCESSORTq11_INPUT_0 = 0,
  CBEFDPROCESSORTq11_OUTPUT_0 = 0,
  CBEFDPROCESSORTq11_POOL_0 = 0
};

// Detects and tracks faces in the image pyramid with the DIDuv networks.
// UNBUILT: the filter releases its inputs and produces nothing.
class CAICamProcKelbo1 : public CMultiFilter {
 public:
  CAICamProcKelbo1(const char* name, CObject* parent, int priority, std::uint32_t identifier, std::uint64_t channels);

  std::uint32_t MetaDataSize() const;  // bytes of one result
};
