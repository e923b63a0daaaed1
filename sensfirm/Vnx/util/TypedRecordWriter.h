#pragma once

#include <cstdint>

// Writes a diagnostic record: entries of a type and its data. What doesn't fit any more is left out.
class TypedRecordWriter {
 public:
  TypedRecordWriter(void* buffer, std::uint32_t capacity)
      : buffer_(static_cast<std::uint8_t*>(buffer)), capacity_(capacity) {}

  TypedRecordWriter& addInteger(std::uint32_t value);
  TypedRecordWriter& addString(const char* text);
  TypedRecordWriter& addEnd();  // of a line

  std::uint32_t length() const { return length_; }

 private:
  enum Type : std::uint8_t { kInteger = 0, kString = 2, kEnd = 3 };

  TypedRecordWriter& add(Type type, const void* data, std::uint32_t size);

  std::uint8_t* buffer_;
  std::uint32_t capacity_;
  std::uint32_t length_ = 0;
};
