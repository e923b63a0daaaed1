#pragma once

#include <cstdint>

// The part of physical memory that the host shares. Addresses in messages are 32 bits wide and lie in it.
inline constexpr std::uint64_t kSharedBase = 0x0100'0000;
#ifdef SANITIZED
inline constexpr std::uint64_t kSharedSize =
    0x7b00'0000;  // The address sanitizer's own memory begins just below 2 GiB.
#else
inline constexpr std::uint64_t kSharedSize = 0x9f00'0000;
#endif

// What turns a shared address into its cached view. Natively there is one view.
#ifdef __aarch64__
inline constexpr std::uint64_t kCachedView = 0x1'0000'0000;
#else
inline constexpr std::uint64_t kCachedView = 0;
#endif

std::uint64_t BSP_SHARED_CACHED_VIRTUAL_VP(std::uint64_t address);  // the cached view of a shared address

// Whether a record that an outsider names lies in the window, whole.
constexpr bool InSharedWindow(std::uint64_t address, std::uint64_t length) {
  return address >= kSharedBase && length <= kSharedSize && address - kSharedBase <= kSharedSize - length;
}
