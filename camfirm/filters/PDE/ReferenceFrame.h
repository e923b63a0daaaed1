#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// A reference frame's file holds a raw frame or a container with one LZ4 block, either perhaps behind an outer header.

inline constexpr std::uint32_t kRefOuterHeaderBytes = 512;

enum eRefDecodeError : std::int32_t {
  kRefTooShort = -1,
  kRefTooShortForOuterHeader = -2,
  kRefBadOuterHeader = -3,
  kRefNotAContainer = -4,
  kRefBadBlock = -5,
  kRefWrongSize = -6,
  kRefTooLarge = -7,
};

bool RefHasOuterHeader(std::span<const std::uint8_t> file);

// Returns the number of decoded bytes, or an eRefDecodeError. Nothing is accessed outside the two buffers.
std::int32_t DecodeLZ4(const std::uint8_t* src, std::uint32_t size, std::uint8_t* dst, std::int32_t capacity);

// Returns the number of decoded bytes, which stops at the capacity. A damaged block gives 0 or less.
std::int64_t lz4_decode(std::uint8_t* dst, std::size_t capacity, const std::uint8_t* src, std::size_t srcSize);
