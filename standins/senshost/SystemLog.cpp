/*
 * Collects the firmware's log from a shared buffer of equally long entries. Messages give the
 * buffer, the layout and the place of each new entry, which is copied out and then acknowledged
 * unless onEntry handles it instead.
 */
#include "standins/senshost/SystemLog.h"

#include <cstring>

namespace senshost {
namespace {

constexpr std::uint32_t kEndpoint = 2;
constexpr unsigned kKindShift = 54;  // two bits of each message
enum FromFirmware : std::uint64_t { kBuffer = 0, kNewEntry = 1, kLayout = 2 };
constexpr std::uint64_t kConsumed = std::uint64_t{1} << kKindShift;
constexpr std::size_t kTextOffset = 32;
constexpr std::size_t kSourceOffset = 8;
constexpr std::size_t kSourceSize = kTextOffset - kSourceOffset;

// Stops at the first zero byte or at the field's end, so text that fills its field needs no
// terminator.
std::string textAt(const std::uint8_t* bytes, std::size_t size) {
  const auto* text = reinterpret_cast<const char*>(bytes);
  return {text, strnlen(text, size)};
}

}  // namespace

SystemLog::SystemLog(HostMessages& messages, machine::SharedMemory& memory)
    : SharingEndpoint(messages, memory, kEndpoint) {}

void SystemLog::take(std::uint64_t message) {
  const auto low = static_cast<std::uint32_t>(message);
  switch (message >> kKindShift & 3) {
    case kBuffer:
      return takeBuffer(message);
    case kNewEntry:
      return onEntry ? onEntry(low) : read(low);
    case kLayout:
      textSize = message >> 24 & 0xffffff;
      count = message & 0xffffff;
      return;
  }
}

void SystemLog::read(std::uint32_t place) {
  const std::size_t size = kTextOffset + textSize;
  // With a textSize of 224 an entry takes 256 bytes, and place 3 begins at byte 768. Until the
  // layout has set count, no place passes; such entries are neither kept nor acknowledged.
  const std::uint8_t* entry = place < count ? memory_.at(buffer.address + place * size, size) : nullptr;
  if (!entry) return;
  std::uint32_t level;
  std::memcpy(&level, entry, sizeof level);
  entries.push_back({level, textAt(entry + kSourceOffset, kSourceSize), textAt(entry + kTextOffset, textSize)});
  send(kConsumed | place);
}

}  // namespace senshost
