/*
 * Unpacks the LZ4 block of a reference frame into the caller's buffer. DecodeLZ4 checks the
 * headers in front of the block and passes the rest to lz4_decode, which runs two phases over one
 * shared pair of positions. The fast phase copies in wide strides and stops at the first sequence
 * that comes too near the end of either buffer. The safe phase goes on from there with exact
 * bounds. Buffers too small for this split go to the LZ4 library.
 */
#include "camfirm/filters/PDE/ReferenceFrame.h"

#include <lz4.h>

#include <algorithm>
#include <cstring>

namespace {

using Byte = std::uint8_t;

struct ContainerHeader {
  static constexpr std::uint32_t kMagic = 0x765a7249;
  std::uint32_t magic;
  std::uint32_t version;
  std::uint32_t decompressedSize;
  std::uint32_t compressedSize;
  std::uint8_t reserved[48];
};

constexpr std::ptrdiff_t kLongLength = 15;  // A nibble that further bytes add to.
constexpr std::ptrdiff_t kMatchMin = 4;
constexpr std::size_t kMargin = 128;  // The fast phase stays so far from both ends, since its copies overshoot.

// Returns false if the input ends first.
bool LengthExtend(std::ptrdiff_t& length, const Byte*& src, const Byte* end) {
  // The first byte below 255 ends the length: a nibble of 15 followed by 255 and 10 gives 280. A
  // smaller nibble reads nothing.
  if (length != kLongLength) return true;
  do {
    if (src >= end) return false;
    length += *src;
  } while (*src++ == 255);
  return true;
}

// Writes whole units, so up to unit - 1 bytes past `length` are overwritten as well. Where the
// ranges overlap, `from` must lie at least one unit before `to`, because memcpy does not allow
// overlap.
template <std::ptrdiff_t unit>
void WideCopy(Byte* to, const Byte* from, std::ptrdiff_t length) {
  for (std::ptrdiff_t done = 0; done < length; done += unit) std::memcpy(to + done, from + done, unit);
}

// A match that overlaps itself within one unit repeats a pattern, which is stored in steps of whole periods.
void MatchCopy(Byte* to, std::ptrdiff_t offset, std::ptrdiff_t length) {
  if (offset >= 32) return WideCopy<32>(to, to - offset, length);
  if (offset >= 16) return WideCopy<16>(to, to - offset, length);
  // Each store starts with the pattern's first byte, so a step must be a multiple of the offset.
  // Offset 3 stores 32 bytes but advances by 30, ten periods, and the next store rewrites the last
  // two with equal values.
  constexpr Byte kSteps[] = {0, 32, 32, 30, 16, 30, 30, 28, 16, 27, 30, 22, 24, 26, 28, 30};
  Byte pattern[32];
  for (std::ptrdiff_t k = 0; k < 32; ++k) pattern[k] = k < offset ? to[k - offset] : pattern[k - offset];
  for (std::ptrdiff_t done = 0; done < length; done += kSteps[offset]) std::memcpy(to + done, pattern, sizeof pattern);
}

// Leaves both positions at the first sequence that it has not decoded. Returns -1 for an invalid offset.
int lz4_decode_fast(Byte*& dstPos, const Byte* dstBegin, const Byte* dstLimit, const Byte*& srcPos,
                    const Byte* srcLimit) {
  while (srcPos < srcLimit && dstPos < dstLimit) {
    const Byte* src = srcPos + 1;
    std::ptrdiff_t literals = *srcPos >> 4, match = *srcPos & 15;
    // Neither position has moved yet, so after a return of 0 the safe phase decodes this sequence
    // again from its first byte.
    if (!LengthExtend(literals, src, srcLimit)) return 0;
    if (literals < kLongLength) {
      std::memcpy(dstPos, src, 16);
    } else {
      if (literals >= srcLimit - src || literals >= dstLimit - dstPos) return 0;
      WideCopy<32>(dstPos, src, literals);
    }
    Byte* dst = dstPos + literals;
    src += literals + 2;
    const std::ptrdiff_t offset = src[-2] | src[-1] << 8;
    if (offset == 0 || offset > dst - dstBegin) return -1;
    if (!LengthExtend(match, src, srcLimit)) return 0;
    match += kMatchMin;
    // Short matches need no check: literals end at most 13 bytes past dstLimit, and up to 16 bytes
    // take a single store of at most 32, which stays within 45 of the 128 bytes of margin.
    if (match > 16 && match >= dstLimit - dst) return 0;
    MatchCopy(dst, offset, match);
    dstPos = dst + match;
    srcPos = src;
  }
  return 0;
}

// Returns the number of bytes that it wrote, or 0 for a damaged block.
std::ptrdiff_t lz4_decode_safe(Byte*& dstPos, const Byte* dstBegin, const Byte* dstEnd, const Byte*& srcPos,
                               const Byte* srcEnd) {
  Byte* const start = dstPos;
  Byte* dst = start;
  for (const Byte* src = srcPos; src < srcEnd;) {
    dstPos = dst;
    srcPos = src++;
    std::ptrdiff_t literals = *srcPos >> 4, match = *srcPos & 15;
    if (!LengthExtend(literals, src, srcEnd) || literals > srcEnd - src) return 0;
    const bool literalsFit = literals <= dstEnd - dst;
    dst = std::copy_n(src, std::min(literals, dstEnd - dst), dst);
    src += literals;
    // A full output ends the decoding with the bytes that fit. Otherwise the block ends after
    // literals, since its last sequence has no match.
    if (!literalsFit || src == srcEnd) break;

    if (srcEnd - src < 2) return 0;
    const std::ptrdiff_t offset = src[0] | src[1] << 8;
    src += 2;
    if (offset == 0 || offset > dst - dstBegin || !LengthExtend(match, src, srcEnd)) return 0;
    // Goes byte by byte because a match may read what it has just written: offset 1 repeats the
    // last byte.
    for (match += kMatchMin; match > 0 && dst < dstEnd; --match, ++dst) *dst = dst[-offset];
    if (match > 0) break;
  }
  return dst - start;
}

}  // namespace

