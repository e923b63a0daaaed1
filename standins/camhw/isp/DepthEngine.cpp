/*
 * Stands in for the depth hardware behind its registers. A write to a start register schedules one
 * pass on the machine's clock, and the pass does its work when that time is up. It then reads the
 * enables, descriptors and geometry, fills the maps in firmware memory, updates the counters and
 * raises the interrupt. Registers and scene thus count as they are at the end of a pass, not at
 * its start.
 */
#include "standins/camhw/isp/DepthEngine.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace camhw {
namespace {

constexpr std::uint64_t kBytes = 0x1F310;
constexpr double kNearestMetres = 0.1;
constexpr unsigned kInterrupt = 14, kChannels = 15, kDistances = 1, kPointsChannel = 5;
constexpr std::uint64_t kPassTicks = 3000 * machine::Clock::kTicksPerMicrosecond;
constexpr std::uint64_t kStarts[] = {0x3C, 0x40, 0x50};
constexpr std::uint64_t kDepthBin0 = 0x8050, kEnables = 0x1A000, kStatus = 0x1A0A8, kCounters = 0x1A0D0;
constexpr std::uint64_t kDisparityScale = 0x16014, kInfinity = 0x16020, kInverseDepthScale = 0x1B038;
constexpr std::uint64_t kMapType = 0x1A008, kHalfFloat = 3;
constexpr std::uint64_t kDescriptors = 0x1F040, kDescriptorBytes = 48, kAddress = 0x14, kStride = 0x18, kSize = 0x20;

// A signed number in the low `width` bits of a register.
double fixed(machine::Cells& cells, std::uint64_t offset, unsigned width, int fractionBits) {
  // Shifting the field to the top puts its sign bit in bit 31, and the exponent undoes the shift.
  // With 21 bits and 10 of fraction, 0x1FFC00 gives -1.
  const auto top = static_cast<std::uint32_t>(cells.read(offset, 4) << (32 - width));
  return std::ldexp(static_cast<std::int32_t>(top), static_cast<int>(width) - 32 - fractionBits);
}

// The half-precision pattern of a number from 2^-14 to 65504.
std::uint16_t halfOf(double number) {
  constexpr int kBias = 15, kFractionBits = 10;
  const int exponent = std::ilogb(number);
  const double fraction = std::ldexp(number, -exponent) - 1;
  // The exponent lies directly above the fraction, so one scaled sum forms both, and a fraction
  // that rounds up carries into the exponent. 1.5 gives 15.5 * 1024 = 0x3E00.
  return static_cast<std::uint16_t>(std::lround(std::ldexp(exponent + kBias + fraction, kFractionBits)));
}

}  // namespace

DepthEngine::DepthEngine(machine::Machine& machine, InterruptLines lines, const Scene& scene)
    : machine_(machine), lines_(std::move(lines)), scene_(scene) {
  machine.bus.attach(kBase, kBytes, *this);
}

void DepthEngine::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  Cells::write(offset, bytes, value);
  // Writing any value to the status register lowers the interrupt.
  if (offset == kStatus) lines_(kInterrupt, false);
  // A start during a pass is dropped, not queued.
  if (running_ || !(value & 1) || !std::ranges::count(kStarts, offset)) return;
  running_ = true;
  ++passes;
  machine_.clock.after(kPassTicks, [this] { finish(); });
}

void DepthEngine::finish() {
  running_ = false;
  // A hung pass leaves maps, counters and interrupt alone, but a new start is accepted.
  if (hangs) return;
  for (unsigned channel = 0; channel < kChannels; ++channel)
    if (read(kEnables, 4) >> channel & 1) output(channel);
  Cells::write(kCounters + 8 * kPointsChannel, 4, points.size());
  Cells::write(kDepthBin0, 4, scene_.metres < kNearestMetres ? 0 : pixelsWithDepth);
  // Raised last, so that a handler finds the maps and counters complete.
  lines_(kInterrupt, true);
}

void DepthEngine::output(unsigned channel) {
  // The first two channels have their descriptors swapped: channel 0 uses the one at 0x1F070,
  // channel 1 that at 0x1F040.
  const std::uint64_t descriptor = kDescriptors + kDescriptorBytes * (channel < 2 ? channel ^ 1 : channel);
  const std::uint64_t address = read(descriptor + kAddress, 4) & ~63ull, stride = read(descriptor + kStride, 4);
  const std::uint64_t size = read(descriptor + kSize, 4), width = size & 0x3FFF, height = size >> 16 & 0x3FFF;
  if (channel == kPointsChannel) {
    // Here the width counts entries of 8 bytes. The list is cut to it, while the counter still
    // reports all points.
    const std::size_t count = std::min(points.size(), width);
    if (auto* list = machine_.memory.ofFirmware(address, 8 * count); list && count)
      std::memcpy(list, points.data(), 8 * count);
    return;
  }
  const std::uint16_t ground = sampleAt(channel, scene_.metres);
  const std::uint16_t block = scene_.block ? sampleAt(channel, scene_.block->metres) : ground;
  const Region part = scene_.block ? scene_.block->region : Region{};
  const auto within = [](std::uint64_t position, std::uint64_t length, double start, double share) {
    // Tests the pixel's centre: of 4 pixels, a start of 0.25 and a share of 0.5 take 1 and 2.
    const double place = (position + 0.5) / length - start;
    return place >= 0 && place < share;
  };
  for (std::uint64_t row = 0; row < height; ++row) {
    auto* line = machine_.memory.ofFirmware(address + row * stride, 2 * width);
    const bool rowHasBlock = within(row, height, part.y, part.height);
    for (std::uint64_t x = 0; line && x < width; ++x) {
      sample = rowHasBlock && within(x, width, part.x, part.width) ? block : ground;
      std::memcpy(line + 2 * x, &sample, sizeof sample);
    }
  }
}

// A map of distances counts in 1/8 mm, the others in 1/32 of a disparity. Half-precision floats are whole units.
std::uint16_t DepthEngine::sampleAt(unsigned channel, double metres) {
  constexpr double kPerMillimetre = 8, kPerDisparity = 32;
  const bool isDistance = channel == kDistances;
  const double value = isDistance ? 1000 * metres : disparityAt(std::max(metres, kNearestMetres));
  // Too near, a distance becomes 0, whereas a disparity stays at its value for 0.1 m.
  if (isDistance && metres < kNearestMetres) return 0;
  if ((read(kMapType, 4) & 3) == kHalfFloat) return value > 0 ? halfOf(value) : 0;
  const double scaled = std::round((isDistance ? kPerMillimetre : kPerDisparity) * value);
  // Distances saturate just below 8.2 m; 2 m gives 16000.
  return static_cast<std::uint16_t>(std::clamp(scaled, 0.0, 65535.0));
}

// The front pair's registers say where infinity lies, and what inverse depth, in 1/mm, a unit of disparity stands for.
// The rear pair's are fixed, and so is its scale.
double DepthEngine::disparityAt(double metres) {
  constexpr double kRearInfinity = 58.952, kRearPerDioptre = 13.0476;
  const double infinity = fixed(*this, kInfinity, 21, 10), scale = fixed(*this, kDisparityScale, 24, 20);
  const double perUnit = fixed(*this, kInverseDepthScale, 32, 38);
  // If either register is zero, the rear pair's constants apply: 1 m gives about 72, stored as
  // 2304.
  return infinity != 0 && perUnit != 0 ? infinity - scale / (1000 * metres * perUnit)
                                       : kRearInfinity + kRearPerDioptre / metres;
}

}  // namespace camhw
