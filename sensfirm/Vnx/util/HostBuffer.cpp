/*
 * Maps another processor's memory in two steps, mapping and then opening access, which release()
 * undoes in reverse.
 */
#include "sensfirm/Vnx/util/HostBuffer.h"

namespace {
constexpr std::uint64_t kPageBytes = 4096;
}

VnxStatus HostBuffer::map(std::uint64_t physical, std::uint64_t size, std::uint32_t flags) {
  // 5000 bytes become 8192, and 4096 stay 4096.
  const std::uint64_t pages = (size + kPageBytes - 1) & ~(kPageBytes - 1);
  void* address = nullptr;
  MVK_mc_cookie cookie = MVK_MC_INVALID_COOKIE;
  if (MVK_mc_map(physical, pages, &address, &cookie, flags) != MVK_ST_OK) return VNX_ST_UNMAPPABLE;
  if (MVK_mc_begin_access(cookie) != MVK_ST_OK) {
    MVK_mc_release(cookie);
    return VNX_ST_NO_MEMORY;
  }
  // Set only after both steps succeed, so release() does nothing after a failed map().
  data_ = static_cast<std::uint8_t*>(address);
  cookie_ = cookie;
  return VNX_ST_OK;
}

void HostBuffer::release(bool wrote) {
  if (!data_) return;
  MVK_mc_end_access(cookie_, wrote);
  MVK_mc_release(cookie_);
  *this = {};
}
