#pragma once

#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"

// An active object with numbered pins. Null unbinds.
class CFilter : public CIOObject {
 public:
  using CIOObject::CIOObject;
  int BindInput(std::uint64_t pin, CPipe* pipe) { return Bind(kBindInput, pin, inputs_, pipe); }
  int BindOutput(std::uint64_t pin, CPipe* pipe) { return Bind(kBindOutput, pin, outputs_, pipe); }
  int BindBufferPool(std::uint64_t index, CBufferPool* pool) { return Bind(kBindBufferPool, index, pools_, pool); }
};
