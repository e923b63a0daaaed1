#pragma once

#include "camfirm/ffw64_rtxc/ffw/CPool.h"
#include "camfirm/filters/IC/UpdateUnit.h"

// A queue of entries, kept as one FIFO for each kind of unit. Every operation moves one unit of each FIFO, so the units
// at one position always belong to the same entry. An entry that was fetched or taken out must be put or returned.
// There is no lock: only the capture filter's task uses it.
class CImageCaptureMultiQ : public ffwAllocated {
 public:
  explicit CImageCaptureMultiQ(int depth);
  virtual ~CImageCaptureMultiQ();
  CImageCaptureMultiQ(const CImageCaptureMultiQ&) = delete;
  CImageCaptureMultiQ& operator=(const CImageCaptureMultiQ&) = delete;

  // Gives an entry of empty units; `atReadoutSync` adds a sync unit. Returns false if the pool is exhausted.
  bool UpdateFetchFromPool(sUpdateEntry& entry, bool atReadoutSync);
  void UpdateReturn(const sUpdateEntry& entry);
  void UpdatePut(const sUpdateEntry& entry);

  // Both return false if there is no such entry. Position 0 is the oldest.
  bool UpdateGet(sUpdateEntry& entry);
  bool UpdatePeek(sUpdateEntry& entry, std::uint32_t position = 0) const;

  void UpdateFlush();
  std::uint32_t UpdateQueueSize() const { return static_cast<std::uint32_t>(queues_[0]->Count()); }
  std::uint32_t UpdateFreeEntries() const { return static_cast<std::uint32_t>(pool_.Count() / kUpdateUnitKinds); }

  // Writes a unit into an entry that is already queued. Returns false if it was not written, as it never is here.
  virtual bool UpdateUnitInsert(const sUpdateUnit& unit, int position, bool atReadoutSync);

 private:
  CPool pool_;
  CFifo* queues_[kUpdateUnitKinds];
};

// The queue of exposure updates.
class CImageCaptureAEMultiQ : public CImageCaptureMultiQ {
 public:
  using CImageCaptureMultiQ::CImageCaptureMultiQ;

  // An exposure, an analog gain or a strobe also gives its entry a sync unit with `atReadoutSync`. A setting that the
  // entry already holds is replaced, and that is logged. Returns false if the position is not queued.
  bool UpdateUnitInsert(const sUpdateUnit& unit, int position, bool atReadoutSync) override;
};
