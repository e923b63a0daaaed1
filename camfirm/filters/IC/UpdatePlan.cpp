#include "camfirm/filters/IC/UpdatePlan.h"

#include <algorithm>

namespace ic {
namespace {

// A frame whose update drives an illuminator has two entries, and the next such update writes its exposure in the
// first. Other frames have one, in which it would overwrite what is theirs, as in a series without light.
bool EndsWithLitFrame(const CImageCaptureMultiQ& queue) {
  const std::uint32_t size = queue.UpdateQueueSize();
  sUpdateEntry readout, frame;
  return size >= 2 && queue.UpdatePeek(readout, size - 2) && queue.UpdatePeek(frame, size - 1) &&
         readout.AtReadoutSync() && !frame.AtReadoutSync();
}

}  // namespace

UpdatePlan::UpdatePlan(CImageCaptureMultiQ& queue, const UpdateLatencies& latencies, bool readoutSlot, bool joins)
    : queue_(queue),
      queued_(static_cast<int>(queue.UpdateQueueSize())),
      atReadoutSync_(latencies.strobe != 0),
      joins_(joins) {
  int last = std::max({latencies.exposure, latencies.gain, latencies.hdrRatio, latencies.strobe});
  if (joins_) {
    for (; count_ <= last; ++count_) queue.UpdatePeek(entries_[count_], queued_ - 1 - last + count_);
    return;
  }
  last -= atReadoutSync_ ? 2 * std::min<int>(last / 2, EndsWithLitFrame(queue)) : std::min(last, queued_);
  if (readoutSlot) ++last;
  if (last >= kEntriesMax || static_cast<std::uint32_t>(last) >= queue.UpdateFreeEntries()) return;
  for (; count_ <= last; ++count_) queue.UpdateFetchFromPool(entries_[count_], readoutSlot && count_ == 0);
}

UpdatePlan::~UpdatePlan() {
  for (int i = 0; i < count_ && !joins_; ++i) queue_.UpdatePut(entries_[i]);
}

const sUpdateEntry* UpdatePlan::Entry(int latency) const {
  return latency >= 0 && latency < count_ ? &entries_[count_ - 1 - latency] : nullptr;
}

void UpdatePlan::UnitPlace(int latency, const sUpdateUnit& unit, bool synced) {
  if (const sUpdateEntry* entry = Entry(latency)) {
    *entry->units[unit.id] = unit;
    if (synced) entry->Set(sSyncUnit{.atReadoutSync = atReadoutSync_});
  } else {
    queue_.UpdateUnitInsert(unit, queued_ + count_ - 1 - latency, atReadoutSync_);
  }
}

}  // namespace ic
