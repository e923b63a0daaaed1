/*
 * Models a register block through which the firmware sets up sequences, each with its own
 * registers, timer and ring in memory. A chip's trigger, the timer or a written busy bit leads to
 * run(), then finish() hands the program to the bus and store() appends one sample to the ring.
 * update() derives the pending bits and two interrupt lines from the registers and the finished
 * runs, so it must follow a change to either.
 */
#include "standins/senshost/Sequencer.h"

#include <algorithm>

#include "standins/senshost/BusTime.h"

namespace senshost {
namespace {

constexpr std::uint64_t kSize = 0x4000;

constexpr std::uint64_t kControl = 0x00;
constexpr std::uint32_t kRunEnable = 1;
constexpr std::uint32_t kIdle = 1u << 4;
constexpr std::uint32_t kReset = 1u << 8;
constexpr std::uint32_t kHold = 1u << 24 | 1u << 28;

constexpr std::uint64_t kErrors = 0x0c;
constexpr std::uint64_t kThresholdPending = 0x14;
constexpr std::uint64_t kRunPending = 0x18;
constexpr std::uint64_t kFailing = 0x20;
constexpr std::uint32_t kValid = 1u << 31;

constexpr std::uint64_t kSequences = 0x100;
constexpr std::uint64_t kSequenceBytes = 0x80;

// A sequence's registers.
constexpr std::uint64_t kConfiguration = 0x00;
constexpr std::uint32_t kEnable = 1;
constexpr std::uint32_t kStopped = 1u << 1;
constexpr std::uint32_t kArmed = 1u << 2;
constexpr std::uint32_t kBusy = 1u << 4;  // writing 1 asks for a run
constexpr std::uint32_t kOnThreshold = 1u << 6;
constexpr std::uint32_t kOnRun = 1u << 8;
constexpr std::uint32_t kOverrun = 1u << 10;  // cleared by writing 1
constexpr std::uint32_t kFull = 1u << 11;
constexpr std::uint64_t kLines = 0x04;
constexpr std::uint64_t kOptions = 0x0c;
constexpr std::uint32_t kStamped = 1;
constexpr std::uint64_t kLastRun = 0x14;
constexpr std::uint64_t kPeriod = 0x1c;
constexpr std::uint64_t kPeriodTick = machine::Clock::kHz / 2'000'000;
constexpr std::uint64_t kProgram = 0x28;
constexpr std::uint64_t kProgramWords = 0x30;
constexpr std::uint64_t kRing = 0x34;
constexpr std::uint64_t kDataWords = 0x3c;
constexpr std::uint32_t kLoad = 1u << 20;
constexpr std::uint64_t kWritePointer = 0x40;
constexpr std::uint64_t kReadPointer = 0x48;
constexpr std::uint64_t kRingWords = 0x50;

}  // namespace

Sequencer::Sequencer(machine::Machine& machine, InterruptController& interrupts, const Wiring& wiring, Bus bus)
    : machine_(machine),
      interrupts_(interrupts),
      wiring_(wiring),
      bus_(std::move(bus)),
      timers_(wiring.sequences),
      ends_(wiring.sequences) {
  machine.bus.attach(wiring.base, kSize, *this);
}

std::uint64_t Sequencer::at(unsigned sequence, std::uint64_t offset) {
  return kSequences + kSequenceBytes * sequence + offset;
}

void Sequencer::trigger(unsigned sequence) {
  if (get(sequence, kConfiguration) & kArmed) run(sequence);
}

void Sequencer::fail(unsigned sequence, std::uint64_t status) {
  set(sequence, kLastRun, 1);
  Cells::write(kErrors, 8, status);
  interrupts_.setLevel(wiring_.errorLine, true);
}

bool Sequencer::isRunning() { return (Cells::read(kControl, 4) & (kRunEnable | kHold)) == kRunEnable; }

void Sequencer::run(unsigned sequence) {
  const std::uint32_t before = get(sequence, kConfiguration);
  // A busy bit that configure() has stored stays set here, and control() takes it up once the
  // engine runs.
  if (!(before & kEnable) || !isRunning()) return;
  set(sequence, kConfiguration, before | kBusy);
  if (stuck) return;
  if (!busWordTicks) return finish(sequence);

  // Runs wait for the bus. Who asks again before the end gets the same run.
  if (ends_[sequence] > machine_.clock.now()) return;
  const std::uint64_t words = 1 + (get(sequence, kProgramWords) & 0xffff);  // the first is for the start
  // Sequences share the bus one after the other: with the bus free at 1000, now at 900, four
  // program words and 10 ticks a word, the run ends at 1000 + 5 * 10 = 1050.
  busFree_ = ends_[sequence] = std::max(busFree_, machine_.clock.now()) + words * busWordTicks;
  machine_.clock.at(busFree_, [this, sequence] {
    // The firmware may have cleared the busy bit or stopped the engine since; then the program
    // never reaches the bus.
    if (get(sequence, kConfiguration) & kBusy && isRunning()) finish(sequence);
  });
}

void Sequencer::finish(unsigned sequence) {
  const std::uint32_t before = get(sequence, kConfiguration);
  const std::uint32_t words = get(sequence, kProgramWords) & 0xffff;
  const auto* program = memory(getAddress(sequence, kProgram), words);
  Words results;
  if (!bus_({program, words}, get(sequence, kLines), results)) {
    // A failed run stays busy and reports no end, so that control() can start it again.
    Cells::write(kFailing, 4, kValid | sequence);
    return;
  }
  set(sequence, kConfiguration, before & ~kBusy);
  // Comes after the busy bit is cleared from the older value, since that write would wipe the full
  // and overrun flags that this sets.
  store(sequence, results);
  if (before & kOnRun) finished_.insert(sequence);
  update();
}

void Sequencer::store(unsigned sequence, const Words& results) {
  const std::uint64_t now = machine_.clock.now();
  Words sample;
  if (get(sequence, kOptions) & kStamped) sample = {std::uint32_t(now >> 32), std::uint32_t(now)};
  sample.insert(sample.end(), results.begin(), results.end());
  // Pads with zeros or cuts, so the sample has the size by which hasReachedThreshold() divides.
  sample.resize(sampleWords(sequence));
  if (sample.empty()) return;

  const std::uint32_t size = get(sequence, kRingWords);
  const std::uint32_t used = usedWords(sequence);
  std::uint32_t configuration = get(sequence, kConfiguration);
  // A sample that doesn't fit is dropped whole. This also catches a ring of size 0 before the
  // remainder below divides by it.
  if (used + sample.size() > size) return set(sequence, kConfiguration, configuration | kOverrun);

  const std::uint64_t ring = getAddress(sequence, kRing);
  std::uint32_t index = (getAddress(sequence, kWritePointer) - ring) / 4;
  for (const std::uint32_t word : sample) {
    *memory(ring + 4 * index, 1) = word;
    index = (index + 1) % size;
  }
  Cells::write(at(sequence, kWritePointer), 8, ring + 4 * index);
  // The pointers of a full ring look like those of an empty one, so a flag must tell them apart.
  if (used + sample.size() == size) set(sequence, kConfiguration, configuration | kFull);
}

std::uint32_t* Sequencer::memory(std::uint64_t address, std::uint64_t words) const {
  return reinterpret_cast<std::uint32_t*>(machine_.memory.ofFirmware(address, 4 * words));
}

std::uint32_t Sequencer::sampleWords(unsigned sequence) {
  return (get(sequence, kDataWords) & ~kLoad) + (get(sequence, kOptions) & kStamped ? 2 : 0);
}

// The read pointer stands on the last word that was taken.
std::uint32_t Sequencer::usedWords(unsigned sequence) {
  const std::uint32_t size = get(sequence, kRingWords);
  if (!size) return 0;
  if (get(sequence, kConfiguration) & kFull) return size;
  const std::int64_t distance = getAddress(sequence, kWritePointer) - getAddress(sequence, kReadPointer);
  // In a ring of 8 words with the write pointer at word 2 and the read pointer at word 6, words 7,
  // 0 and 1 are unread: (-4 + 7) % 8 = 3.
  return (distance / 4 + size - 1) % size;
}

bool Sequencer::hasReachedThreshold(unsigned sequence) {
  const std::uint32_t threshold = get(sequence, kConfiguration) >> 16 & 0xff;
  const std::uint32_t words = sampleWords(sequence);
  // Counts whole samples: 25 words in samples of 8 reach a threshold of 3. A threshold or sample
  // size of 0 is never reached.
  return threshold && words && usedWords(sequence) / words >= threshold;
}

void Sequencer::update() {
  std::uint32_t thresholds = 0;
  std::uint32_t runs = 0;
  for (unsigned sequence = 0; sequence < wiring_.sequences; ++sequence) {
    const bool enabled = get(sequence, kConfiguration) & kOnThreshold;
    // Each sequence owns every second bit: sequence 3 has bit 6.
    if (enabled && hasReachedThreshold(sequence)) thresholds |= 1u << 2 * sequence;
    if (finished_.count(sequence)) runs |= 1u << 2 * sequence;
  }
  Cells::write(kThresholdPending, 4, thresholds);
  Cells::write(kRunPending, 4, runs);
  interrupts_.setLevel(wiring_.thresholdLine, thresholds);
  interrupts_.setLevel(wiring_.runLine, runs);
}

void Sequencer::schedule(unsigned sequence) {
  // Otherwise a changed period would leave two timers running.
  machine_.clock.cancel(timers_[sequence]);
  const std::uint32_t period = get(sequence, kPeriod);
  if (!(period & kValid) || !(get(sequence, kConfiguration) & kEnable)) return;
  // The register holds one less than the period: 999 gives 1000 half microseconds, or 500 µs.
  timers_[sequence] = machine_.clock.after(((period & ~kValid) + 1) * kPeriodTick, [this, sequence] {
    run(sequence);
    schedule(sequence);
  });
}

void Sequencer::configure(unsigned sequence, std::uint32_t value) {
  const std::uint32_t before = get(sequence, kConfiguration);
  const bool stops = before & ~value & kEnable;
  const bool failed = Cells::read(kFailing, 4) & kValid;  // what failed stays busy until it runs to its end
  // These flags aren't taken over as written; the next lines bring back those that still hold.
  std::uint32_t after = value & ~(kStopped | kFull | kOverrun);
  // Disabling the sequence drops a run pending from before, unless a failure is recorded.
  after |= before & (kFull | (stops && !failed ? 0 : kBusy));
  after |= before & ~value & kOverrun;
  if (!(value & kEnable)) after |= kStopped;
  set(sequence, kConfiguration, after);

  // Clearing this interrupt's enable bit is how the firmware acknowledges a finished run.
  if (!(after & kOnRun)) finished_.erase(sequence);
  // Only a change of the enable bit touches the timer, so other writes don't shift the period.
  if ((before ^ after) & kEnable) schedule(sequence);
  if (after & kBusy) run(sequence);
  update();
}

void Sequencer::control(std::uint32_t value) {
  Cells::write(kControl, 4, value & kRunEnable ? value & ~kIdle : value | kIdle);
  if (value & kReset) {
    Cells::write(kFailing, 4, 0);
    Cells::write(kErrors, 8, 0);
    interrupts_.setLevel(wiring_.errorLine, false);
  }
  for (unsigned sequence = 0; sequence < wiring_.sequences; ++sequence)
    if (get(sequence, kConfiguration) & kBusy) run(sequence);
}

void Sequencer::load(unsigned sequence) {
  set(sequence, kDataWords, get(sequence, kDataWords) & ~kLoad);
  Cells::write(at(sequence, kWritePointer), 8, getAddress(sequence, kRing));
  makeRoom(sequence);
}

void Sequencer::makeRoom(unsigned sequence) {
  set(sequence, kConfiguration, get(sequence, kConfiguration) & ~kFull);
  update();
}

void Sequencer::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  if (offset == kControl) return control(value);
  // Offset 0x1c8 gives sequence 1 and, by the remainder, register 0x48. Below kSequences the
  // subtraction wraps, so the next line tests for that first.
  const unsigned sequence = (offset - kSequences) / kSequenceBytes;
  const bool isGlobal = offset < kSequences || sequence >= wiring_.sequences;
  if (!isGlobal && offset % kSequenceBytes == kConfiguration) return configure(sequence, value);

  // Stored first, since the handlers below read the registers back.
  Cells::write(offset, bytes, value);
  if (isGlobal) return;
  switch (offset % kSequenceBytes) {
    case kDataWords:
      return value & kLoad ? load(sequence) : update();
    case kReadPointer + 4:  // the higher half comes last
      return makeRoom(sequence);
    case kPeriod:
      return schedule(sequence);
  }
}

}  // namespace senshost
