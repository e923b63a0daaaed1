#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/Result.h"

// Whether a search in a ring with a single record may extrapolate from it.
enum class eLoneRecord { kFails, kExtrapolates };

// The storage and index arithmetic of CHistoryRing.
class CHistoryRingBase {
 public:
  enum class eStorage { kHeap, kSharedMemory };

  CHistoryRingBase(const CHistoryRingBase&) = delete;
  CHistoryRingBase& operator=(const CHistoryRingBase&) = delete;

  bool IsEmpty() const { return valid_ == 0; }
  // The running indices of the first and the last reachable record, in a ring that is not empty.
  std::uint64_t OldestIndex() const { return written_ - std::min(valid_, reach_); }
  std::uint64_t NewestIndex() const { return written_ - 1; }
  bool Reaches(std::uint64_t index) const { return index < written_ && index >= OldestIndex(); }
  void Reset();

 protected:
  CHistoryRingBase() = default;
  ~CHistoryRingBase();
  void Allocate(std::uint32_t capacity, std::uint32_t guard, std::size_t recordBytes, eStorage storage);
  void Advance();

  void* records_ = nullptr;
  std::uint64_t written_ = 0;
  std::uint32_t capacity_ = 0;

 private:
  std::uint32_t valid_ = 0;
  std::uint32_t reach_ = 0;
  std::size_t sharedBytes_ = 0;  // 0: the records lie in the heap
};

// The recent records of a time series, each with a member `timeCode` and numbered by a running index. Readers reach
// only the newest capacity - guard - 1 records, so a reader that holds no lock has `guard` writes of time to copy one.
// The ring itself takes no lock.
template <typename Record>
class CHistoryRing : public CHistoryRingBase {
 public:
  void Create(std::uint32_t capacity, std::uint32_t guard, eStorage storage = eStorage::kHeap) {
    Allocate(capacity, guard, sizeof(Record), storage);
  }

  const Record& operator[](std::uint64_t index) const { return Slot(index); }
  const Record* At(std::uint64_t index) const { return Reaches(index) ? &Slot(index) : nullptr; }
  const Record* Newest() const { return At(NewestIndex()); }

  void Append(const Record& record) {
    Slot(written_) = record;
    Advance();
  }

  // Returns kFailed and stores nothing unless the record is later than the newest one.
  int AppendIfLater(const Record& record) {
    if (!IsEmpty() && record.timeCode <= Slot(NewestIndex()).timeCode) return kFailed;
    Append(record);
    return 0;
  }

  // Copies a record. Returns kFailed and leaves `out` alone if it is out of reach.
  int Get(std::uint64_t index, Record* out) const {
    if (!Reaches(index)) return kFailed;
    *out = Slot(index);
    return 0;
  }

  // Finds the records before (`lo`) and after (`hi`) a time by binary search. They are equal for an exact match and for
  // time 0, which means the newest record. On entry `extrapolate` allows a time after the newest record; such a time
  // gives that record in `lo`, 0 in `hi`, and is the only result that leaves `extrapolate` set. Returns kFailed for a
  // time outside the reachable records, and if the search meets a record whose IsValid() is false.
  int Find(std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi, bool& extrapolate, eLoneRecord lone) const {
    if (IsEmpty()) return kFailed;
    const auto found = [&](std::uint64_t before, std::uint64_t after, bool extrapolated = false) {
      lo = before;
      hi = after;
      extrapolate = extrapolated;
      return 0;
    };
    std::uint64_t first = OldestIndex();
    std::uint64_t last = NewestIndex();
    if (time == 0) return found(last, last);

    const Record& oldest = Slot(first);
    const Record& newest = Slot(last);
    if (IsValid(oldest) && oldest.timeCode == time) return found(first, first);
    if ((first == last && lone == eLoneRecord::kFails) || !IsValid(newest)) return kFailed;
    if (newest.timeCode == time) return found(last, last);
    if (!IsValid(oldest) || oldest.timeCode > time) return kFailed;
    if (newest.timeCode < time) return extrapolate ? found(last, 0, true) : kFailed;

    while (last - first > 1) {
      const std::uint64_t middle = (first + last) / 2;
      const Record& record = Slot(middle);
      if (!IsValid(record)) return kFailed;
      if (record.timeCode == time) return found(middle, middle);
      (time > record.timeCode ? first : last) = middle;
    }
    return found(first, last);
  }

 private:
  Record& Slot(std::uint64_t index) const { return static_cast<Record*>(records_)[index % capacity_]; }

  static bool IsValid(const Record& record) {
    if constexpr (requires { record.IsValid(); }) return record.IsValid();
    return true;
  }
};
