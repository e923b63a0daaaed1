/*
 * Models the pins' registers and turns their levels into interrupts. A pin's register holds its
 * level in bit 0, its mode in bits 1 to 3 and its group in bits 16 to 18. drive() and write()
 * detect events, raise() marks them as pending, and update() makes the group's line follow its
 * pending bits. Levels driven from outside are kept in inputs_ and merged in on reading.
 */
#include "standins/senshost/Gpio.h"

namespace senshost {
namespace {

constexpr std::uint64_t kBase = 0x2'4A82'0000;
constexpr std::uint64_t kSize = 0x1000;

constexpr std::uint64_t kPending = 0x800;  // cleared by writing 1
constexpr std::uint64_t kPendingSize = 0x200;
constexpr std::uint64_t kGroupBytes = 64;
constexpr std::uint32_t kFirstLine = InterruptController::line(8);

// A pin's register.
constexpr std::uint64_t pinRegister(unsigned pin) { return 4 * pin; }
constexpr unsigned modeOf(std::uint64_t value) { return value >> 1 & 7; }
constexpr unsigned groupOf(std::uint64_t value) { return value >> 16 & 7; }
enum Mode { kOutput = 1, kHigh, kLow, kRising, kFalling, kBothEdges };

}  // namespace

Gpio::Gpio(machine::Machine& machine, InterruptController& interrupts) : interrupts_(interrupts) {
  machine.bus.attach(kBase, kSize, *this);
}

void Gpio::drive(unsigned pin, bool level) {
  // An unchanged level is no edge and must not raise anything again.
  if (inputs_[pin] == level) return;
  inputs_[pin] = level;
  const unsigned mode = modeOf(Cells::read(pinRegister(pin), 4));
  if (mode == kBothEdges || mode == (level ? kHigh : kLow) || mode == (level ? kRising : kFalling)) raise(pin);
}

bool Gpio::level(unsigned pin) { return read(pinRegister(pin), 4) & 1; }

void Gpio::raise(unsigned pin) {
  const unsigned group = groupOf(Cells::read(pinRegister(pin), 4));
  // Each group has 64 bytes of pending bits, 32 pins to a word: pin 37 in group 2 is bit 5 of the
  // word at 0x800 + 128 + 4 = 0x884.
  const std::uint64_t pending = kPending + kGroupBytes * group + pin / 32 * 4;
  Cells::write(pending, 4, Cells::read(pending, 4) | 1u << pin % 32);
  update(group);
}

// The line stays up until the last pending bit of the group is cleared.
void Gpio::update(unsigned group) {
  bool raised = false;
  for (unsigned bank = 0; bank < kPins / 32; ++bank)
    raised |= Cells::read(kPending + kGroupBytes * group + 4 * bank, 4) != 0;
  interrupts_.setLevel(kFirstLine + group, raised);
}

std::uint64_t Gpio::read(std::uint64_t offset, unsigned bytes) {
  const std::uint64_t value = Cells::read(offset, bytes);
  // Outputs, and pins wired as such whatever their mode, show the bit that was written. Other pins
  // show the driven level.
  if (offset >= pinRegister(kPins) || modeOf(value) == kOutput || outputs_.contains(offset / 4)) return value;
  return (value & ~std::uint64_t{1}) | inputs_[offset / 4];
}

void Gpio::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  // The subtraction is unsigned, so offsets below kPending wrap to huge values and one comparison
  // checks both ends.
  if (offset - kPending < kPendingSize) {
    Cells::write(offset, bytes, Cells::read(offset, bytes) & ~value);
    return update((offset - kPending) / kGroupBytes);
  }
  // Must be worked out before the write replaces the old level.
  const bool levelChanges = (Cells::read(offset, bytes) ^ value) & 1;
  Cells::write(offset, bytes, value);
  if (offset >= pinRegister(kPins)) return;
  const unsigned pin = offset / 4;
  // Comes after the write, so that the callback finds the new level.
  if (levelChanges && outputs_.contains(pin)) outputs_[pin]();
  // drive() acts only on changes, so a level mode that is set while the input already has that
  // level must raise here.
  if (modeOf(value) == (inputs_[pin] ? kHigh : kLow)) raise(pin);
}

}  // namespace senshost
