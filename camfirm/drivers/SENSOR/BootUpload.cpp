/*
 * Unpacks a boot sequence into register entries that share one heap buffer: Open checks the sizes
 * and allocates, and each SectionTake then writes the next section behind the entries already
 * there, so earlier lists stay valid.
 */
#include "camfirm/drivers/SENSOR/BootUpload.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace {

constexpr std::size_t kHeaderBytes = 32, kSizesOffset = 4, kRecordBytes = 3;

}  // namespace

BootUpload::~BootUpload() {
  if (entries_) _ffwFree(entries_);
}

bool BootUpload::Open(const void* sequence, std::uint32_t size, std::size_t spareEntries) {
  if (!sequence || size < kHeaderBytes) return false;
  const auto* bytes = static_cast<const std::uint8_t*>(sequence);
  std::memcpy(sectionBytes_, bytes + kSizesOffset, sizeof sectionBytes_);
  // Summed in 64 bits, as three sizes of 32 bits could wrap round and pass the check.
  std::uint64_t total = 0;
  for (const std::uint32_t section : sectionBytes_) total += section;
  if (total > size - kHeaderBytes) return false;

  // Dividing the sum never gives less than the sections need one by one: sizes of 4, 4 and 4 make
  // three records, with room for four.
  entries_ = static_cast<sSensorRegister*>(_ffwCalloc(total / kRecordBytes + spareEntries, sizeof *entries_));
  start_ = end_ = entries_;
  record_ = bytes + kHeaderBytes;
  return entries_ != nullptr;
}

// May be called at most three times after a successful Open, once for each size in the header.
void BootUpload::SectionTake() {
  start_ = end_;
  for (std::size_t left = sectionBytes_[section_++] / kRecordBytes; left > 0; --left, record_ += kRecordBytes)
    Append({static_cast<std::uint16_t>(record_[0] << 8 | record_[1]), record_[2]});
}
