/*
 * Models the ISP's common registers: starting jobs, showing which sources are busy, and combining
 * status bits into interrupt lines. Each word has a role that decides what a bus write does to it,
 * while the model's own code sets words through at, past these roles. A write to a go register
 * reaches start, which calls the source's handler or schedules finish. Each change of status or
 * enable bits ends in updateLines.
 */
#include "standins/camhw/isp/TopLevel.h"

using namespace IspTopLevel;

namespace camhw {
namespace {

constexpr std::uint32_t kChip11 = 0x000B'0000;
constexpr std::uint64_t kResetRegister = kIspRegisterBase + 0x2A'4300;
constexpr std::uint32_t kStatisticsUnits = 0x6000;  // their bits in it
constexpr std::uint64_t kJobTicks = 1000 * machine::Clock::kTicksPerMicrosecond;

// Relies on the order of the enumeration, where the sources that read memory come last.
bool readsMemory(eDataSource source) { return Number(source) >= Number(eDataSource::RawInput0); }

}  // namespace

TopLevel::TopLevel(machine::Machine& machine, InterruptLines lines) : machine_(machine), lines_(std::move(lines)) {
  at(kIdentity) = kChip11;
  for (const std::uint32_t offset : {kIdentity, kBusySources, kBusyDestinations}) roles_[offset / 4] = Role::ReadOnly;
  for (const std::uint32_t offset : {kAxiFrontEndError, kAxiFrontEndWriteError, kAxiBackEndError})
    roles_[offset / 4] = Role::Status;
  for (const sAispInterruptSourceRegs& source : sAispInterruptLine) {
    roles_[source.status / 4] = Role::Status;
    roles_[source.enable / 4] = Role::Enable;
  }
  // The roles are in place before the bus is attached, as write looks them up for each access.
  for (std::uint32_t source = kFirstEngineSource; source < kDataSources; ++source)
    roles_[GoWord(eDataSource{source}) / 4] = Role::Go;
  machine.bus.attach(kIspRegisterBase, kBytes, *this);
  machine.bus.attach(kResetRegister, sizeof(std::uint32_t), resetRegister_);
}

void TopLevel::ResetRegister::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  Cells::write(offset, bytes, value);
  // A reset of the statistics units alone, bits 13 and 14, or a write of zero leaves the jobs
  // alone. Any other bit clears the busy sources before onReset runs, so the callback finds them
  // idle.
  if (!(value & ~kStatisticsUnits)) return;
  top.at(kBusySources) = 0;
  if (top.onReset) top.onReset();
}

// A read inside a word gets the upper part: offset 2 shifts by 16 bits.
std::uint64_t TopLevel::read(std::uint64_t offset, unsigned) { return words_[offset / 4] >> 8 * (offset % 4); }

void TopLevel::write(std::uint64_t offset, unsigned, std::uint64_t wide) {
  const auto value = static_cast<std::uint32_t>(wide);
  std::uint32_t& word = words_[offset / 4];
  switch (roles_[offset / 4]) {
    case Role::Plain:
      word = value;
      break;
    case Role::ReadOnly:
      break;
    case Role::Status:
      // Writing ones clears them: a status of 0xF becomes 0xA after a write of 5. The line drops
      // once no enabled bit is left on it.
      word &= ~value;
      updateLines();
      break;
    case Role::Enable:
      word = value;
      updateLines();
      break;
    case Role::Go:
      // The go bit isn't kept, so software reads it back as 0. The source's number is the distance
      // from the first go register in words.
      word = kGo.With(value, 0);
      if (kGo.Get(value)) start(eDataSource{static_cast<std::uint32_t>(offset - GoWord(eDataSource{0})) / 4}, value);
      break;
  }
}

void TopLevel::start(eDataSource source, std::uint32_t go) {
  // The extended register continues the destination field, so its bit 0 becomes the first bit
  // above those of the go word.
  const std::uint32_t destinations = kGoDestinations.Get(go) | word(ExtendedDestinations(source))
                                                                   << kGoDestinations.width;
  if (readsMemory(source)) at(kBusySources) |= SourceDoneBit(source);
  // With a handler, ending the job is up to the handler. Without one, a source that reads memory
  // is done after a millisecond, so software that waits for it gets its interrupt; other sources
  // do nothing.
  if (const GoHandler& handler = handlers_[Number(source)])
    handler({source, kGoBank.Get(go), destinations});
  else if (readsMemory(source))
    machine_.clock.after(kJobTicks, [this, source] { finish(source); });
}

void TopLevel::finish(eDataSource source) {
  // Busy goes first, because raise can drive the interrupt line at once.
  at(kBusySources) &= ~SourceDoneBit(source);
  raise(kSourceDoneStatus, SourceDoneBit(source));
}

void TopLevel::raise(std::uint32_t statusRegister, std::uint32_t bits) {
  // Bits add up until software clears them. Even a call without bits reports the lines that are
  // still high again.
  at(statusRegister) |= bits;
  updateLines();
}

void TopLevel::stampFrame(unsigned port) {
  for (const std::uint32_t half : {0, 4})
    at(FrameTimeCode(port) + half) =
        static_cast<std::uint32_t>(machine_.bus.read(kIspRegisterBase + kTimeCode + half, 4));
}

// The interrupt controller forgets a line when it delivers it, so one that is still high is raised anew.
void TopLevel::updateLines() {
  std::bitset<kIspLines> high;
  for (const sAispInterruptSourceRegs& source : sAispInterruptLine)
    if (word(source.status) & word(source.enable) & source.mask) high.set(source.line - kIspFirstLine);
  // A line that falls is reported once as low; one that was low and stays low isn't reported.
  for (unsigned i = 0; i < kIspLines; ++i)
    if (high[i] || raised_[i]) lines_(kIspFirstLine + i, high[i]);
  raised_ = high;
}

}  // namespace camhw
