/*
 * Models a request register and a status register for main memory. Setting the request bit makes
 * the status 1 after wakeTicks, and clearing it makes the status 0 at once.
 */
#include "standins/senshost/MemoryPower.h"

namespace senshost {
namespace {

constexpr std::uint64_t kRequests = 0x2'4A81'0100;
constexpr std::uint64_t kMemoryRequest = 1;
constexpr std::uint64_t kStatus = 0x2'3D2C'0014;
constexpr unsigned kRegisterBytes = 4;

}  // namespace

MemoryPower::MemoryPower(machine::Machine& machine) : machine_(machine) {
  machine.bus.attach(kRequests, kRegisterBytes, requests_);
  machine.bus.attach(kStatus, kRegisterBytes, status_);
}

void MemoryPower::Requests::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  Cells::write(offset, bytes, value);
  memory.request(value & kMemoryRequest);
}

void MemoryPower::request(bool on) {
  // Writes that leave the bit as it was must not start another wait.
  if (on == requested_) return;
  requested_ = on;
  if (!on) return status_.write(0, kRegisterBytes, 0);
  // requested_ is read when the time is up, so a request withdrawn meanwhile leaves the status at
  // 0.
  machine_.clock.after(wakeTicks, [this] { status_.write(0, kRegisterBytes, requested_); });
}

}  // namespace senshost
