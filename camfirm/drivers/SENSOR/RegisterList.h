#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/bases/ImageSensorRecords.h"

using RegisterList = std::span<const sSensorRegister>;

// Puts a register list together at compile time. One that has not exactly `kEntries` entries does not compile.
template <std::size_t kEntries>
class RegisterListBuilder {
 public:
  constexpr RegisterListBuilder& Add(RegisterList list) {
    for (const sSensorRegister& entry : list) entries_[count_++] = entry;
    return *this;
  }
  constexpr RegisterListBuilder& Add(std::initializer_list<sSensorRegister> list) {
    return Add(RegisterList(list.begin(), list.size()));
  }
  // Consecutive registers from `first` on.
  constexpr RegisterListBuilder& Run(std::uint16_t first, std::span<const std::uint8_t> bytes) {
    for (const std::uint8_t byte : bytes) entries_[count_++] = {first++, byte};
    return *this;
  }
  constexpr RegisterListBuilder& Run(std::uint16_t first, std::initializer_list<std::uint8_t> bytes) {
    return Run(first, std::span(bytes.begin(), bytes.size()));
  }
  constexpr RegisterListBuilder& Zeros(std::uint16_t first, std::size_t count) {
    while (count--) entries_[count_++] = {first++, 0};
    return *this;
  }
  // A number in `bytes` registers, high byte first.
  constexpr RegisterListBuilder& Value(std::uint16_t first, int bytes, std::uint32_t value) {
    while (bytes--) entries_[count_++] = {first++, static_cast<std::uint8_t>(value >> 8 * bytes)};
    return *this;
  }

  constexpr std::array<sSensorRegister, kEntries> Done() const {
    if (count_ != kEntries) __builtin_trap();
    return entries_;
  }

 private:
  std::array<sSensorRegister, kEntries> entries_ = {};
  std::size_t count_ = 0;
};

// A copy of a list in which some registers get other values.
template <typename List>
constexpr auto ListWith(const List& list, std::initializer_list<sSensorRegister> changes) {
  auto copy = RegisterListBuilder<sizeof list / sizeof(sSensorRegister)>().Add(list).Done();
  for (sSensorRegister& entry : copy) {
    for (const sSensorRegister& change : changes) {
      if (change.address == entry.address) entry = change;
    }
  }
  return copy;
}

// The whole kernel ticks that a sensor is given to digest a list.
constexpr int ListTicks(std::size_t entries, std::uint32_t nanosecondsEach, std::uint32_t nanosecondsOnce = 0) {
  constexpr std::uint32_t kTickNanoseconds = 1'000'000;
  return static_cast<int>((nanosecondsOnce + entries * nanosecondsEach) / kTickNanoseconds);
}
