#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "standins/machine/SharedMemory.h"

namespace senshost {

// The host's end of a ring that it lays out, and into which the firmware writes its profile records.
class ProfileRing {
 public:
  struct Record {
    std::uint32_t event;
    std::uint32_t sequence;
    std::uint64_t time;  // microseconds
    std::uint8_t payload[32];
  };
  static_assert(sizeof(Record) == 48);

  ProfileRing(machine::SharedMemory& memory, std::uint32_t records);

  std::uint32_t address() const { return address_; }
  std::uint32_t size() const;

  std::vector<Record> read();  // what has come since the last time

  // What the firmware believes.
  void setReadOffset(std::uint32_t offset) { word(0) = offset; }
  void setAreaBytes(std::uint32_t bytes) { word(128) = bytes; }

 private:
  std::uint32_t& word(std::uint32_t offset) const { return *memory_.at<std::uint32_t>(address_ + offset); }

  machine::SharedMemory& memory_;
  const std::uint32_t areaBytes_;
  const std::uint32_t address_;
  std::uint32_t readOffset_ = 0;
};

}  // namespace senshost
