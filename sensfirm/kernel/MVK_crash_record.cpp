#include "sensfirm/kernel/MVK_crash_record.h"

#include <cstring>

#include "sensfirm/kernel/MVK_cache.h"

namespace {

constexpr std::uint32_t kVersion = 0x301;
constexpr int kUnused = 0xef;  // what fills memory without a record

// Flags beside the type.
constexpr std::uint32_t kBeingWritten = 0x100;
constexpr std::uint32_t kSecondCrash = 0x200;
constexpr std::uint32_t kCut = 0x800;

struct SectionHeader {
  std::uint32_t tag;
  std::uint32_t unused;
  std::uint32_t version;
  std::uint32_t length;  // with this header
};
constexpr std::size_t kUnit = sizeof(SectionHeader);

}  // namespace

void MVK_crash_record::place(void* memory, std::size_t size) {
  if (memory) std::memset(memory, kUnused, size);
  memory_ = static_cast<std::uint8_t*>(memory);
  size_ = size;
  header_ = {};
}

void MVK_crash_record::begin(std::uint32_t type) {
  header_ = {{'E', 'H', 'L', 'C'}, kVersion, sizeof header_, type | kBeingWritten, 0, 0, ~0u};
  std::memcpy(memory_, &header_, sizeof header_);
}

void MVK_crash_record::add(const _mvk_crash_section& section, void* context) {
  const std::size_t room = (size_ - sizeof header_ - header_.used) / kUnit * kUnit;
  if (room < kUnit) return;
  std::uint8_t* start = memory_ + header_.used;
  std::uint8_t* data = start + sizeof(SectionHeader);
  const std::size_t length = write_data(section, context, data, room - sizeof(SectionHeader));
  const std::size_t padded = (length + kUnit - 1) / kUnit * kUnit;
  std::memset(data + length, 0, padded - length);

  auto* head = reinterpret_cast<SectionHeader*>(start);
  head->tag = section.tag;
  head->version = section.version;
  head->length = sizeof *head + padded;
  header_.used += sizeof *head + padded;
}

// Once a section was cut, the following ones stay empty.
std::size_t MVK_crash_record::write_data(const _mvk_crash_section& section, void* context, std::uint8_t* data,
                                         std::size_t room) {
  if (header_.type & kCut) return 0;
  const std::size_t length = section.write(context, data, room);
  if (length < room) return length;
  header_.type |= kCut;
  return length == MVK_CRASHLOG_NO_ROOM ? 0 : room;
}

void MVK_crash_record::add_second_crash(std::uint32_t type, std::uint64_t address) {
  header_.type |= kSecondCrash;
  header_.second_type = type;
  header_.second_address = address;
}

void MVK_crash_record::finish() {
  if (header_.unfinished) header_.used += sizeof header_;
  header_.unfinished = 0;
  header_.type &= ~kBeingWritten;
  std::memcpy(memory_, &header_, sizeof header_);
  std::memcpy(memory_ + header_.used - sizeof header_, &header_, sizeof header_);
  MVK_cache_clean_all();
}

void MVK_crash_record::clear() {
  header_ = {};
  std::memcpy(memory_, &header_, sizeof header_);
  MVK_cache_clean(memory_, sizeof header_);
}
