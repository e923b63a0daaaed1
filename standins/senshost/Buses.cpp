/*
 * Connects each sequencer to its bus. The two sequenced() functions wrap a bus in a function that
 * runs a whole program of command words and collects the words that come back. An I2C program
 * stops at the first command that fails and leaves the results untouched.
 */
#include "standins/senshost/Buses.h"

namespace senshost {
namespace {

constexpr auto line = InterruptController::line;

Sequencer::Bus sequenced(I2CController& controller) {
  return [&controller](std::span<const std::uint32_t> program, std::uint32_t, Sequencer::Words& results) {
    std::deque<std::uint8_t> received;
    for (const std::uint32_t command : program)
      if (!controller.run(command, received)) return false;
    results.assign(received.begin(), received.end());
    return true;
  };
}

Sequencer::Bus sequenced(const SpiBus& bus) {
  return [&bus](std::span<const std::uint32_t> program, std::uint32_t lines, Sequencer::Words& results) {
    // With no slave on the selected lines, each word reads as all ones, and the program still
    // succeeds.
    constexpr std::uint32_t kNobody = ~0u;
    SpiSlave* slave = bus.find(lines);
    if (slave) slave->select();
    for (const std::uint32_t word : program) results.push_back(slave ? slave->exchange(word) : kNobody);
    return true;
  };
}

}  // namespace

// The sequencers' functions refer to i2c and spi inside this object, so it must stay where it was
// built.
Buses::Buses(machine::Machine& machine, PowerManager& power, InterruptController& interrupts)
    : i2c{{power, PowerManager::kFirstI2C, interrupts, 0x2'4A85'4000, line(6)},
          {power, PowerManager::kSecondI2C, interrupts, 0x2'4A85'8000, line(7)}},
      i2cSequencers{
          {machine, interrupts, {0x2'4A84'4000, 8, line(32), line(34), line(36)}, sequenced(i2c[0])},
          {machine, interrupts, {0x2'4A84'8000, 8, line(37), line(39), line(41)}, sequenced(i2c[1])},
      },
      spiSequencer(machine, interrupts, {0x2'4A84'0000, 16, line(0), line(2), line(4)}, sequenced(spi)) {}

}  // namespace senshost
