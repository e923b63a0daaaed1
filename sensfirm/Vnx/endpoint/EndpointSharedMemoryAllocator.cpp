#include "sensfirm/Vnx/endpoint/EndpointSharedMemoryAllocator.h"

#include "sensfirm/Vnx/util/Vnx_log.h"

std::uint8_t* EndpointSharedMemoryAllocator::carve(std::uint32_t size) {
  if (size > capacity_ - used_) Vnx_panic_assert("EndpointSharedMemoryAllocator", 29, size);
  std::uint8_t* const piece = memory_ + used_;
  used_ += size;
  return piece;
}
