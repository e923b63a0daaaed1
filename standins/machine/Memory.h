#pragma once

#include <cstdint>
#include <vector>

namespace machine {

// Physical memory as the host and the device models see it. Pages take room when they are touched.
//
// For a native firmware, each range lies at its own physical address in this process, so that an address found in a
// message is a pointer; a firmware with translation tables may show it elsewhere too. For an emulated one, the ranges
// are windows into the file that backs the emulator's memory.
class Memory {
 public:
  Memory() = default;
  explicit Memory(int file) : file_(file) {}  // which it closes
  ~Memory();
  Memory(const Memory&) = delete;
  Memory& operator=(const Memory&) = delete;

  void map(std::uint64_t base, std::uint64_t size);
  int file() const { return file_; }

  // Null unless the whole range is mapped.
  std::uint8_t* at(std::uint64_t address, std::uint64_t size) const;
  // For a device that reaches into the firmware's own memory: natively that lies anywhere in this process.
  std::uint8_t* ofFirmware(std::uint64_t address, std::uint64_t size) const;

 private:
  struct Range {
    std::uint64_t base;
    std::uint64_t size;
    std::uint8_t* memory;
  };
  int file_ = -1;
  std::vector<Range> ranges_;
};

}  // namespace machine
