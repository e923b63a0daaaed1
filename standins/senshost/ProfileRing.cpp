/*
 * Lays out a ring in shared memory and takes out what the firmware has written since the last
 * read. The header holds the read offset at 0, the write offset at 64 and the area's size at 128,
 * and the records follow it.
 */
#include "standins/senshost/ProfileRing.h"

#include "standins/senshost/HostMemory.h"

namespace senshost {
namespace {

constexpr std::uint32_t kHeaderBytes = 192;
constexpr std::uint32_t kWriteOffset = 64;

}  // namespace

ProfileRing::ProfileRing(machine::SharedMemory& memory, std::uint32_t records)
    : memory_(memory), areaBytes_(records * sizeof(Record)), address_(memory.allocate(size(), HostMemory::kPageBytes)) {
  setAreaBytes(areaBytes_);
}

std::uint32_t ProfileRing::size() const { return kHeaderBytes + areaBytes_; }

std::vector<ProfileRing::Record> ProfileRing::read() {
  std::vector<Record> records;
  // The write offset is fetched each time round, so records that arrive meanwhile are taken too.
  // It has to be a multiple of 48 inside the area, or the two never meet.
  while (readOffset_ != word(kWriteOffset)) {
    records.push_back(*memory_.at<Record>(address_ + kHeaderBytes + readOffset_));
    // With four records the area has 192 bytes, so offset 144 is followed by 0.
    readOffset_ = (readOffset_ + sizeof(Record)) % areaBytes_;
  }
  // Published only after the records are copied, since it tells the firmware that their places are
  // free.
  setReadOffset(readOffset_);
  return records;
}

}  // namespace senshost
