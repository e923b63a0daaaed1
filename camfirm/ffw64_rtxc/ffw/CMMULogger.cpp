#include "camfirm/ffw64_rtxc/ffw/CMMULogger.h"

#include <algorithm>
#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"

namespace {

constexpr const char* kOperationNames[] = {"WIRED", "UNWIRED", "F_WIRING", "F_UNWIRING"};

constexpr int kCrossesRegion = 32768;
constexpr int kEnclosesRegion = 4;

}  // namespace

CMMULogger::CMMULogger(bool tracking, std::uint64_t pageSize)
    : entries_(static_cast<Entry*>(_ffwCalloc(kCapacity, sizeof(Entry)))), pageSize_(pageSize), tracking_(tracking) {}

CMMULogger::~CMMULogger() { _ffwFree(entries_); }

std::uint32_t CMMULogger::LogEnter(eLogOperation operation, std::uint64_t address, std::uint64_t physical,
                                   std::uint64_t length, std::uint32_t flags, std::uint64_t tag) {
  if (!entries_ || operation >= std::size(operations_)) return 0;
  ++operations_[operation];
  Entry request{operation, address, physical, length, 0, 0, 0, tag, false};
  if (!tracking_) {
    entries_[ringIndex_] = request;
    ringIndex_ = (ringIndex_ + 1) % kCapacity;
    ++count_;
    return 0;
  }
  request.hidden = flags & CMMU::kHidden;
  if (operation == LOG_WIRED) return TrackWiring(request, flags);
  return operation == LOG_UNWIRED ? TrackUnwiring(request, flags) : 0;
}

std::uint32_t CMMULogger::TrackWiring(const Entry& request, std::uint32_t flags) {
  std::uint64_t index, parent;
  const std::uint32_t found = LogSearchWired(request.start, request.length, flags, &index, &parent);
  if (index == kCapacity) return found;

  Entry& entry = entries_[index];
  if (entry.start) {
    ++entry.references;
    entry.tag = request.tag;
    entry.hidden = entry.hidden && request.hidden;
    return found;
  }
  entry = request;
  entry.references = 1;
  entry.parent = flags & CMMU::kBaseRegion ? index : parent;
  if (entry.parent != index && entry.parent != kCapacity) ++entries_[entry.parent].children;
  count_ = std::max(count_, index + 1);
  return found;
}

std::uint32_t CMMULogger::TrackUnwiring(const Entry& request, std::uint32_t flags) {
  std::uint64_t index, parent;
  const std::uint32_t found = LogSearchUnwired(request.start, request.length, flags, &index, &parent);
  if (index == kCapacity) return found;
  Release(index);
  return IsInUse(request.start, request.length) ? found & ~kSameRange : found;
}

void CMMULogger::Release(std::uint64_t index) {
  Entry& entry = entries_[index];
  if (entry.references > 1) {
    --entry.references;
    return;
  }
  if (entry.parent != index && entry.parent != kCapacity) --entries_[entry.parent].children;
  Orphan(index);
  entry = {};
}

bool CMMULogger::IsInUse(std::uint64_t address, std::uint64_t length) const {
  return std::any_of(entries_, entries_ + count_,
                     [=](const Entry& entry) { return entry.start && entry.Overlaps(address, length); });
}

void CMMULogger::Orphan(std::uint64_t parent) {
  for (std::uint64_t i = 0; i < count_; ++i)
    if (entries_[i].parent == parent) entries_[i].parent = kCapacity;
}

// What a region tells of a range: a flag, or 0 when it is far away or lies across it.
std::uint32_t CMMULogger::Compare(const Entry& entry, std::uint64_t address, std::uint64_t length) const {
  const std::uint64_t end = address + length;
  const std::uint64_t entryEnd = entry.start + entry.length;
  if (end <= entry.start) return (end - 1) / pageSize_ == entry.start / pageSize_ ? kLastPageShared : 0;
  if (entryEnd <= address) return (entryEnd - 1) / pageSize_ == address / pageSize_ ? kFirstPageShared : 0;
  if (entry.start == address && entry.length == length) return kSameRange;
  return entry.start <= address && end <= entryEnd ? kInside : 0;
}

