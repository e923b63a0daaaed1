// Decodes the state of the module's watchdog, and the time that the module has spent in each power mode.

#include "ReportDecoderPlugin/MivraReports.h"
#include "ReportDecoderPlugin/ReportDecoderPlugin.h"
#include "standins/hostrt/Format.h"

using hostrt::cformat;
using hostrt::Value;

Value ReportDecoderPlugin::parseWatchDogReport() const {
  if (!covers(kPayload + sizeof(WatchdogState))) return {};
  const auto state = read<WatchdogState>(kPayload);
  // In single precision, as readers of the value expect.
  const double wallclock = static_cast<float>(state.feedTimestampUs) * 0.000001f;
  if (useStrings_) {
    return Value::array({
        "Watchdog Data:",
        cformat("    Feed Count:%u", state.feedCount),
        cformat("Feed Timestamp:0x%016llX", static_cast<unsigned long long>(state.feedTimestampUs)),
        cformat("Feed Wallclock:%15.3f", wallclock),
        cformat("      Register:0x%08X", state.watchdogRegister),
        cformat("          Wake:%u", state.wakeCount),
        cformat("         Sleep:%u", state.sleepCount),
    });
  }
  return Value::dict({
      {"Count", state.feedCount},
      {"Timestamp", static_cast<std::int64_t>(state.feedTimestampUs)},
      {"Wallclock", wallclock},
      {"Register", state.watchdogRegister},
      {"Wake", state.wakeCount},
      {"Idle", state.sleepCount},
  });
}

Value ReportDecoderPlugin::parsePowerModeStats() const {
  if (!covers(kPayload + sizeof(PowerModeStats))) return {};
  constexpr const char* kModes[] = {"INIT", "ACTIVE", "TIMEOUT", "READY", "LIGHT_SLEEP_EXITING", "LIGHT_SLEEP"};
  const auto stats = read<PowerModeStats>(kPayload);
  Lines times = {"Power Mode Statistics - Total Time:"};
  Lines entries = {"", "Power Mode Statistics - Number of Times Entered:"};
  Value::Dict object;
  for (std::size_t i = 0; i < std::size(kModes); ++i) {
    const auto& mode = stats.modes[i];
    times.push_back(cformat("%-20s: %12u ms", kModes[i], mode.totalMs));
    entries.push_back(cformat("%-20s: %u", kModes[i], mode.timesEntered));
    object.emplace_back(std::string(kModes[i]) + " time ms", mode.totalMs);
    object.emplace_back(std::string(kModes[i]) + " times entered", mode.timesEntered);
  }
  if (!useStrings_) return Value::dict(std::move(object));
  times.insert(times.end(), entries.begin(), entries.end());
  return Value::array(std::move(times));
}
