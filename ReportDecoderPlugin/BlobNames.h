#pragma once

#include <cstddef>

inline constexpr std::size_t kBlobs = 10;

// Exported for the host, which looks it up with and without the underscore.
extern "C" [[gnu::visibility("default")]] const char* const blob_names[kBlobs];
