/*
 * Moves records through a ring in shared memory: a header with the offsets, then the area that
 * they refer to. IopNextRead and IopNextWrite choose the positions; the code here copies the data
 * and then moves the offset of its own side, readOffset in read() and writeOffset in write().
 */
#include "standins/senshost/SharedRing.h"

#include <cstring>

#include "interproc/IopRingFormat.h"

namespace senshost {

std::optional<SharedRing::Record> SharedRing::read() {
  auto* header = reinterpret_cast<IopRingHeader*>(memory_);
  const std::uint8_t* area = memory_ + sizeof *header;
  const IopReadStep step = IopNextRead(header->length, header->readOffset, header->writeOffset, header->version >> 16,
                                       [&](std::uint32_t offset) {
                                         IopRingItem item;
                                         std::memcpy(&item, area + offset, sizeof item);
                                         return item;
                                       });
  if (!step.found) return std::nullopt;
  const auto* payload = reinterpret_cast<const char*>(area + step.at + sizeof(IopRingItem));
  // The bytes are copied out before readOffset moves, because the writer may then reuse their
  // place.
  Record record{step.item.argument, step.item.extra, {payload, step.length}};
  header->readOffset = step.next;
  return record;
}

bool SharedRing::write(const Record& record) {
  auto* header = reinterpret_cast<IopRingHeader*>(memory_);
  std::uint8_t* area = memory_ + sizeof *header;
  const auto length = static_cast<std::uint32_t>(record.bytes.size());
  const IopWriteStep step = IopNextWrite(header->length, header->readOffset, header->writeOffset, length);
  if (!step.fits) return false;
  const IopRingItem item{0, length, record.key, record.argument};
  // If the step asks for it, the item's header is also left at the old write offset, besides the
  // one in front of the bytes.
  if (step.leavesHeader) std::memcpy(area + header->writeOffset, &item, sizeof item);
  std::memcpy(area + step.at, &item, sizeof item);
  std::memcpy(area + step.at + sizeof item, record.bytes.data(), length);
  // Moved last, so that the reader isn't pointed to a record that is still incomplete.
  header->writeOffset = step.next;
  return true;
}

}  // namespace senshost
