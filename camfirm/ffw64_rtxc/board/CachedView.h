#pragma once

#include <cstdint>

// For shared memory that changes hands while this processor uses its cached view. It is named by its shared address.

// Comes before the first look at what others have written: an earlier content may still be in the cache.
void CachedViewForget(const void* memory, std::uint64_t length);
// Comes before the memory goes on: a line that was changed here could otherwise land in the next owner's data.
void CachedViewClean(const void* memory, std::uint64_t length);
