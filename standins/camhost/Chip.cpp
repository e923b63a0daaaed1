#include "standins/camhost/Chip.h"

namespace camhost {
namespace {

constexpr struct {
  std::uint64_t address;
  std::uint32_t value;
} kAfterReset[] = {
    {0x2'2B16'0020, 24},  // system clock, MHz
};

camhw::InterruptLines linesOf(InterruptController& interrupts) {
  return [&interrupts](unsigned line, bool raised) { raised ? interrupts.raise(line) : interrupts.lower(line); };
}

}  // namespace

Chip::Chip(machine::Machine& machine)
    : interrupts(machine),
      port(machine, interrupts),
      isp(machine, linesOf(interrupts)),
      depthEngine(machine, linesOf(interrupts), scene),
      ispTimer(machine),
      timers(machine, linesOf(interrupts)),
      powerDomains(machine),
      board(machine, linesOf(interrupts), scene),
      wideInterface(machine, isp.top, timers, 0, board.wide),
      teleInterface(machine, isp.top, timers, 1, board.tele),
      frontInterface(machine, isp.top, timers, 2, board.front),
      infraredInterface(machine, isp.top, timers, 3, board.infrared),
      replay(machine, isp.top, isp.engine, {&wideInterface, &teleInterface, &frontInterface, &infraredInterface}) {
  wideInterface.onFrame = [this](const camhw::TopLevel::Go& go, const camhw::Frame& frame) {
    for (camhw::StatisticsUnit& unit : isp.statistics) unit.measure(go, frame);
    isp.visionPipes.take(go, frame);
  };
  teleInterface.onFrame = frontInterface.onFrame = infraredInterface.onFrame = wideInterface.onFrame;
  for (const auto& cell : kAfterReset) machine.bus.write(cell.address, 4, cell.value);
  machine.bus.attach(IspTimerModel::kBase, IspTimerModel::kSize, ispTimer);
}

void Chip::interrupt(unsigned number) {
  const unsigned group = number - HostPort::kFirstDoorbell;
  const unsigned timer = number - camhw::IspTimers::kFirstInterrupt;
  if (group < HostPort::kGroups) return port.ring(group);
  if (timer < camhw::IspTimers::kCount) return timers.raise(timer);
  interrupts.raise(number);
}

}  // namespace camhost
