#pragma once

#include <cstdint>

// The register block around the processor, whose parts several devices share.
inline constexpr std::uint64_t MVK_WRAPPER = 0x2'4A40'0000;
inline constexpr std::uint64_t MVK_WRAPPER_SIZE = 0x60000;
inline constexpr std::uint64_t MVK_WRAPPER_MAILBOX = MVK_WRAPPER + 0x4000;
inline constexpr std::uint64_t MVK_WRAPPER_HOST_MAILBOX = MVK_WRAPPER + 0x8000;  // the same mailbox as the host sees it
