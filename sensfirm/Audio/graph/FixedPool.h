#pragma once

#include <cstddef>

// A few list entries to lend out. `Entry` has a member `next`, which links the free ones.
template <typename Entry, std::size_t kCount>
class FixedPool {
 public:
  FixedPool() {
    for (Entry& entry : entries_) giveBack(&entry);
  }
  FixedPool(const FixedPool&) = delete;
  FixedPool& operator=(const FixedPool&) = delete;

  // A cleared entry, or null when all are out.
  Entry* take() {
    Entry* const entry = free_;
    if (!entry) return nullptr;
    free_ = entry->next;
    *entry = {};
    return entry;
  }

  // False for an entry from elsewhere.
  bool giveBack(Entry* entry) {
    if (!owns(entry)) return false;
    *entry = {};
    entry->next = free_;
    free_ = entry;
    return true;
  }

  bool owns(const Entry* entry) const {
    for (const Entry& own : entries_)
      if (&own == entry) return true;
    return false;
  }

 private:
  Entry entries_[kCount] = {};
  Entry* free_ = nullptr;
};
