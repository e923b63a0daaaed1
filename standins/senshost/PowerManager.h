#pragma once

#include <list>
#include <set>

#include "standins/machine/Machine.h"

namespace senshost {

// The power manager of the sensor processor's peripherals. Whatever is asked of a power domain happens soon.
class PowerManager : public machine::Cells {
 public:
  enum Domain : std::uint64_t {  // by the offset of its register
    kFirstSerialPort = 0x84070,
    kSecondSerialPort = 0x84078,
    kThirdSerialPort = 0x84080,
    kFirstI2C = 0x84088,
    kSecondI2C = 0x84090,
    kFirstAudioPort = 0x84098,
    kSecondAudioPort = 0x840a0,
  };

  explicit PowerManager(machine::Machine& machine);

  // Attaches a block whose registers exist only while the domain is on: without power they read 0, nothing can be
  // written, and what was written is forgotten.
  void attach(Domain domain, std::uint64_t base, std::uint64_t size, machine::Cells& block);

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  struct Supplied : machine::Device {
    Supplied(PowerManager& owner, Domain where, machine::Cells& device) : power(owner), domain(where), block(device) {}
    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    PowerManager& power;
    Domain domain;
    machine::Cells& block;
  };

  bool isOn(Domain domain);

  machine::Bus& bus_;
  std::list<Supplied> supplied_;
  std::set<std::uint64_t> switched_;
};

}  // namespace senshost