std::uint32_t CMMULogger::LogSearchWired(std::uint64_t address, std::uint64_t length, std::uint32_t flags,
                                         std::uint64_t* index, std::uint64_t* parent) const {
  const bool nests = !(flags & CMMU::kBaseRegion);
  std::uint32_t found = 0;
  *index = *parent = kCapacity;
  for (std::uint64_t i = 0; i < count_; ++i) {
    const Entry& entry = entries_[i];
    if (!entry.start) continue;
    const std::uint32_t relation = Compare(entry, address, length);
    found |= relation;
    if (!relation && entry.Overlaps(address, length)) ReportOverlap(entry, address, length, flags);
    if (!nests) continue;
    if (relation == kInside) *parent = i;
    if (relation != kSameRange) continue;
    *parent = entry.parent;
    if (entry.parent != i) *index = i;  // wired once more
  }
  if (*index == kCapacity) *index = FreeIndex();
  return found;
}

std::uint32_t CMMULogger::LogSearchUnwired(std::uint64_t address, std::uint64_t length, std::uint32_t flags,
                                           std::uint64_t* index, std::uint64_t* parent) const {
  const bool isBase = flags & CMMU::kBaseRegion;
  std::uint32_t found = 0;
  *index = *parent = kCapacity;
  for (std::uint64_t i = 0; i < count_; ++i) {
    const Entry& entry = entries_[i];
    if (!entry.start) continue;
    const std::uint32_t relation = Compare(entry, address, length);
    if (relation == kSameRange && (entry.parent == i) != isBase) continue;
    found |= relation;
    if (relation != kSameRange) continue;
    *index = i;
    *parent = entry.parent;
  }
  return found;
}

std::uint64_t CMMULogger::FreeIndex() const {
  return std::find_if(entries_, entries_ + count_, [](const Entry& entry) { return !entry.start; }) - entries_;
}

std::uint64_t CMMULogger::BaseRegionLength(std::uint64_t address) const {
  if (!tracking_ || !entries_ || !address) return 0;
  for (std::uint64_t i = 0; i < count_; ++i)
    if (entries_[i].start == address && entries_[i].parent == i) return entries_[i].length;
  return 0;
}

void CMMULogger::ReportOverlap(const Entry& entry, std::uint64_t address, std::uint64_t length,
                               std::uint32_t flags) const {
  const bool encloses = address <= entry.start && entry.start + entry.length <= address + length;
  CLogger::Print("rc: %d, virtualAddr: 0x%p, length: %zu, flag: 0x%zx\n", encloses ? kEnclosesRegion : kCrossesRegion,
                 reinterpret_cast<void*>(address), length, std::size_t{flags});
  for (std::uint64_t i = 0; i < count_; ++i) {
    const Entry& used = entries_[i];
    if (!used.start) continue;
    CLogger::Print("Entry %zu: start: %p, length: %zu, refcount: %zu, parent: %zu\n", i,
                   reinterpret_cast<void*>(used.start), used.length, used.references, used.parent);
  }
}

int CMMULogger::MmuLog(bool all, CObject::Outputter printer) const {
  const std::uint64_t shown = entries_ ? std::min(count_, kCapacity) : 0;
  if (shown == 0) {
    printer("  LOG: There no wiring/unwiring operations\n");
    return 0;
  }
  printer("  Buffers operations = %zu\n", count_);
  printer("      Wired: successful = %zu, failed = %zu\n", operations_[LOG_WIRED], operations_[LOG_WIRING_FAILED]);
  printer("    UnWired: successful = %zu, failed = %zu\n", operations_[LOG_UNWIRED], operations_[LOG_UNWIRING_FAILED]);
  printer("  LOG: Last %zu operations [total = %zu]:\n", shown, count_);
  for (std::uint64_t i = shown; i-- > 0;) {
    const Entry& entry = entries_[i];
    if (!entry.start || (entry.hidden && !all)) continue;
    printer("  [%4zu] :[%4zu] %10s : vir = %p, phy = %p, len = %#08x [%zu], %d, %d, %d\n", i, entry.parent,
            kOperationNames[entry.operation], reinterpret_cast<void*>(entry.start),
            reinterpret_cast<void*>(entry.physical), static_cast<std::uint32_t>(entry.length), entry.length,
            static_cast<int>(entry.references), static_cast<int>(entry.children), static_cast<int>(entry.tag));
  }
  return 0;
}
