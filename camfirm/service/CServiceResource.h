#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The services keep their tables for this many camera channels.
inline constexpr std::uint32_t kServiceChannels = 4;

// A recursive kernel resource, taken from the resource pool for the owner's lifetime. Lock it with CResourceLock.
class CServiceResource {
 public:
  CServiceResource();
  ~CServiceResource();
  CServiceResource(const CServiceResource&) = delete;
  CServiceResource& operator=(const CServiceResource&) = delete;

  operator ResourceId() const { return resource_; }

 private:
  ResourceId resource_;
};
