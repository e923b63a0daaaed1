#pragma once

#include <cstddef>
#include <cstdint>

// The crash record's section about threads.
inline constexpr std::uint32_t _MVK_THREAD_DUMP_VERSION = 0x300;
std::size_t _mvk_thread_dump(void* context, void* destination, std::size_t room);
