#include "camfirm/ffw64_rtxc/board/Cache.h"

// The host's side runs in the same process and sees every byte as it is.
void* WriteBackDataCacheRange(const void* address, std::uint64_t) { return const_cast<void*>(address); }
void* WriteBackInvalidateDataCacheRange(const void* address, std::uint64_t) { return const_cast<void*>(address); }
void* InvalidateDataCacheRange(const void* address, std::uint64_t) { return const_cast<void*>(address); }
