#include "sensfirm/Vnx/sensor/SensorPowerLogs.h"

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/MVK_printf.h"
#include "sensfirm/kernel/MVK_quarnreport.h"
#include "sensfirm/kernel/MVK_tag.h"

namespace {

constexpr std::uint32_t kPower = 2;  // kind

constexpr const char* kPowerNames[] = {"off", "on"};
constexpr const char* kModeNames[] = {"off", "single", "multiple"};
constexpr std::uint32_t kBatchLevels[] = {1'000'000, 500'000, 200'000, 100'000, 50'000,
                                          20'000,    10'000,  5'000,   2'000,   1'000};

void registerLog(PowerStateLog& log, std::uint64_t id, const char* group, const char* subgroup,
                 std::span<const char* const> states) {
  log.reset();
  const auto count = static_cast<std::uint32_t>(states.size());
  MVK_quarnreporter reporter{id, group, subgroup, kPower, MVK_QUARNREPORT_MICROSECONDS, count, 0};
  MVK_quarnreport_add_state(&reporter, PowerStateLog::report, &log);
  MVK_quarnreport_set_channel_names(id, count, states.data());
}

// One state for each interval, and "off".
void registerIntervalLog(PowerStateLog& log, std::uint64_t id, const char* group, const char* subgroup,
                         std::span<const std::uint32_t> intervals) {
  constexpr std::size_t kMost = 15;
  char texts[kMost][12];
  const char* names[kMost + 1];
  for (std::size_t i = 0; i < intervals.size(); ++i) {
    MVK_snprintf(texts[i], sizeof texts[i], "%u", intervals[i]);
    names[i] = texts[i];
  }
  names[intervals.size()] = "off";
  registerLog(log, id, group, subgroup, std::span(names).first(intervals.size() + 1));
}

}  // namespace

void SensorPowerLogs::registerReporters(const char* sensor, PairTable intervals) {
  const std::size_t count = std::min(intervals.size(), kIntervals);
  std::ranges::transform(intervals.first(count), intervals_.begin(), &TablePair::key);
  const std::span<const std::uint32_t> levels(intervals_.data(), count);

  power_ = PowerStateLog(powerStates_);
  mode_ = PowerStateLog(modeStates_);
  sampleInterval_ = PowerStateLog(std::span(sampleStates_).first(count + 1), levels, count);
  batchInterval_ = PowerStateLog(batchStates_, kBatchLevels, kBatchIntervals);

  char group[24];
  MVK_snprintf(group, sizeof group, "%s power", sensor);
  const std::uint64_t id = std::uint64_t{MVK_tag(sensor)} << 32;
  registerLog(power_, id | MVK_tag("Powr"), "XWQ Sensors", sensor, kPowerNames);
  registerLog(mode_, id | MVK_tag("Mode"), group, "power mode", kModeNames);
  registerIntervalLog(sampleInterval_, id | MVK_tag("Smpl"), group, "sample interval", levels);
  registerIntervalLog(batchInterval_, id | MVK_tag("Btch"), group, "batch interval", kBatchLevels);
}
