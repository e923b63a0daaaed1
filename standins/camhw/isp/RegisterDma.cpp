/*
 * Plays a queue of commands that either copy memory or walk through packets of register accesses.
 * A write to the command register queues a command, and a clock callback takes the front one,
 * executes it and sets the timer for the next. Packets end in transfer, which moves words between
 * the host's memory and a bank. Completion shows in a counter and a status bit, which drives the
 * interrupt line together with the enable register.
 */
#include "standins/camhw/isp/RegisterDma.h"

#include <algorithm>
#include <cstring>

#include "camfirm/drivers/FE/TopLevelRegisters.h"

using namespace PIODMARegisters;

namespace camhw {
namespace {

constexpr std::uint64_t kBlockBytes = 0x100;
constexpr std::uint64_t kCommandTicks = 4 * machine::Clock::kTicksPerMicrosecond;
constexpr std::uint32_t kCommandDone = 1;

}  // namespace

RegisterDma::RegisterDma(machine::Machine& machine, unsigned engine, std::span<TableMemory, kIspBanks> banks,
                         InterruptLines lines)
    : machine_(machine), banks_(banks), lines_(std::move(lines)), line_(Interrupt(engine)) {
  machine.bus.attach(Engine(engine), kBlockBytes, *this);
}

std::uint64_t RegisterDma::read(std::uint64_t offset, unsigned bytes) {
  const auto used = static_cast<unsigned>(commands_.size());
  // The minimum matters when slots is lowered below the number of queued commands: the unsigned
  // difference would wrap. With 3 commands in 32 slots, 29 are free.
  if (offset == kStatus) return kFreeSlots.Of(slots - std::min(used, slots)) | kCompleted.Of(completed_);
  return offset == kInterruptStatus ? interruptStatus_ : Cells::read(offset, bytes);
}

void RegisterDma::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  Cells::write(offset, bytes, value);
  if (offset == kInterruptStatus) interruptStatus_ &= ~value;
  if (offset == kInterruptStatus || offset == kInterruptEnable) updateLine();
  if (offset != kCommand || !(value & kStart) || commands_.size() >= slots) return;
  const auto word = [this](std::uint32_t at) { return static_cast<std::uint32_t>(Cells::read(at, 4)); };
  // The addresses are copied now, so they must be written before the command, and the registers
  // can be reused while it waits.
  commands_.push_back({word(kCommand), word(kFirstAddress), word(kSecondAddress)});
  // Only the first command sets the timer. Later ones are reached by the callback in schedule.
  if (commands_.size() == 1) schedule();
}

void RegisterDma::schedule() {
  machine_.clock.after(kCommandTicks, [this] {
    const Command command = commands_.front();
    commands_.pop_front();
    execute(command);
    if (!commands_.empty()) schedule();
    // Commands that don't ask for an interrupt are not counted as completed either.
    if (!(command.word & kRaiseInterrupt)) return;
    ++completed_;
    interruptStatus_ |= kCommandDone;
    updateLine();
  });
}

void RegisterDma::updateLine() { lines_(line_, interruptStatus_ & Cells::read(kInterruptEnable, 4)); }

std::span<std::uint32_t> RegisterDma::memory(std::uint64_t address, std::uint32_t words) const {
  auto* first = reinterpret_cast<std::uint32_t*>(machine_.memory.at(address, 4ull * words));
  return {first, first ? words : 0};
}

void RegisterDma::execute(const Command& command) {
  const std::uint32_t length = kLength.Get(command.word);
  if (!(command.word & kMemoryCopy)) return walk(memory(command.first, length), command.word & kReadback);
  // The length counts bytes for a copy, but words for packets. The two ranges may overlap, hence
  // memmove.
  const auto from = memory(command.first, length / 4), to = memory(command.second, length / 4);
  if (!from.empty() && !to.empty()) std::memmove(to.data(), from.data(), from.size_bytes());
}

void RegisterDma::walk(std::span<std::uint32_t> packets, bool readback) {
  using Classic = PIODMA_PacketHeader_u;
  using Generic = PIODMA_Generic_PacketHeader_u;
  while (!packets.empty()) {
    const std::uint32_t header = packets[0];
    const bool generic = Generic::kKind.Get(header) == Generic::kGeneric;
    // A classic packet carries its data behind one header word: a field of 3 means 4 data words, 5
    // in all. A generic one is just a header that points to its data.
    const std::size_t words = generic ? sizeof(Generic) / 4 : Classic::kWordsLessOne.Get(header) + 2;
    if (words > packets.size()) return;
    if (generic) {
      Generic packet;
      std::memcpy(&packet, packets.data(), sizeof packet);
      if (packet.Get(Generic::kSourceSpace) == Generic::kMemory)
        transfer(memory(packet.Source(), packet.Bytes() / 4), packet.Get(Generic::kDestinationSpace),
                 packet.Destination(), packet.Get(Generic::kDestinationIncrements), readback);
    } else {
      transfer(packets.subspan(1, words - 1), Classic::kBank.Get(header), 4 * Classic::kWordOffset.Get(header),
               Classic::kIncrement.Get(header), false);
    }
    packets = packets.subspan(words);
  }
}

void RegisterDma::transfer(std::span<std::uint32_t> data, unsigned bank, std::uint64_t offset, bool increment,
                           bool readback) {
  if (bank >= kIspBanks) return;
  for (std::uint32_t& word : data) {
    if (offset >= kIspBankBytes) return;
    // A readback fills the host's words from the bank. Writes to the top-level registers go over
    // the bus, while the others go straight to the bank's memory.
    if (readback)
      word = static_cast<std::uint32_t>(banks_[bank].read(offset, 4));
    else if (offset < IspTopLevel::kBytes)
      machine_.bus.write(IspBankAddress(bank) + offset, 4, word);
    else
      banks_[bank].write(offset, 4, word);
    // Without the increment, all words go to the same register in turn.
    if (increment) offset += 4;
  }
}

}  // namespace camhw
