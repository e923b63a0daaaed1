#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

// Bytes that the host wrote, or reads. Nothing outside them is touched: reads give zeros there and writes are dropped.
// The host can change them at any time, so what has been checked is not read again.
class CHostBytes {
 public:
  CHostBytes(void* bytes, std::uint32_t length) : bytes_(static_cast<std::uint8_t*>(bytes)), length_(length) {}

  std::uint32_t Length() const { return length_; }
  bool Holds(std::uint32_t bytes) const { return bytes <= length_; }

  template <typename T>
  T Get(std::uint32_t offset) const {
    static_assert(std::is_trivially_copyable_v<T>);
    T value{};
    if (const void* from = At(offset, sizeof(T))) std::memcpy(&value, from, sizeof(T));
    return value;
  }

  // The field's type must be named.
  template <typename T>
  void Set(std::uint32_t offset, const std::type_identity_t<T>& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (void* to = At(offset, sizeof(T))) std::memcpy(to, &value, sizeof(T));
  }

  // For parts that are handed on by address; null unless all of it lies in the bytes.
  void* At(std::uint32_t offset, std::size_t bytes) const {
    return offset <= length_ && bytes <= length_ - offset ? bytes_ + offset : nullptr;
  }

 private:
  std::uint8_t* bytes_;
  std::uint32_t length_;
};
