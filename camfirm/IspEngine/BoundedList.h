#pragma once

#include <cstdint>
#include <initializer_list>

// A list with a fixed capacity that can be built at compile time. Adding to a full list is a programming error.
template <typename T, std::uint32_t capacity>
class BoundedList {
 public:
  static constexpr std::uint32_t kCapacity = capacity;

  constexpr BoundedList() = default;
  constexpr BoundedList(std::initializer_list<T> items) {
    for (const T& item : items) Add(item);
  }

  constexpr void Add(const T& item) {
    if (size_ == kCapacity) __builtin_trap();
    items_[size_++] = item;
  }
  constexpr void Clear() { size_ = 0; }

  constexpr std::uint32_t size() const { return size_; }
  constexpr bool empty() const { return size_ == 0; }
  constexpr bool full() const { return size_ == kCapacity; }
  constexpr T* begin() { return items_; }
  constexpr T* end() { return items_ + size_; }
  constexpr const T* begin() const { return items_; }
  constexpr const T* end() const { return items_ + size_; }
  constexpr T& operator[](std::uint32_t index) { return items_[index]; }
  constexpr const T& operator[](std::uint32_t index) const { return items_[index]; }

 private:
  T items_[kCapacity] = {};
  std::uint32_t size_ = 0;
};
