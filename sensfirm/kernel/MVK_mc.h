#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// Memory cookies: buffers shared with the host. Map or create once; bracket every use with begin and end; release once.
using MVK_mc_cookie = std::uintptr_t;
inline constexpr MVK_mc_cookie MVK_MC_INVALID_COOKIE = ~MVK_mc_cookie{0};

enum MVK_mc_flags : std::uint32_t {
  MVK_MC_CACHED = 1,         // out of reach between uses
  MVK_MC_CACHED_MAPPED = 2,  // always in reach
  MVK_MC_UNCACHED = 4,       // out of reach between uses
  MVK_MC_CODE = 8,
  MVK_MC_READ_ONLY = 0x100,
  MVK_MC_TRANSIENT = 0x200,  // ordinary memory only while the host is awake
};

MVK_status MVK_mc_map(std::uint64_t physical, std::size_t size, void** address, MVK_mc_cookie* cookie,
                      std::uint32_t flags);
MVK_status MVK_mc_create(void* address, std::size_t size, MVK_mc_cookie* cookie, std::uint32_t flags);
MVK_status MVK_mc_release(MVK_mc_cookie cookie);

MVK_status MVK_mc_begin_access(MVK_mc_cookie cookie);
MVK_status MVK_mc_end_access(MVK_mc_cookie cookie, bool wrote);  // what was written is lost unless `wrote`

// Parts of a buffer: before reading, and after writing. Offset and size are multiples of the cache line.
MVK_status MVK_mc_invalidate(MVK_mc_cookie cookie, std::size_t offset, std::size_t size);
MVK_status MVK_mc_flush(MVK_mc_cookie cookie, std::size_t offset, std::size_t size);

std::size_t MVK_mc_alignment();  // of buffers that the host maps

// While at least one transient use is open, transient buffers are ordinary memory although the host sleeps.
void MVK_mc_transient_begin();
void MVK_mc_transient_end();
