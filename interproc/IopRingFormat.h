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
  std::uint32_t extra;  // a second argument, of the sensor firmware only
};
static_assert(sizeof(IopRingItem) == 16);

// Of items, and of the header's offsets. Rings of the sensor firmware may have a smaller one.
inline constexpr std::uint32_t kIopItemAlignment = 64;

// What an item takes of the area; 64 bits, because lengths may come from the peer.
constexpr std::uint64_t IopItemSize(std::uint64_t payload, std::uint32_t alignment = kIopItemAlignment) {
  return (payload + sizeof(IopRingItem) + alignment - 1) & ~std::uint64_t{alignment - 1};
}

// Offsets that a peer can't have written in good faith never fit, and never lead to an item.
constexpr bool IopOffsetsValid(std::uint32_t length, std::uint32_t read, std::uint32_t write) {
  return read < length && write < length;
}

// Where the next item of `payload` bytes goes, for an area of `length` bytes.
struct IopWriteStep {
  bool fits;
  std::uint32_t at;    // start of the item
  std::uint32_t next;  // the write offset afterwards
  bool leavesHeader;   // a copy of the item's header is left at the old write offset: the item moved to the start
};
constexpr IopWriteStep IopNextWrite(std::uint32_t length, std::uint32_t read, std::uint32_t write,
                                    std::uint64_t payload, std::uint32_t alignment = kIopItemAlignment) {
  if (!IopOffsetsValid(length, read, write) || payload > length) return {};
  const std::uint64_t size = IopItemSize(payload, alignment);
  const std::uint64_t end = write + size;
  const auto next = static_cast<std::uint32_t>(end);
  if (read > write) return {end < read, write, next, false};
  if (end < length) return {true, write, next, false};
  if (end == length) return {read != 0, write, 0, false};
  return {size < read, 0, static_cast<std::uint32_t>(size), write + sizeof(IopRingItem) <= length};
}

// The oldest unread item.
struct IopReadStep {
  bool found;            // the rest may help to tell why not
  std::uint32_t at;      // start of the item
  std::uint32_t next;    // the read offset afterwards
  std::uint32_t length;  // of the payload
  IopRingItem item;
};
// `itemAt(offset)` reads the header of an item. What is found lies between the offsets, whatever the peer wrote there.
template <typename ItemAt>
constexpr IopReadStep IopNextRead(std::uint32_t length, std::uint32_t read, std::uint32_t write, std::uint32_t format,
                                  ItemAt itemAt, std::uint32_t alignment = kIopItemAlignment) {
  const auto find = [&](std::uint32_t at, std::uint32_t limit) -> IopReadStep {
    if (at + std::uint64_t{sizeof(IopRingItem)} > limit) return {};
    const IopRingItem item = itemAt(at);
    const std::uint32_t payload = format == IopRingHeader::kOlderFormat ? item.tag : item.length;
    const std::uint64_t end = at + IopItemSize(payload, alignment);
    return {end <= limit, at, end == length ? 0 : static_cast<std::uint32_t>(end), payload, item};
  };
  if (!IopOffsetsValid(length, read, write) || read == write) return {};
  if (read < write) return find(read, write);
  const IopReadStep step = find(read, length);
  return step.found ? step : find(0, write);  // the writer had no room before the end
}
