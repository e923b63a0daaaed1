/*
 * Models a bridge that takes I2C commands through SPMI registers and runs them on its channels'
 * buses. Bytes written to a command FIFO gather until update() finds a whole command, which run()
 * carries out after the time its transfer would take. Read data waits in a second FIFO for
 * readRegister(), and interrupts go to the SPMI master. Each channel runs one command at a time,
 * and a refused one blocks it until fifoControl() skips it.
 */
#include "standins/camhw/board/BridgeChip.h"

#include <utility>

namespace camhw {
namespace {

using machine::I2CBus;

constexpr std::uint16_t kFirstPage = 0x3000, kEvent = 0x3400;

// Where there are two, the high priority's register follows the low one's.
enum Register : unsigned {
  kControl = 0x00,
  kCommandOccupancy = 0x11,
  kDataOccupancy = 0x13,
  kNackValid = 0x15,
  kNackCommand = 0x16,
  kFifoControl = 0x17,
  kBusy = 0x19,
  kLastNotified = 0x1A,
  kLastCommand = 0x1C,
  kDone = 0x1D,
  kErrors = 0x20,
  kCommandFifo = 0xE0,
  kDataFifo = 0xE2,
};

constexpr std::uint8_t kEnabled = 1, kFlushAll = 0xFD;
// A command's head is three bytes: the header with number and notify bit, the payload length, and
// the address byte whose lowest bit means read.
constexpr std::size_t kFifoBytes[] = {192, 64}, kHead = 3;
// The channel number is added to the done and error vectors, so they cover 30 to 33, 22 to 25 and
// 26 to 29. The refusal vector is shared, and kEvent tells which channel it was.
constexpr unsigned kDoneVectors[] = {30, 22}, kErrorVector = 26, kNackVector = 21;
constexpr std::uint64_t kTicksPerByte = 9 * machine::Clock::kTicksPerMicrosecond;

bool inPages(std::uint16_t number) { return number >= kFirstPage && number < kEvent; }

}  // namespace

BridgeChip::BridgeChip(machine::Machine& machine, SpmiMaster& master, Revision revision)
    : clock_(machine.clock), master_(master), revision_(revision) {
  master.slaves[kSlave] = this;
}

std::uint8_t& BridgeChip::at(unsigned channel, unsigned offset) {
  return registers[kFirstPage + 0x100 * channel + offset];
}

// Without its low two bits, an offset from 0xE0 to 0xE3 becomes 0xE0, which covers the command and
// data ports of both priorities.
bool BridgeChip::isFifo(std::uint16_t number) const { return inPages(number) && (number & 0xFC) == kCommandFifo; }

// A command whose time is already running still completes. Letting go of the line starts the next
// one that waits.
void BridgeChip::holdClock(unsigned channel, bool held) {
  channels_[channel].clockHeld = held;
  update(channel);
}

std::uint8_t BridgeChip::readRegister(std::uint16_t number) {
  if (!inPages(number)) return registers[number];
  Channel& channel = channels_[number >> 8 & 3];
  const unsigned offset = number & 0xFF;
  if (offset == kBusy) return channel.running.has_value();
  // The subtraction is unsigned, so an offset below the register wraps to a huge number and one
  // comparison checks both bounds.
  if (offset - kCommandOccupancy < 2) return channel.commands[offset - kCommandOccupancy].size();
  if (offset - kDataOccupancy < 2) return channel.data[offset - kDataOccupancy].size();
  if (offset - kDataFifo >= 2 || channel.data[offset - kDataFifo].empty()) return registers[number];
  std::deque<std::uint8_t>& data = channel.data[offset - kDataFifo];
  const std::uint8_t byte = data.front();
  data.pop_front();
  return byte;
}

void BridgeChip::writeRegister(std::uint16_t number, std::uint8_t value) {
  // Writing a one clears that event bit: 0b0101 written with 0b0001 leaves 0b0100.
  if (number == kEvent) registers[kEvent] &= ~value;
  if (!inPages(number)) return;
  // Number 0x32E1 is channel 2, offset 0xE1, priority 1. Offsets below the command FIFO wrap round
  // and count as plain registers.
  const unsigned index = number >> 8 & 3, offset = number & 0xFF, priority = offset - kCommandFifo;
  if (priority >= 2) {
    registers[number] = value;
    if (offset == kFifoControl) fifoControl(index, value);
  } else if (channels_[index].commands[priority].size() < kFifoBytes[priority]) {
    channels_[index].commands[priority].push_back(value);
    commandBytes.push_back(value);
  } else {
    // The byte that found the FIFO full is dropped, and does not appear in commandBytes either.
    at(index, kErrors) |= 1 << priority;
    master_.raise(kErrorVector + index);
  }
  // Any write in the pages may have completed a command, enabled the channel or ended a refusal,
  // so each one looks for work.
  update(index);
}

void BridgeChip::fifoControl(unsigned index, std::uint8_t value) {
  Channel& channel = channels_[index];
  for (const unsigned priority : {0, 1}) {
    // Bits 4 and 5 flush commands and data of priority 0, bits 6 and 7 those of priority 1.
    if (value & 0x20 << 2 * priority) channel.data[priority].clear();
    if (!(value & 0x10 << 2 * priority)) continue;
    std::deque<std::uint8_t>& fifo = channel.commands[priority];
    // The top bit of kNackCommand holds the priority of the refused command, so a flush of the
    // other priority leaves the channel stopped.
    const bool refused = channel.refused && at(index, kNackCommand) >> 7 == priority;
    if (at(index, kControl) != kEnabled || value == kFlushAll) fifo.clear();
    // A read's second command has the same number as its first.
    while (refused && commandSize(fifo) && idOf(fifo[0]) == (at(index, kNackCommand) & 0x3F))
      fifo.erase(fifo.begin(), fifo.begin() + commandSize(fifo));
    if (refused) at(index, kNackValid) = channel.refused = false;
  }
}

// Header 0x2D is command 2 on A0 and command 11 on B0.
std::uint8_t BridgeChip::idOf(std::uint8_t header) const { return header >> (revision_ == Revision::A0 ? 4 : 2); }

unsigned BridgeChip::payloadOf(const std::deque<std::uint8_t>& fifo) const {
  // A0 has the plain count in the second byte; B0 has the count less one in six bits. A 3 means
  // three bytes on A0 and four on B0.
  return revision_ == Revision::A0 ? fifo[1] : (fifo[1] & 0x3F) + 1;
}

std::size_t BridgeChip::commandSize(const std::deque<std::uint8_t>& fifo) const {
  if (fifo.size() < kHead) return 0;
  // A read carries no payload in the FIFO, since its length only says how much to fetch.
  const std::size_t size = kHead + (fifo[2] & 1 ? 0 : payloadOf(fifo));
  return size <= fifo.size() ? size : 0;
}

void BridgeChip::update(unsigned index) {
  Channel& channel = channels_[index];
  if (channel.running || channel.refused || channel.clockHeld || at(index, kControl) != kEnabled) return;
  // Priority 1 goes first whenever it has a whole command.
  for (const unsigned priority : {1, 0}) {
    if (!commandSize(channel.commands[priority])) continue;
    // The extra byte is the address: a payload of four takes 45 µs.
    channel.running = clock_.after((payloadOf(channel.commands[priority]) + 1) * kTicksPerByte, [=, this] {
      channels_[index].running.reset();
      // The FIFO may have been flushed during the wait, so the command is checked again. `running`
      // is reset before that, or the following update() would return at once.
      if (commandSize(channels_[index].commands[priority])) run(index, priority);
      update(index);
    });
    return;
  }
}

void BridgeChip::run(unsigned index, unsigned priority) {
  Channel& channel = channels_[index];
  std::deque<std::uint8_t>& fifo = channel.commands[priority];
  const std::uint8_t header = fifo[0], info = idOf(header) | priority << 7;
  const std::size_t size = commandSize(fifo);
  at(index, kLastCommand) = info;
  if (!channel.bus.run(I2CBus::kStart | fifo[2], channel.data[priority])) {
    // The refused command stays at the head of its FIFO, where fifoControl() finds it by its
    // number.
    channel.refused = true;
    at(index, kNackValid) = 0x80;
    at(index, kNackCommand) = info;
    registers[kEvent] |= 1 << index;
    return master_.raise(kNackVector);
  }

  if (fifo[2] & 1) channel.bus.run(I2CBus::kRead | payloadOf(fifo), channel.data[priority]);
  // For a read, size equals kHead and this loop does nothing.
  for (std::size_t i = kHead; i < size; ++i) channel.bus.run(fifo[i], channel.data[priority]);
  fifo.erase(fifo.begin(), fifo.begin() + size);
  at(index, kDone + priority) = fifo.empty();
  // The lowest header bit asks for a notification; without it the command ends with no interrupt.
  if (!(header & 1)) return;
  at(index, kLastNotified + priority) = idOf(header);
  master_.raise(kDoneVectors[priority] + index);
}

}  // namespace camhw
