#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace senshost {

// The host's end of a ring that the firmware has laid out.
class SharedRing {
 public:
  struct Record {
    std::uint32_t key;  // of the service
    std::uint32_t argument;
    std::string bytes;
  };

  SharedRing() = default;
  explicit SharedRing(std::uint8_t* memory) : memory_(memory) {}
  explicit operator bool() const { return memory_; }

  std::optional<Record> read();
  bool write(const Record& record);  // false when there is no room

 private:
  std::uint8_t* memory_ = nullptr;
};

}  // namespace senshost
