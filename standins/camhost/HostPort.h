#pragma once

#include <functional>

#include "standins/camhost/InterruptController.h"

namespace camhost {

// The registers between the camera processor and its host: doorbells both ways and eight shared registers.
class HostPort : public machine::Cells {
 public:
  static constexpr unsigned kGroups = 4;
  static constexpr unsigned kFirstDoorbell = 4;  // interrupts
  static constexpr unsigned kSharedRegisters = 8;

  HostPort(machine::Machine& machine, InterruptController& interrupts);

  std::function<void(unsigned group)> onDoorbell;                          // the firmware rang
  std::function<void(unsigned index, std::uint32_t value)> onSharedWrite;  // the firmware wrote

  void ring(unsigned group);  // towards the firmware
  std::uint32_t doorbellsHeard(unsigned group) const { return heard_[group]; }
  std::uint32_t shared(unsigned index);
  void setShared(unsigned index, std::uint32_t value);

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  void hear(std::uint64_t groups);

  InterruptController& interrupts_;
  std::uint32_t doorbells_ = 0;  // rung by the host and not yet cleared
  std::array<std::uint32_t, kGroups> heard_{};
};

}  // namespace camhost
