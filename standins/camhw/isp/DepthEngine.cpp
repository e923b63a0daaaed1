#include "standins/camhw/isp/DepthEngine.h"

#include <algorithm>
#include <cstring>

namespace camhw {
namespace {

constexpr std::uint64_t kBytes = 0x1F310;
constexpr double kNearestMetres = 0.1;
constexpr unsigned kInterrupt = 14, kChannels = 15, kPointsChannel = 5;
constexpr std::uint64_t kPassTicks = 3000 * machine::Clock::kTicksPerMicrosecond;
constexpr std::uint64_t kStarts[] = {0x3C, 0x40, 0x50};
constexpr std::uint64_t kDepthBin0 = 0x8050, kEnables = 0x1A000, kStatus = 0x1A0A8, kCounters = 0x1A0D0;
constexpr std::uint64_t kDescriptors = 0x1F040, kDescriptorBytes = 48, kAddress = 0x14, kStride = 0x18, kSize = 0x20;

}  // namespace

DepthEngine::DepthEngine(machine::Machine& machine, InterruptLines lines, const Scene& scene)
    : machine_(machine), lines_(std::move(lines)), scene_(scene) {
  machine.bus.attach(kBase, kBytes, *this);
}

void DepthEngine::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  Cells::write(offset, bytes, value);
  if (offset == kStatus) lines_(kInterrupt, false);
  if (running_ || !(value & 1) || !std::ranges::count(kStarts, offset)) return;
  running_ = true;
  ++passes;
  machine_.clock.after(kPassTicks, [this] { finish(); });
}

void DepthEngine::finish() {
  running_ = false;
  if (hangs) return;
  for (unsigned channel = 0; channel < kChannels; ++channel)
    if (read(kEnables, 4) >> channel & 1) output(channel);
  Cells::write(kCounters + 8 * kPointsChannel, 4, points.size());
  Cells::write(kDepthBin0, 4, scene_.metres < kNearestMetres ? 0 : pixelsWithDepth);
  lines_(kInterrupt, true);
}

void DepthEngine::output(unsigned channel) {
  const std::uint64_t descriptor = kDescriptors + kDescriptorBytes * (channel < 2 ? channel ^ 1 : channel);
  const std::uint64_t address = read(descriptor + kAddress, 4) & ~63ull, stride = read(descriptor + kStride, 4);
  const std::uint64_t size = read(descriptor + kSize, 4), width = size & 0x3FFF, height = size >> 16 & 0x3FFF;
  if (channel == kPointsChannel) {
    const std::size_t count = std::min(points.size(), width);
    if (auto* list = machine_.memory.ofFirmware(address, 8 * count); list && count)
      std::memcpy(list, points.data(), 8 * count);
    return;
  }
  const auto disparity = static_cast<std::uint16_t>(sample / std::max(scene_.metres, kNearestMetres));
  for (std::uint64_t row = 0; row < height; ++row)
    if (auto* line = machine_.memory.ofFirmware(address + row * stride, 2 * width))
      for (std::uint64_t x = 0; x < width; ++x) std::memcpy(line + 2 * x, &disparity, sizeof disparity);
}

}  // namespace camhw
