#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/kernel/MVK_mc.h"

// Memory of another processor, mapped and open to this one until it is released.
class HostBuffer {
 public:
  // The address must be a page's; the size is rounded up to pages. `flags` are MVK_mc_flags.
  VnxStatus map(std::uint64_t physical, std::uint64_t size, std::uint32_t flags = 0);
  void release(bool wrote);  // what was written is lost unless `wrote`. Nothing happens when nothing is mapped

  std::uint8_t* data() const { return data_; }  // null while nothing is mapped
  MVK_mc_cookie cookie() const { return cookie_; }

 private:
  std::uint8_t* data_ = nullptr;
  MVK_mc_cookie cookie_ = MVK_MC_INVALID_COOKIE;
};
