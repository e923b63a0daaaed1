#pragma once

#include <cstddef>
#include <cstdint>

// A ring of variable-length messages between two processors: one writer, one reader, no lock. Both images use it.
struct IopRingHeader {
  static constexpr std::uint32_t kVersion = 0x0007'0000;  // the upper half is the item format
  static constexpr std::uint32_t kFormat = 7;
  static constexpr std::uint32_t kOlderFormat = 6;

  std::uint32_t length;  // of the item area behind this header
  std::uint32_t version;
  std::uint8_t unused0[56];
  std::uint32_t readOffset;  // written by the reader only, on a cache line of its own
  std::uint8_t unused1[60];
  std::uint32_t writeOffset;  // written by the writer only, on a cache line of its own
  std::uint8_t unused2[60];
};
static_assert(sizeof(IopRingHeader) == 192 && offsetof(IopRingHeader, readOffset) == 64 &&
              offsetof(IopRingHeader, writeOffset) == 128);

struct IopRingItem {
  std::uint32_t tag;  // format 6: the payload's length
  std::uint32_t length;
  std::uint32_t argument;
  std::uint32_t unused;
};
static_assert(sizeof(IopRingItem) == 16);

inline constexpr std::uint32_t kIopItemAlignment = 64;

// What an item takes of the area; 64 bits, because lengths may come from the peer.
constexpr std::uint64_t IopItemSize(std::uint64_t payload) {
  return (payload + sizeof(IopRingItem) + kIopItemAlignment - 1) & ~std::uint64_t{kIopItemAlignment - 1};
}

// Where the next item of `payload` bytes goes, for an area of `length` bytes.
struct IopWriteStep {
  bool fits;
  std::uint32_t at;    // start of the item
  std::uint32_t next;  // the write offset afterwards
  bool leavesHeader;   // a copy of the item's header is left at the old write offset: the item moved to the start
};
constexpr IopWriteStep IopNextWrite(std::uint32_t length, std::uint32_t read, std::uint32_t write,
                                    std::uint64_t payload) {
  const std::uint64_t size = IopItemSize(payload);
  const std::uint64_t end = write + size;
  const auto next = static_cast<std::uint32_t>(end);
  if (read > write) return {end < read, write, next, false};
  if (end < length) return {true, write, next, false};
  if (end == length) return {read != 0, write, 0, false};
  return {size < read, 0, static_cast<std::uint32_t>(size), write + sizeof(IopRingItem) <= length};
}
