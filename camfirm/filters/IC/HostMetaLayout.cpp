#include "camfirm/filters/IC/HostMetaLayout.h"

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace {

constexpr std::uint32_t kSectionAlignment = 4;
constexpr std::uint32_t kSections = HostMetaLayout::kSections;

// A record's directory with only the offsets that point behind the directory and into the record.
class StoredDirectory {
 public:
  StoredDirectory(const sCIspMetaDataShared& header, std::size_t size) : size_(size) {
    const std::uint32_t count = std::min(header.sectionCount, kSections);
    const std::size_t end = offsetof(sCIspMetaDataShared, offsets) + count * sizeof(std::uint32_t);
    for (std::uint32_t i = 0; i < count; ++i) {
      const std::uint32_t offset = header.offsets[i];
      if (offset >= end && offset < size) offsets_[i] = offset;
    }
  }

  std::uint32_t Offset(std::uint32_t index) const { return offsets_[index]; }

  // A section reaches to the start of the next one, or to the end of the record.
  std::size_t Length(std::uint32_t index) const {
    if (offsets_[index] == 0) return 0;
    std::size_t end = size_;
    for (std::uint32_t offset : offsets_)
      if (offset > offsets_[index]) end = std::min<std::size_t>(end, offset);
    return end - offsets_[index];
  }

 private:
  std::uint32_t offsets_[kSections] = {};
  std::size_t size_;
};

bool Fits(const HostMetaLayout::Section& section, std::size_t capacity) {
  return section.offset != 0 && std::size_t{section.offset} + section.size <= capacity;
}

}  // namespace

void HostMetaLayout::Reset(std::uint32_t statisticsSize) {
  for (std::uint32_t i = 0; i < kSections; ++i)
    sections[i] = {.enabled = i < kHostMetaStatistics, .size = kHostMetaSectionSizes[i]};
  sections[kHostMetaStatistics].size = statisticsSize;
}

void HostMetaLayout::Place(std::size_t capacity) {
  recordSize = sizeof(sCIspMetaDataShared);
  for (Section& section : sections) {
    section.offset = 0;
    if (!section.enabled) continue;
    section.size = RoundUp(section.size, kSectionAlignment);
    if (std::size_t{recordSize} + section.size > capacity) continue;
    section.offset = recordSize;
    recordSize += section.size;
  }
}

void HostMetaLayout::Toggle(std::uint32_t index) {
  if (index >= kSections) return;
  sections[index].enabled = !sections[index].enabled;
  Place();
}

void HostMetaLayout::DirectoryWrite(HostMetaData record) const {
  if (!record) return;
  record.Header()->sectionCount = kSections;
  for (std::uint32_t i = 0; i < kSections; ++i)
    record.Header()->offsets[i] = Fits(sections[i], record.Capacity()) ? sections[i].offset : 0;
}

bool HostMetadataOffsetAdjust(HostMetaData record, std::size_t storedSize, const HostMetaLayout& local) {
  if (!record) return false;
  storedSize = std::clamp(storedSize, sizeof(sCIspMetaDataShared), record.Capacity());
  auto* copy = static_cast<std::uint8_t*>(_ffwMalloc(storedSize));
  if (!copy) return false;
  std::memcpy(copy, record.Header(), storedSize);
  const StoredDirectory stored(*reinterpret_cast<const sCIspMetaDataShared*>(copy), storedSize);

  HostMetaLayout layout = local;
  for (std::uint32_t i = 0; i < kSections; ++i) layout.sections[i].enabled |= stored.Offset(i) != 0;
  layout.Place(record.Capacity());

  for (std::uint32_t i = 0; i < kSections; ++i) {
    const HostMetaLayout::Section& section = layout.sections[i];
    if (section.offset == 0) continue;
    std::uint8_t* to = reinterpret_cast<std::uint8_t*>(record.Header()) + section.offset;
    const std::size_t kept = std::min<std::size_t>(stored.Length(i), section.size);
    std::memcpy(to, copy + stored.Offset(i), kept);
    std::memset(to + kept, 0, section.size - kept);
  }
  _ffwFree(copy);
  layout.DirectoryWrite(record);
  return true;
}

void HostMetadataSectionsAdd(HostMetaData record, const HostMetaLayout& local) {
  if (!record) return;
  sCIspMetaDataShared& header = *record.Header();
  const std::uint32_t count = std::min(header.sectionCount, kSections);
  const auto isFree = [&](const HostMetaLayout::Section& wanted) {
    for (std::uint32_t i = 0; i < count; ++i) {
      const std::size_t start = header.offsets[i];
      if (start != 0 && start < wanted.offset + wanted.size && wanted.offset < start + local.sections[i].size)
        return false;
    }
    return true;
  };
  for (std::uint32_t i = 0; i < count; ++i) {
    const HostMetaLayout::Section& section = local.sections[i];
    if (header.offsets[i] == 0 && Fits(section, record.Capacity()) && isFree(section))
      header.offsets[i] = section.offset;
  }
}
