/*
 * Counts the firmware's counter messages and decodes the counter groups from shared memory
 * whenever they are asked for. take() sorts messages by their two kind bits, groups() walks the
 * records in the buffer, and find() searches the result of such a walk. No decoded group is kept,
 * so each call sees the memory as it is at that moment.
 */
#include "standins/senshost/Counters.h"

#include <cstring>

namespace senshost {
namespace {

constexpr std::uint32_t kEndpoint = 4;
constexpr unsigned kKindShift = 54;  // two bits of each message
enum FromFirmware : std::uint64_t { kBuffer = 0, kRefreshed = 1, kAdded = 2, kReady = 3 };
constexpr std::uint64_t kRefresh = std::uint64_t{1} << kKindShift;
constexpr std::uint64_t kSeen = std::uint64_t{2} << kKindShift;

struct Header {
  char magic[4];
  std::uint32_t records;
  std::uint64_t time;
};

struct Record {
  std::uint64_t id;
  std::uint32_t format;
  std::uint32_t kind;
  char group[16];
  char subgroup[16];
  std::uint64_t unit;
  std::uint64_t callback;
  std::uint64_t context;
  std::uint32_t channels;
  std::uint32_t flags;
};
constexpr std::uint32_t kStates = 2;
constexpr std::uint32_t kNamesChanged = 1;

// Words of a channel, by format.
constexpr std::size_t kChannelWords[] = {0, 1, 3, 2};

// The first character is in the top byte and the loop ends once only zero bits are left:
// 0x4142000000000000 gives "AB", and 0 gives an empty name.
std::string unpack(std::uint64_t packed) {
  std::string name;
  for (; packed; packed <<= 8) name += static_cast<char>(packed >> 56);
  return name;
}

// A text that fills all 16 bytes has no terminator, so the length must be bounded.
std::string textOf(const char (&text)[16]) { return {text, strnlen(text, sizeof text)}; }

// The first word is the value and the last, if there is more than one, the packed name. Format 2
// thus holds value, second and name, format 3 value and name, and format 1 a value alone.
Counters::Channel channelOf(const std::uint64_t* words, std::uint32_t format) {
  const std::size_t count = kChannelWords[format];
  return {words[0], format == kStates ? words[1] : 0, count > 1 ? unpack(words[count - 1]) : ""};
}

}  // namespace

Counters::Counters(HostMessages& messages, machine::SharedMemory& memory)
    : SharingEndpoint(messages, memory, kEndpoint) {}

void Counters::take(std::uint64_t message) {
  switch (message >> kKindShift & 3) {
    case kBuffer:
      return takeBuffer(message);
    case kRefreshed:
      ++refreshed;
      return;
    case kAdded:
      ++added;
      return send(kSeen);
    case kReady:
      ++ready;
      return;
  }
}

void Counters::refresh() { send(kRefresh); }

std::vector<Counters::Group> Counters::groups() const {
  std::vector<Group> groups;
  const std::uint8_t* header = memory_.at(buffer.address, sizeof(Header));
  if (!header || std::memcmp(header, "bXVQ", 4)) return groups;
  std::uint32_t left = reinterpret_cast<const Header*>(header)->records;
  for (std::uint64_t at = sizeof(Header); left && at + sizeof(Record) <= buffer.size; --left) {
    const auto* record = memory_.at<Record>(buffer.address + at);
    at += sizeof(Record);
    // Without a valid format the record's length is unknown and the next one can't be found, so
    // the walk ends and keeps the groups before it.
    if (!record || !record->format || record->format >= std::size(kChannelWords)) break;
    const std::uint64_t size = sizeof(std::uint64_t) * kChannelWords[record->format];
    // The loop's condition keeps at within the buffer, so the subtraction can't wrap. Three
    // channels of format 2 need 3 * 24 = 72 bytes.
    if (size * record->channels > buffer.size - at) break;
    Group group{unpack(record->id),
                textOf(record->group),
                textOf(record->subgroup),
                record->kind,
                record->unit,
                (record->flags & kNamesChanged) != 0,
                {}};
    // Moves at past the channels to the next record: with two channels of format 1, a record at 16
    // has them at 96 and its successor at 112.
    for (std::uint32_t i = 0; i < record->channels; ++i, at += size)
      group.channels.push_back(channelOf(memory_.at<std::uint64_t>(buffer.address + at), record->format));
    groups.push_back(group);
  }
  return groups;
}

Counters::Group Counters::find(const std::string& id) const {
  for (const Group& group : groups())
    if (group.id == id) return group;
  return {};
}

}  // namespace senshost
