#pragma once

#include <cstdint>
#include <map>

namespace senshost {

// A chip on an SPI bus: each word that is sent brings one back.
class SpiSlave {
 public:
  virtual ~SpiSlave() = default;
  virtual void select() {}
  virtual std::uint32_t exchange(std::uint32_t word) = 0;
};

class SpiBus {
 public:
  void attach(unsigned chipSelect, SpiSlave& slave) { slaves_[chipSelect] = &slave; }

  // The first chip that one of the lines selects; null when there is none.
  SpiSlave* find(std::uint32_t lines) const {
    for (const auto& [chipSelect, slave] : slaves_)
      if (lines >> chipSelect & 1) return slave;
    return nullptr;
  }

 private:
  std::map<unsigned, SpiSlave*> slaves_;
};

}  // namespace senshost
