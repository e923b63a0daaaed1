#include "standins/senshost/SystemLog.h"

#include <cstring>

#include "standins/senshost/Host.h"

namespace senshost {
namespace {

constexpr std::uint32_t kEndpoint = 2;
constexpr std::uint64_t kConsumed = std::uint64_t{1} << 54;
constexpr std::size_t kTextOffset = 32;
constexpr std::size_t kSourceOffset = 8;
constexpr std::size_t kSourceSize = kTextOffset - kSourceOffset;

std::string textAt(const std::uint8_t* bytes, std::size_t size) {
  const auto* text = reinterpret_cast<const char*>(bytes);
  return {text, strnlen(text, size)};
}

}  // namespace

SystemLog::SystemLog(HostMessages& messages, machine::SharedMemory& memory) : messages_(messages), memory_(memory) {
  messages.serve(kEndpoint, [this](std::uint64_t message) { take(message); });
}

void SystemLog::take(std::uint64_t message) {
  const auto low = static_cast<std::uint32_t>(message);
  switch (message >> 54 & 3) {
    case 0: {
      const SharedBuffer named = SharedBuffer::named(message);
      if (named.address) {
        buffer = named;
        return;
      }
      if (onRequest) return onRequest(named.size);
      return give({memory_.allocate(named.size, Host::kBufferAlignment), named.size});
    }
    case 1:
      return onEntry ? onEntry(low) : read(low);
    case 2:
      textSize = message >> 24 & 0xffffff;
      count = message & 0xffffff;
      return;
  }
}

void SystemLog::give(SharedBuffer memory) {
  buffer = memory;
  messages_.send(kEndpoint, memory.address & 0xfff'ffff'ffff);
}

void SystemLog::read(std::uint32_t place) {
  const std::size_t size = kTextOffset + textSize;
  const std::uint8_t* entry = place < count ? memory_.at(buffer.address + place * size, size) : nullptr;
  if (!entry) return;
  std::uint32_t level;
  std::memcpy(&level, entry, sizeof level);
  entries.push_back({level, textAt(entry + kSourceOffset, kSourceSize), textAt(entry + kTextOffset, textSize)});
  messages_.send(kEndpoint, kConsumed | place);
}

}  // namespace senshost
