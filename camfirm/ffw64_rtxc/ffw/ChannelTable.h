#pragma once

#include <cstdint>

// The table of host channels: a descriptor for each, then their rings, in memory that the host lends.

// The bytes that it takes, wherever the memory begins.
std::uint64_t ChannelTableSizeGet(std::uint64_t* channels);

// Writes the descriptors into the memory, from its first aligned address on, and returns that. The table must lie below
// 4 GiB.
void* ChannelTableCreate(void* memory);

// A channel's type as its other end sees it.
std::uint32_t TypeAdjust(bool peerView, std::uint32_t type);
