#pragma once

#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

namespace machine {

// A model of registers with side effects, reached by the offset within its window.
class Device {
 public:
  virtual ~Device() = default;
  virtual std::uint64_t read(std::uint64_t offset, unsigned bytes) = 0;
  virtual void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) = 0;
};

// Registers without side effects: they keep what was written and read 0 before that.
class Cells : public Device {
 public:
  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  static constexpr std::uint64_t kPageBytes = 4096;
  std::unordered_map<std::uint64_t, std::array<std::uint8_t, kPageBytes>> pages_;
};

// Every register access of a firmware, by physical address. An address without a device is a cell.
class Bus {
 public:
  // The device answers [base, base + size) and must outlive the bus; the latest device wins where windows overlap.
  void attach(std::uint64_t base, std::uint64_t size, Device& device) { windows_.push_back({base, size, &device}); }

  std::uint64_t read(std::uint64_t address, unsigned bytes);
  void write(std::uint64_t address, unsigned bytes, std::uint64_t value);

 private:
  struct Window {
    std::uint64_t base;
    std::uint64_t size;
    Device* device;
  };
  const Window& find(std::uint64_t address) const;

  Cells cells_;
  std::vector<Window> windows_{{0, ~std::uint64_t{0}, &cells_}};
};

}  // namespace machine
