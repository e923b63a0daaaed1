#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace senshost {

// What the firmware writes when it crashes, or when it is asked.
struct CrashRecord {
  struct Section {
    std::string tag;
    std::uint32_t version;
    std::size_t offset;  // of the data in the record
    std::string data;    // padded to 16 bytes
  };

  std::uint8_t type;
  bool cut;  // there was no room for everything
  std::uint64_t secondAddress;
  std::uint32_t secondType;  // 0: no other crash came while the record was written
  std::vector<Section> sections;

  // Nothing unless the record is finished and all of it makes sense.
  static std::optional<CrashRecord> parse(const std::uint8_t* bytes, std::size_t size);

  const std::string& operator[](const std::string& tag) const;  // its data; empty when there is no such section
  std::string message() const;
};

}  // namespace senshost
