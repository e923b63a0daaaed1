/*
 * Passes records between this processor and a peer through a ring in shared memory. A control
 * block holds the capacity, version, read offset and write offset, and the area for records
 * follows it. A writer copies a record in, cleans it out of the cache and then stores the write
 * offset, which publishes it. The reader calls peek, uses the payload in place, and then pop,
 * which gives the space back. Offsets are loaded once into a local copy, and the copy is checked
 * and used.
 */
#include "sensfirm/Vnx/endpoint/IopRingBuffer.h"

#include <cstring>

#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

// The upper half is the format that loadHeader returns: 7 here, 6 for the older one.
constexpr std::uint32_t kVersion = 0x7'0006;
constexpr std::uint32_t kOlderVersion = 0x6'0006;
constexpr std::uint32_t kMark = 0x2051'5758;  // "XWQ "

IopRingItem makeItem(std::uint32_t format, std::uint32_t length, std::uint32_t tag, std::uint32_t argument) {
  // The older item ends with the mark instead of beginning with it, so its other fields lie one
  // word earlier.
  if (format == IopRingHeader::kOlderFormat) return {length, tag, argument, kMark};
  return {kMark, length, tag, argument};
}

// The check that an item fails which isn't where the peer says, or is empty.
int failedCheck(const IopReadStep& step, std::uint32_t capacity, std::uint32_t alignment) {
  // In 64 bits, so that the sum below can't wrap. With a capacity of 0x4000, an item of 0x40 bytes
  // at 0x3ff0 would end at 0x4030 and gives 773.
  const std::uint64_t size = IopItemSize(step.length, alignment);
  if (!step.length) return 765;
  if (size > capacity) return 766;
  return step.at + size > capacity ? 773 : 777;
}

[[noreturn]] void abortAt(int line) { MVK_panic("ringbuffer abort at %s:%d", "iop_ringbuffer", line); }

}  // namespace

void IopRingBuffer::invalidate(const void* address, std::size_t length) const { MVK_cache_invalidate(address, length); }

void IopRingBuffer::clean(const void* address, std::size_t length) const { MVK_cache_clean(address, length); }

bool IopRingBuffer::init(void* memory, std::uint32_t size, bool format, IopRingLayout layout) {
  layout_ = layout;
  // At least one byte must remain for the area, or capacity() would be zero or wrap. With an
  // alignment of 64 the offsets stand at 64 and 128 and the area begins at 192.
  if (size <= areaOffset()) return false;
  memory_ = static_cast<std::uint8_t*>(memory);
  size_ = size;
  invalidate(memory_, areaOffset());
  if (format) {
    std::memset(memory_, 0, size);
    const std::uint32_t words[] = {capacity(), layout.older ? kOlderVersion : kVersion};
    std::memcpy(memory_, words, sizeof words);
    clean(memory_, size);
  }
  read_ = load(readOffset());
  return true;
}

// Once, whatever the compiler thinks: the peer may change it before a second look.
std::uint32_t IopRingBuffer::load(std::uint32_t offset) const {
  return *reinterpret_cast<const volatile std::uint32_t*>(memory_ + offset);
}

void IopRingBuffer::store(std::uint32_t offset, std::uint32_t value) {
  *reinterpret_cast<volatile std::uint32_t*>(memory_ + offset) = value;
  clean(memory_ + offset, sizeof value);
}

IopRingBuffer::Header IopRingBuffer::loadHeader() const {
  invalidate(memory_, areaOffset());
  return {load(0), load(4) >> 16, load(readOffset()), load(writeOffset())};
}

// The line tells which side and which field failed: 553 to 555 for a writer, 734 to 736 for the
// reader.
void IopRingBuffer::check(const Header& header, int firstLine) const {
  if (!header.capacity || header.capacity > capacity()) abortAt(firstLine);
  if (header.read >= header.capacity) abortAt(firstLine + 1);
  if (header.write >= header.capacity) abortAt(firstLine + 2);
}

bool IopRingBuffer::write(std::uint32_t tag, std::uint32_t argument, VnxBuffers buffers) {
  const MVK_lock_guard guard(&lock_);
  if (!memory_ || buffers.size() > kMaxBuffers) return false;
  std::uint64_t length = 0;
  for (const VnxBuffer& buffer : buffers) length += buffer.length;

  const Header header = loadHeader();
  check(header, 553);
  const IopWriteStep step = IopNextWrite(header.capacity, header.read, header.write, length, layout_.alignment);
  if (!step.fits) return false;

  const IopRingItem item = makeItem(header.format, static_cast<std::uint32_t>(length), tag, argument);
  writeItem(step.at, item, buffers, IopItemSize(length, layout_.alignment));
  if (step.leavesHeader) writeItem(header.write, item, {}, sizeof item);
  // Must follow the cleaning of all items, since the peer may read them as soon as it sees this
  // offset.
  store(writeOffset(), step.next);
  // The peer may have read on meanwhile, so written() gets a fresh read offset and not the one
  // from the header.
  invalidate(memory_ + readOffset(), sizeof(std::uint32_t));
  written({header.write, step.next, load(readOffset()), argument});
  return true;
}

void IopRingBuffer::writeItem(std::uint32_t at, const IopRingItem& item, VnxBuffers buffers, std::uint64_t size) {
  std::uint8_t* const start = area() + at;
  std::uint8_t* to = start;
  std::memcpy(to, &item, sizeof item);
  to += sizeof item;
  for (const VnxBuffer& buffer : buffers) {
    if (buffer.length) std::memcpy(to, buffer.data, buffer.length);
    to += buffer.length;
  }
  // The rest up to the aligned size is zeroed, so no bytes of earlier records stay behind the
  // payload.
  std::memset(to, 0, start + size - to);
  clean(start, size);
}

IopRingItem IopRingBuffer::itemAt(std::uint32_t offset) const {
  const std::uint32_t at = areaOffset() + offset;
  invalidate(memory_ + at, sizeof(IopRingItem));
  return {load(at), load(at + 4), load(at + 8), load(at + 12)};
}

bool IopRingBuffer::peek(Record* record) {
  if (!memory_) return false;
  Header header = loadHeader();
  // The reader goes by its own offset, whatever the peer has put into memory.
  header.read = read_;
  check(header, 734);
  if (header.read == header.write) return false;

  const IopReadStep step = IopNextRead(
      header.capacity, header.read, header.write, header.format,
      [this](std::uint32_t offset) { return itemAt(offset); }, layout_.alignment);
  if (!step.found || !step.length) abortAt(failedCheck(step, header.capacity, layout_.alignment));

  // The item is loaded as four words whatever the format. In the older one the second word is the
  // tag, so it turns up in `length`.
  const bool older = header.format == IopRingHeader::kOlderFormat;
  const std::uint8_t* payload = area() + step.at + sizeof(IopRingItem);
  invalidate(payload, step.length);
  *record = {.payload = payload,
             .length = step.length,
             .tag = older ? step.item.length : step.item.argument,
             .argument = older ? step.item.argument : step.item.extra,
             .next = step.next};
  return true;
}

// The payload of the record may be overwritten from here on. Without this call, peek returns the
// same record again.
void IopRingBuffer::pop(const Record& record) {
  read_ = record.next;
  store(readOffset(), read_);
}

void IopRingBuffer::reset() {
  // Keeps out writers only: peek and pop don't take the lock, so the reader must be idle too.
  const MVK_lock_guard guard(&lock_);
  if (!memory_) return;
  invalidate(memory_, size_);
  std::memset(area(), 0, capacity());
  clean(area(), capacity());
  read_ = 0;
  store(readOffset(), 0);
  store(writeOffset(), 0);
}
