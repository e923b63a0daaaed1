/*
 * Decides which chips answer on their I2C buses. Writes to the clock and shutdown lines and
 * changes in the power chip all end in update(), which works out the supply of the chips
 * registered with feed() afresh and passes it to their buses.
 */
#include "standins/camhw/board/Supplies.h"

#include <algorithm>

namespace camhw {
namespace {

constexpr std::uint64_t kClocks = 0x2'2BAA'4200, kClockPitch = 0x20, kShutdowns = 0x2'2BAA'8000;
constexpr int kNone = -1;

struct Needs {
  std::vector<std::uint16_t> enables;  // of the power chip
  int clock;                           // runs while its register is 0
  int shutdown;                        // an offset; released while its register is not 0
};

const Needs& needsOf(Supplies::Load load) {
  // In the order of Supplies::Load, which is the index. Three loads share clock 2.
  static const Needs kNeeds[] = {{{0x0302, 0x030B, 0x0304, 0x0305, 0x0902}, 0, 0x00},
                                 {{0x0302, 0x030B, 0x030C, 0x0308, 0x0307}, 1, 0x04},
                                 {{0x0303, 0x0306}, 2, 0x14},
                                 {{0x0309, 0x0904}, 2, 0x18},
                                 {{0x0900}, kNone, kNone},
                                 {{0x030B, 0x090A}, 2, kNone}};
  return kNeeds[load];
}

}  // namespace

Supplies::Supplies(machine::Machine& machine, PowerChip& powerChip) : powerChip_(powerChip) {
  constexpr std::uint64_t kClockBytes = 4 * kClockPitch, kShutdownBytes = 0x20;
  // The callbacks hold this object's address, so it must not move or go away while they can be
  // called.
  powerChip.onChange = clocks_.onChange = shutdowns_.onChange = [this] { update(); };
  machine.bus.attach(kClocks, kClockBytes, clocks_);
  machine.bus.attach(kShutdowns, kShutdownBytes, shutdowns_);
}

void Supplies::feed(Load load, machine::I2CBus& bus, std::uint8_t address) {
  chips_.push_back({load, bus, address});
  // Set at once, since update() runs only on a change.
  bus.setPowered(address, isFed(load));
}

bool Supplies::isFed(Load load) {
  const Needs& needs = needsOf(load);
  // For clock 2 the register at 0x40 must read 0, whereas a shutdown register must not.
  return std::ranges::all_of(needs.enables, [this](std::uint16_t enable) { return powerChip_.isOn(enable); }) &&
         (needs.clock == kNone || !clocks_.read(needs.clock * kClockPitch, 4)) &&
         (needs.shutdown == kNone || shutdowns_.read(needs.shutdown, 4));
}

void Supplies::update() {
  for (const Fed& chip : chips_) chip.bus.setPowered(chip.address, isFed(chip.load));
}

}  // namespace camhw
