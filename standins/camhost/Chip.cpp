#include "standins/camhost/Chip.h"

namespace camhost {
namespace {

constexpr struct {
  std::uint64_t address;
  std::uint32_t value;
} kAfterReset[] = {
    {0x2'2B16'0020, 24},  // system clock, MHz
};

}  // namespace

Chip::Chip(machine::Machine& machine)
    : interrupts(machine),
      port(machine, interrupts),
      isp(machine, [this](unsigned line, bool raised) { raised ? interrupts.raise(line) : interrupts.lower(line); }),
      ispTimer(machine) {
  for (const auto& cell : kAfterReset) machine.bus.write(cell.address, 4, cell.value);
  machine.bus.attach(IspTimerModel::kBase, IspTimerModel::kSize, ispTimer);
}

void Chip::interrupt(unsigned number) {
  const unsigned group = number - HostPort::kFirstDoorbell;
  const unsigned mailbox = number - HostPort::kFirstMailbox;
  if (group < HostPort::kGroups) return port.ring(group);
  if (mailbox < HostPort::kMailboxes) return port.fillMailbox(mailbox);
  interrupts.raise(number);
}

}  // namespace camhost
