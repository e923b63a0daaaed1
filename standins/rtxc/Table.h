#pragma once

#include <cstddef>
#include <cstdint>
#include <new>

namespace rtxc {

// Room for the tables. They are made once, before or beside any heap.
void* takeMemory(std::size_t bytes);

// Objects numbered from 1. Entry 0 stands for "none"; numbers beyond the table end there too.
template <typename T>
class Table {
 public:
  void create(std::uint64_t count) {
    entries_ = static_cast<T*>(takeMemory(sizeof(T) * (count + 1)));
    for (std::uint64_t i = 0; i <= count; ++i) new (&entries_[i]) T;
    count_ = count;
  }

  std::uint64_t count() const { return count_; }
  T& operator[](long number) { return entries_[static_cast<std::uint64_t>(number) <= count_ ? number : 0]; }
  long number(const T& entry) const { return &entry - entries_; }
  T* begin() { return entries_; }
  T* end() { return entries_ + count_ + 1; }

 private:
  T* entries_ = nullptr;
  std::uint64_t count_ = 0;
};

}  // namespace rtxc
