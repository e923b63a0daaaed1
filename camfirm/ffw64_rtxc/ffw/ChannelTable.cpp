#include "camfirm/ffw64_rtxc/ffw/ChannelTable.h"

#include <cstring>
#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "interproc/HostHandshake.h"

namespace {

constexpr std::uint64_t kAlignment = 64;

struct Channel {
  const char* name;
  sChannelDescriptor::Type type;
  std::uint32_t group;
  std::uint32_t entries;
};

constexpr Channel kChannels[] = {
    {"TERMINAL", sChannelDescriptor::OneWay, 0, 512},       {"IO", sChannelDescriptor::HostToFirmware, 1, 8},
    {"DEBUG", sChannelDescriptor::HostToFirmware, 1, 8},    {"BUF_H2T", sChannelDescriptor::HostToFirmware, 2, 64},
    {"BUF_T2H", sChannelDescriptor::FirmwareToHost, 3, 64}, {"SHAREDMALLOC", sChannelDescriptor::FirmwareToHost, 3, 8},
    {"IO_T2H", sChannelDescriptor::FirmwareToHost, 3, 8},
};
static_assert(std::size(kChannels) == HostHandshake::kChannels);

constexpr std::uint64_t TableBytes() {
  std::uint64_t bytes = sizeof(sChannelDescriptor) * std::size(kChannels);
  for (const Channel& channel : kChannels) bytes += channel.entries * sizeof(sRingEntry);
  return bytes;
}

}  // namespace

std::uint64_t ChannelTableSizeGet(std::uint64_t* channels) {
  *channels = std::size(kChannels);
  return TableBytes() + kAlignment;
}

void* ChannelTableCreate(void* memory) {
  const std::uintptr_t table = RoundUp(reinterpret_cast<std::uintptr_t>(memory), kAlignment);
  auto* descriptor = reinterpret_cast<sChannelDescriptor*>(table);
  std::uint64_t ring = table + sizeof(sChannelDescriptor) * std::size(kChannels);
  for (const Channel& channel : kChannels) {
    std::strncpy(descriptor->name, channel.name, sizeof descriptor->name);
    descriptor->type = channel.type;
    descriptor->group = channel.group;
    descriptor->entries = channel.entries;
    descriptor->ring = static_cast<std::uint32_t>(ring);
    ring += channel.entries * sizeof(sRingEntry);
    ++descriptor;
  }
  return reinterpret_cast<void*>(table);
}

std::uint32_t TypeAdjust(bool peerView, std::uint32_t type) {
  if (!peerView || type > sChannelDescriptor::OneWay) return type;
  return type == sChannelDescriptor::HostToFirmware ? sChannelDescriptor::FirmwareToHost
                                                    : sChannelDescriptor::HostToFirmware;
}
