#include "sensfirm/kernel/MVK_statistics.h"

#include <cstring>
#include <iterator>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_platform.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_quarnreport.h"
#include "sensfirm/kernel/MVK_thread_statistics.h"

namespace {

// How the host is to understand a value.
constexpr std::uint32_t kPower = 2;
constexpr std::uint32_t kMemory = 8;
constexpr std::uint64_t kCount = 0x6400000000000000;
constexpr std::uint64_t kMicroseconds = MVK_QUARNREPORT_MICROSECONDS;
constexpr std::uint64_t kBytes = 0x0900820000000000;

struct SimpleGroup {
  MVK_quarnreporter reporter;
  std::uint64_t (*read)();
};

SimpleGroup simple_groups[] = {
    {{MVK_long_tag("MVDutyCl"), "Duty cycle", "Power", kPower, 0, 1, 0},
     [] { return std::uint64_t{MVK_platform_awake_percent()}; }},
    {{MVK_long_tag("MVSlpCnt"), "Sleep count", "Power", kPower, kCount, 1, 0},
     [] { return std::uint64_t{MVK_power_suspend_count()}; }},
    {{MVK_long_tag("MVWakCnt"), "Wake count", "Power", kPower, kCount, 1, 0},
     [] { return std::uint64_t{MVK_power_resume_count()}; }},
    {{MVK_long_tag("MVHPFREE"), "Free heap", "Power", kMemory, kBytes, 1, 0},
     [] { return std::uint64_t{MVK_heap_free_bytes()}; }},
    {{MVK_long_tag("MVHPALL"), "Total heap", "Power", kMemory, kBytes, 1, 0},
     [] { return std::uint64_t{MVK_heap_size()}; }},
};

std::uint64_t read_simple(void* group) { return static_cast<SimpleGroup*>(group)->read(); }

constexpr const char* kPowerStates[] = {"OFF", "ON"};
MVK_quarnreporter power_states{
    MVK_long_tag("MVOnOfft"), "Power state", "Power", kPower, kMicroseconds, std::size(kPowerStates), 0};

std::uint64_t read_power_state(void*, std::uint32_t on, std::uint64_t* count) {
  *count = on ? MVK_power_resume_count() : MVK_power_suspend_count();
  return on ? MVK_platform_awake_us() : MVK_platform_asleep_us();
}

struct ThreadGroup {
  MVK_quarnreporter reporter;
  _mvk_thread_figure figure;
};

ThreadGroup stack_groups[] = {
    {{MVK_long_tag("MVSTKU"), "Used stack", "Used stack", kMemory, kBytes, _MVK_THREAD_CHANNELS, 0},
     _MVK_FIGURE_STACK_USED},
    {{MVK_long_tag("MVSTKA"), "Total stack", "Total stack", kMemory, kBytes, _MVK_THREAD_CHANNELS, 0},
     _MVK_FIGURE_STACK_SIZE},
};

ThreadGroup time_groups[] = {
    {{MVK_long_tag("MVThExTt"), "Thread time", "Performance", kMemory, kMicroseconds, _MVK_THREAD_CHANNELS, 0},
     _MVK_FIGURE_TIME},
    {{MVK_long_tag("MVThPDTt"), "IRQ disabled time", "Performance", kMemory, kMicroseconds, _MVK_THREAD_CHANNELS, 0},
     _MVK_FIGURE_MASKED_TIME},
};

void name_channel(const ThreadGroup& group, std::uint32_t channel) {
  const char* name = _mvk_thread_channel_name(group.figure, channel);
  if (name) MVK_quarnreport_set_channel_name(group.reporter.id, channel, name);
}

void name_channels(const ThreadGroup& group) {
  for (std::uint32_t channel = 0; channel < _MVK_THREAD_CHANNELS; ++channel) name_channel(group, channel);
}

// Threads may be created after the groups are registered, so reading names the channel too.
std::uint64_t read_time(void* context, std::uint32_t channel, std::uint64_t* entries) {
  const auto& group = *static_cast<const ThreadGroup*>(context);
  name_channel(group, channel);
  return _mvk_thread_channel_value(group.figure, channel, entries);
}

std::uint64_t read_stack(void* context, std::uint32_t channel) {
  std::uint64_t unused;
  return read_time(context, channel, &unused);
}

void publish() {
  for (SimpleGroup& group : simple_groups) MVK_quarnreport_add_simple(&group.reporter, read_simple, &group);
  MVK_quarnreport_add_state(&power_states, read_power_state, nullptr);
  MVK_quarnreport_set_channel_names(power_states.id, power_states.channels, kPowerStates);
  for (ThreadGroup& group : stack_groups) {
    MVK_quarnreport_add_array(&group.reporter, read_stack, &group);
    name_channels(group);
  }
  for (ThreadGroup& group : time_groups) {
    MVK_quarnreport_add_state(&group.reporter, read_time, &group);
    name_channels(group);
  }
}

void on_power_change(void*, std::uint32_t from, std::uint32_t to) {
  if (MVK_power_starts_anew(from, to)) publish();
}

constexpr std::uint32_t kStatusVersion = 0x100;
struct __attribute__((packed)) Status {
  std::uint64_t suspends;
  std::uint64_t resumes;
  std::uint8_t awake_percent;
};
static_assert(sizeof(Status) == 17);

std::size_t write_status(void*, void* destination, std::size_t room) {
  if (room < sizeof(Status)) return MVK_CRASHLOG_NO_ROOM;
  const Status status{MVK_power_suspend_count(), MVK_power_resume_count(),
                      static_cast<std::uint8_t>(MVK_platform_awake_percent())};
  std::memcpy(destination, &status, sizeof status);
  return sizeof status;
}

}  // namespace

MVK_status MVK_statistics_init() {
  const MVK_status status = MVK_crashlog_register(MVK_tag("Csta"), kStatusVersion, write_status, nullptr);
  return status == MVK_ST_OK ? MVK_power_register_handler(on_power_change, nullptr) : status;
}
