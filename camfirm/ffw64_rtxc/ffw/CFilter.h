#pragma once

#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"

class CFilter : public CIOObject {
 public:
  using CIOObject::CIOObject;
  int BindInput(std::uint64_t pin, CPipe* pipe);
  int BindOutput(std::uint64_t pin, CPipe* pipe);
  int BindBufferPool(std::uint64_t index, CBufferPool* pool);
};
