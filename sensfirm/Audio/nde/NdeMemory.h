#pragma once

#include <cstdint>
#include <cstring>
#include <limits>
#include <span>

// Reads a section of the model from front to back. Whatever doesn't lie within it, or isn't aligned, fails the reader
// for good, and reads as zero or as empty.
class NdeReader {
 public:
  explicit NdeReader(std::span<const std::uint8_t> bytes) : bytes_(bytes) {}

  template <typename Record>
  Record read() {
    Record record = {};
    const std::span<const std::uint8_t> bytes = array<std::uint8_t>(sizeof record);
    if (!bytes.empty()) std::memcpy(&record, bytes.data(), sizeof record);
    return record;
  }

  template <typename Element>
  std::span<const Element> array(std::uint64_t count) {
    isGood_ &= count <= bytes_.size() / sizeof(Element) &&
               reinterpret_cast<std::uintptr_t>(bytes_.data()) % alignof(Element) == 0;
    if (!isGood_) return {};
    const std::span elements(reinterpret_cast<const Element*>(bytes_.data()), count);
    bytes_ = bytes_.subspan(elements.size_bytes());
    return elements;
  }

  // Takes a record off the end.
  template <typename Record>
  Record readLast() {
    isGood_ &= bytes_.size() >= sizeof(Record);
    if (!isGood_) return {};
    const Record record = NdeReader(bytes_.last(sizeof(Record))).read<Record>();
    bytes_ = bytes_.first(bytes_.size() - sizeof(Record));
    return record;
  }

  // A reader of a part of what is left, without moving on.
  NdeReader part(std::uint64_t offset, std::uint64_t size) const {
    NdeReader reader(*this);
    reader.array<std::uint8_t>(offset);
    reader.bytes_ = reader.array<std::uint8_t>(size);
    return reader;
  }

  bool isGood() const { return isGood_; }

 private:
  std::span<const std::uint8_t> bytes_;
  bool isGood_ = true;
};

// Hands out the model's scratch area, zeroed, in pieces of whole 16 bytes. Nothing is ever given back. Once a request
// has not fitted, all further ones are empty too.
class NdeScratch {
 public:
  static constexpr std::size_t kAlignment = 16;

  explicit NdeScratch(std::span<std::uint8_t> area) : free_(area) {
    std::memset(area.data(), 0, area.size());
    skip(-reinterpret_cast<std::uintptr_t>(area.data()) % kAlignment);
  }

  // For types that start as all zeros.
  template <typename Element>
  std::span<Element> nde_alloc(std::uint64_t count) {
    isGood_ &= count <= free_.size() / sizeof(Element);
    if (!isGood_) return {};
    const std::span elements(reinterpret_cast<Element*>(free_.data()), count);
    skip((elements.size_bytes() + kAlignment - 1) / kAlignment * kAlignment);
    return elements;
  }

  bool isGood() const { return isGood_; }

 private:
  void skip(std::size_t bytes) { free_ = free_.subspan(bytes < free_.size() ? bytes : free_.size()); }

  std::span<std::uint8_t> free_;
  bool isGood_ = true;
};

// Truncates and saturates; what is not a number gives 0.
constexpr std::uint32_t nde_to_unsigned(float value) {
  constexpr float kTooLarge = 4294967296.0f;
  if (!(value > 0)) return 0;
  return value < kTooLarge ? static_cast<std::uint32_t>(value) : std::numeric_limits<std::uint32_t>::max();
}
