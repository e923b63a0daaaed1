/*
 * Keeps queued sensor updates in parallel FIFOs, one per kind of unit, that hold pointers into one
 * shared pool. An entry is fetched from the pool, filled by its user, put, taken out again and
 * returned. UpdateUnitInsert changes a queued entry in place, through the pointers that UpdatePeek
 * gives.
 */
#include "camfirm/filters/IC/CImageCaptureMultiQ.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

// The pool holds `depth` units for each kind, which is `depth` whole entries, as many as each FIFO
// is made for.
CImageCaptureMultiQ::CImageCaptureMultiQ(int depth)
    : pool_(depth * static_cast<int>(kUpdateUnitKinds), sizeof(sUpdateUnit), alignof(sUpdateUnit)) {
  for (CFifo*& queue : queues_) queue = new CFifo(depth);
}

CImageCaptureMultiQ::~CImageCaptureMultiQ() {
  for (CFifo* queue : queues_) delete queue;
}

bool CImageCaptureMultiQ::UpdateFetchFromPool(sUpdateEntry& entry, bool atReadoutSync) {
  // Checked before a unit is taken. The count is rounded down to whole entries, so the loop cannot
  // run out halfway.
  if (UpdateFreeEntries() == 0) return false;
  for (sUpdateUnit*& unit : entry.units) unit = new (pool_.Get()) sUpdateUnit;
  if (atReadoutSync) entry.Set(sSyncUnit{.atReadoutSync = true});
  return true;
}

void CImageCaptureMultiQ::UpdateReturn(const sUpdateEntry& entry) {
  for (sUpdateUnit* unit : entry.units) pool_.Return(unit);
}

void CImageCaptureMultiQ::UpdatePut(const sUpdateEntry& entry) {
  for (std::uint32_t i = 0; i < kUpdateUnitKinds; ++i) queues_[i]->Put(reinterpret_cast<std::uint64_t>(entry.units[i]));
}

bool CImageCaptureMultiQ::UpdateGet(sUpdateEntry& entry) {
  // An empty queue fails here, before a FIFO has moved. Otherwise the peek has already copied the
  // pointers, and the loop only drops the heads.
  if (!UpdatePeek(entry)) return false;
  for (CFifo* queue : queues_) queue->Get();
  return true;
}

bool CImageCaptureMultiQ::UpdatePeek(sUpdateEntry& entry, std::uint32_t position) const {
  if (position >= UpdateQueueSize()) return false;
  for (std::uint32_t i = 0; i < kUpdateUnitKinds; ++i)
    entry.units[i] = reinterpret_cast<sUpdateUnit*>(queues_[i]->PeekByIndex(position));
  return true;
}

void CImageCaptureMultiQ::UpdateFlush() {
  for (sUpdateEntry entry; UpdateGet(entry);) UpdateReturn(entry);
}

bool CImageCaptureMultiQ::UpdateUnitInsert(const sUpdateUnit&, int, bool) { return false; }

bool CImageCaptureAEMultiQ::UpdateUnitInsert(const sUpdateUnit& unit, int position, bool atReadoutSync) {
  sUpdateEntry entry;
  if (unit.id >= kUpdateUnitKinds || position < 0 || !UpdatePeek(entry, position)) return false;

  // A reference to the pooled unit itself, so writing to it changes the entry without touching the
  // FIFOs.
  sUpdateUnit& queued = *entry.units[unit.id];
  if (queued.id != kUpdateUnitEmpty && queued.id != kUpdateUnitFrameLength && queued.id != kUpdateUnitFrameMeta)
    CLogger::Log("%s:%d:ERROR: Overwrite settings in Q type %u\n", "UpdateUnitInsert", 211, unit.id);

  // A description of a frame is only renumbered, and a bracket frame keeps what the new unit does not tell.
  const sUpdateUnit previous = queued;
  if (auto* meta = queued.As<sFrameMetaUnit>()) {
    meta->sequenceNumber = unit.As<sFrameMetaUnit>()->sequenceNumber;
  } else {
    queued = unit;
  }
  if (const auto* old = previous.As<sFlashInfoUnit>()) {
    sFlashInfoUnit& info = *queued.As<sFlashInfoUnit>();
    info.bktKind = old->bktKind;
    info.bktEV = old->bktEV;
    info.bktExtendFrame = old->bktExtendFrame;
  }

  // The entry has one flag for all its settings, so the last insertion decides: an exposure with
  // true, then a gain with false, leaves false.
  if (unit.id == kUpdateUnitExposure || unit.id == kUpdateUnitAnalogGain || unit.id == kUpdateUnitStrobe) {
    sSyncUnit* sync = entry.Get<sSyncUnit>();
    (sync ? *sync : entry.Set(sSyncUnit{})).atReadoutSync = atReadoutSync;
  }
  return true;
}
