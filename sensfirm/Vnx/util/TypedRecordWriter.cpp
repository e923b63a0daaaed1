/*
 * Appends entries of a type byte and raw data through add(), which drops an entry whole if it
 * doesn't fit; a shorter one may still follow.
 */
#include "sensfirm/Vnx/util/TypedRecordWriter.h"

#include <cstring>

TypedRecordWriter& TypedRecordWriter::addInteger(std::uint32_t value) { return add(kInteger, &value, sizeof value); }

TypedRecordWriter& TypedRecordWriter::addString(const char* text) {
  return add(kString, text, static_cast<std::uint32_t>(std::strlen(text) + 1));
}

TypedRecordWriter& TypedRecordWriter::addEnd() { return add(kEnd, nullptr, 0); }

TypedRecordWriter& TypedRecordWriter::add(Type type, const void* data, std::uint32_t size) {
  // In 64 bits, so that the sum can't wrap. A first integer ends at 5 and needs a capacity of 6.
  const std::uint64_t end = std::uint64_t{length_} + 1 + size;
  if (end >= capacity_) return *this;  // the last byte stays unused
  buffer_[length_] = type;
  if (size) std::memcpy(buffer_ + length_ + 1, data, size);
  length_ = static_cast<std::uint32_t>(end);
  return *this;
}
