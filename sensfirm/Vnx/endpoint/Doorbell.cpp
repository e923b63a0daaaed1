#include "sensfirm/Vnx/endpoint/Doorbell.h"

#include "sensfirm/kernel/MVK_register.h"

bool Doorbell::set(std::uint64_t address, std::uint32_t value) {
  if (address - page_ >= kPageBytes || address % sizeof value) return false;
  offset_ = static_cast<std::uint32_t>(address - page_);
  value_ = value;
  isSet_ = true;
  return true;
}

void Doorbell::ring() const {
  if (isSet_) MVK_write32(&device_, offset_, value_);
}
