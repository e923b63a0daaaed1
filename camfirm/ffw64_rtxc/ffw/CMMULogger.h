#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

enum eLogOperation : std::uint32_t { LOG_WIRED, LOG_UNWIRED, LOG_WIRING_FAILED, LOG_UNWIRING_FAILED };

// Remembers what was wired. When it tracks, it knows the regions in use, how often each was wired and which lies in
// which; otherwise it keeps the last operations only.
class CMMULogger : public ffwAllocated {
 public:
  static constexpr std::uint64_t kCapacity = 2048;

  // How a range lies to the regions in use. A page is shared with a neighbour that begins or ends in it.
  static constexpr std::uint32_t kSameRange = 0x01;
  static constexpr std::uint32_t kInside = 0x02;
  static constexpr std::uint32_t kFirstPageShared = 0x10;
  static constexpr std::uint32_t kLastPageShared = 0x20;

  CMMULogger(bool tracking, std::uint64_t pageSize);
  virtual ~CMMULogger();
  CMMULogger(const CMMULogger&) = delete;
  CMMULogger& operator=(const CMMULogger&) = delete;

  // `flags` are those of CMMU::WireShared. After an unwiring, kSameRange means that nobody else needs the pages.
  std::uint32_t LogEnter(eLogOperation operation, std::uint64_t address, std::uint64_t physical, std::uint64_t length,
                         std::uint32_t flags, std::uint64_t tag);
  // `index`: the entry to use, kCapacity for none; `parent`: the region around it, kCapacity for none.
  std::uint32_t LogSearchWired(std::uint64_t address, std::uint64_t length, std::uint32_t flags, std::uint64_t* index,
                               std::uint64_t* parent) const;
  std::uint32_t LogSearchUnwired(std::uint64_t address, std::uint64_t length, std::uint32_t flags, std::uint64_t* index,
                                 std::uint64_t* parent) const;
  std::uint64_t BaseRegionLength(std::uint64_t address) const;  // 0: no base region starts there
  int MmuLog(bool all, CObject::Outputter printer) const;

 private:
  struct Entry {
    eLogOperation operation;
    std::uint64_t start;  // 0: free
    std::uint64_t physical;
    std::uint64_t length;
    std::uint64_t references;
    std::uint64_t parent;  // a base region's own index; kCapacity: none
    std::uint64_t children;
    std::uint64_t tag;
    bool hidden;

    bool Overlaps(std::uint64_t address, std::uint64_t bytes) const {
      return address < start + length && start < address + bytes;
    }
  };
  static_assert(sizeof(Entry) == 72);

  std::uint32_t Compare(const Entry& entry, std::uint64_t address, std::uint64_t length) const;
  std::uint32_t TrackWiring(const Entry& request, std::uint32_t flags);
  std::uint32_t TrackUnwiring(const Entry& request, std::uint32_t flags);
  void Release(std::uint64_t index);
  bool IsInUse(std::uint64_t address, std::uint64_t length) const;
  void Orphan(std::uint64_t parent);
  std::uint64_t FreeIndex() const;
  void ReportOverlap(const Entry& entry, std::uint64_t address, std::uint64_t length, std::uint32_t flags) const;

  Entry* entries_;
  std::uint64_t ringIndex_ = 0;
  std::uint64_t count_ = 0;           // entries used so far, when tracking; else operations
  std::uint64_t operations_[4] = {};  // of each kind
  std::uint64_t pageSize_;
  bool tracking_;
};
