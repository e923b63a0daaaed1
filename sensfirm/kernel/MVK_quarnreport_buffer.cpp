#include "sensfirm/kernel/MVK_quarnreport_buffer.h"

#include <cstring>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_timebase.h"

namespace {

struct Header {
  std::uint32_t magic;
  std::uint32_t records;
  std::uint64_t time;  // of the last publication
};
static_assert(sizeof(Header) == 16);
constexpr std::uint32_t kMagic = MVK_tag("QVXb");

// The channels follow.
struct Record {
  std::uint64_t id;
  std::uint32_t format;
  std::uint32_t kind;
  char group[16];
  char subgroup[16];
  std::uint64_t unit;
  std::uint64_t callback;  // never read back
  std::uint64_t context;
  std::uint32_t channels;
  std::uint32_t flags;
};
static_assert(sizeof(Record) == 80);
constexpr std::uint32_t kNamesChanged = 1;

// Of a channel: the value, a second one in states, and the name, unless there is only one channel.
std::size_t words_of(std::uint32_t format) {
  switch (format) {
    case MVK_quarnreport_buffer::kState:
      return 3;
    case MVK_quarnreport_buffer::kArray:
      return 2;
    default:
      return 1;
  }
}

void copy_name(char (&destination)[16], const char* name) {
  if (name) std::memcpy(destination, name, strnlen(name, sizeof destination));
}

std::uint64_t read(const MVK_quarnreport_buffer::Group& group, std::uint32_t channel, std::uint64_t* second) {
  switch (group.format) {
    case MVK_quarnreport_buffer::kState:
      return reinterpret_cast<MVK_quarnreport_state>(group.read)(group.context, channel, second);
    case MVK_quarnreport_buffer::kArray:
      return reinterpret_cast<MVK_quarnreport_array>(group.read)(group.context, channel);
    default:
      return reinterpret_cast<MVK_quarnreport_simple>(group.read)(group.context);
  }
}

}  // namespace

std::size_t MVK_quarnreport_buffer::record_size(std::uint32_t format, std::uint32_t channels) {
  return sizeof(Record) + sizeof(std::uint64_t) * words_of(format) * channels;
}

void MVK_quarnreport_buffer::place(void* memory, std::size_t size) {
  while (Group* group = first_) {
    first_ = group->next;
    MVK_free(group);
  }
  last_link_ = &first_;
  memory_ = static_cast<std::uint8_t*>(memory);
  size_ = size;
  used_ = sizeof(Header);
  count_ = 0;
  if (!memory) return;
  std::memset(memory, 0, size);
  stamp();
}

void MVK_quarnreport_buffer::stamp() {
  const Header header{kMagic, count_, MVK_now()};
  std::memcpy(memory_, &header, sizeof header);
}

MVK_status MVK_quarnreport_buffer::add(const MVK_quarnreporter& reporter, MVK_method read_channel, void* context) {
  const std::size_t size = record_size(reporter.format, reporter.channels);
  if (size > size_ - used_) return MVK_ST_NO_MEMORY;
  auto* group = static_cast<Group*>(MVK_malloc(sizeof(Group)));
  if (!group) return MVK_ST_NO_MEMORY;
  *group = {nullptr, reporter.id, used_, reporter.format, reporter.channels, read_channel, context};
  write_record(*group, reporter);
  *last_link_ = group;
  last_link_ = &group->next;
  used_ += size;
  ++count_;
  read_channels(*group);
  return MVK_ST_OK;
}

void MVK_quarnreport_buffer::write_record(const Group& group, const MVK_quarnreporter& reporter) {
  Record record{.id = reporter.id,
                .format = reporter.format,
                .kind = reporter.kind,
                .group{},
                .subgroup{},
                .unit = reporter.unit,
                .callback = reinterpret_cast<std::uintptr_t>(group.read),
                .context = reinterpret_cast<std::uintptr_t>(group.context),
                .channels = reporter.channels,
                .flags = 0};
  copy_name(record.group, reporter.group);
  copy_name(record.subgroup, reporter.subgroup);
  std::memcpy(memory_ + group.offset, &record, sizeof record);
}

const MVK_quarnreport_buffer::Group* MVK_quarnreport_buffer::find(std::uint64_t id) const {
  const Group* group = first_;
  while (group && group->id != id) group = group->next;
  return group;
}

std::uint64_t* MVK_quarnreport_buffer::words(const Group& group, std::uint32_t channel) const {
  auto* first = reinterpret_cast<std::uint64_t*>(memory_ + group.offset + sizeof(Record));
  return first + channel * words_of(group.format);
}

void MVK_quarnreport_buffer::name(const Group& group, std::uint32_t channel, const char* name) {
  std::uint64_t* stored = words(group, channel) + words_of(group.format) - 1;
  const std::uint64_t packed = MVK_long_tag(name);
  if (*stored == packed) return;
  *stored = packed;
  reinterpret_cast<Record*>(memory_ + group.offset)->flags |= kNamesChanged;
}

void MVK_quarnreport_buffer::read_channels(const Group& group) {
  for (std::uint32_t i = 0; i < group.channels; ++i) {
    std::uint64_t second = 0;
    std::uint64_t* stored = words(group, i);
    stored[0] = read(group, i, &second);
    if (group.format == kState) stored[1] = second;
  }
}

void MVK_quarnreport_buffer::refresh() {
  for (const Group* group = first_; group; group = group->next) read_channels(*group);
}