std::int64_t lz4_decode(Byte* dst, std::size_t capacity, const Byte* src, std::size_t srcSize) {
  if (capacity < 2 * kMargin || srcSize < 2 * kMargin)
    return LZ4_decompress_safe(reinterpret_cast<const char*>(src), reinterpret_cast<char*>(dst),
                               static_cast<int>(srcSize), static_cast<int>(capacity));
  Byte* dstPos = dst;
  const Byte* srcPos = src;
  if (lz4_decode_fast(dstPos, dst, dst + capacity - kMargin, srcPos, src + srcSize - kMargin) < 0) return 0;
  const std::ptrdiff_t fast = dstPos - dst;
  const std::ptrdiff_t rest = lz4_decode_safe(dstPos, dst, dst + capacity, srcPos, src + srcSize);
  return rest ? fast + rest : 0;
}

bool RefHasOuterHeader(std::span<const Byte> file) {
  return file.size() >= 8 && std::memcmp(file.data(), "RefFrame", 8) == 0;
}

std::int32_t DecodeLZ4(const Byte* src, std::uint32_t size, Byte* dst, std::int32_t capacity) {
  ContainerHeader header;
  std::span file(src, size);
  if (size < sizeof header) return kRefTooShort;
  if (RefHasOuterHeader(file)) {
    if (size < kRefOuterHeaderBytes + sizeof header) return kRefTooShortForOuterHeader;
    if (std::ranges::count(file.subspan(8, 8), 0) != 8) return kRefBadOuterHeader;
    file = file.subspan(kRefOuterHeaderBytes);
  }
  std::memcpy(&header, file.data(), sizeof header);
  file = file.subspan(sizeof header);
  // The block must fill the rest of the file exactly, so `size` may not include anything that
  // follows it.
  if (header.magic != ContainerHeader::kMagic || header.version != 1 || header.compressedSize != file.size())
    return kRefNotAContainer;
  if (capacity < 0 || static_cast<std::int32_t>(header.decompressedSize) > capacity) return kRefTooLarge;
  const std::int64_t decoded = lz4_decode(dst, capacity, file.data(), file.size());
  // Negative values come only from the library. The two phases report damage as 0, which then
  // fails the comparison with the header's size if that is not 0.
  if (decoded < 0) return kRefBadBlock;
  return decoded == header.decompressedSize ? static_cast<std::int32_t>(decoded) : kRefWrongSize;
}
