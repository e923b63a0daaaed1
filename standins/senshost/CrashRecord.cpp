/*
 * Parses a crash record from raw bytes and gives up at the first thing that doesn't fit. The
 * header and its copy at the end are checked first, then the sections between them are walked by
 * their own lengths. Section data is copied, so a parsed record no longer depends on the bytes it
 * came from.
 */
#include "standins/senshost/CrashRecord.h"

#include <cstring>

namespace senshost {
namespace {

struct Header {
  char magic[4];
  std::uint32_t version;
  std::uint32_t used;
  std::uint32_t type;
  std::uint64_t secondAddress;
  std::uint32_t secondType;
  std::uint32_t unfinished;
};
constexpr std::uint32_t kVersion = 0x301;
constexpr std::uint32_t kBeingWritten = 0x100;
constexpr std::uint32_t kSecondCrash = 0x200;
constexpr std::uint32_t kCut = 0x800;

struct SectionHeader {
  std::uint32_t tag;
  std::uint32_t unused;
  std::uint32_t version;
  std::uint32_t length;
};

// Copies because the bytes need not be aligned for the type. The caller must have checked that
// enough of them are there.
template <typename Record>
Record load(const std::uint8_t* bytes) {
  Record record;
  std::memcpy(&record, bytes, sizeof record);
  return record;
}

// The used length must have room for both headers and stay within size, since parse() finds the
// second header by it.
bool isFinished(const Header& header, std::size_t size) {
  return !std::memcmp(header.magic, "EHLC", 4) && header.version == kVersion && header.used >= 2 * sizeof header &&
         header.used <= size && !header.unfinished && !(header.type & kBeingWritten);
}

// Takes the highest byte first, so 0x43737472 is "Cstr".
std::string nameOf(std::uint32_t tag) {
  std::string name;
  for (int shift = 24; shift >= 0; shift -= 8) name += static_cast<char>(tag >> shift);
  return name;
}

}  // namespace

std::optional<CrashRecord> CrashRecord::parse(const std::uint8_t* bytes, std::size_t size) {
  if (!bytes || size < 2 * sizeof(Header)) return {};
  const auto header = load<Header>(bytes);
  if (!isFinished(header, size)) return {};
  const std::size_t end = header.used - sizeof header;
  if (std::memcmp(bytes, bytes + end, sizeof header)) return {};

  // The low byte is the type and the flags lie above it: 0x805 is type 5, cut short.
  CrashRecord record{static_cast<std::uint8_t>(header.type),
                     (header.type & kCut) != 0,
                     header.secondAddress,
                     header.type & kSecondCrash ? header.secondType : 0,
                     {}};
  std::size_t at = sizeof header;
  while (at != end) {
    if (end - at < sizeof(SectionHeader)) return {};
    const auto section = load<SectionHeader>(bytes + at);
    // The length includes the section's own header. A smaller one would make the subtraction below
    // wrap, and 0 would keep the loop in place forever.
    if (section.length < sizeof section || section.length > end - at) return {};
    const std::size_t offset = at + sizeof section;
    record.sections.push_back({nameOf(section.tag),
                               section.version,
                               offset,
                               {reinterpret_cast<const char*>(bytes + offset), section.length - sizeof section}});
    at += section.length;
  }
  return record;
}

const std::string& CrashRecord::operator[](const std::string& tag) const {
  // Static, so that the returned reference stays valid when no section matches.
  static const std::string nothing;
  for (const Section& section : sections)
    if (section.tag == tag) return section.data;
  return nothing;
}

std::string CrashRecord::message() const {
  const std::string& data = (*this)["Cstr"];
  // Skips the four bytes before the text. Going through c_str() ends it at the first zero byte,
  // which drops the padding.
  return data.size() > 4 ? data.c_str() + 4 : "";
}

}  // namespace senshost
