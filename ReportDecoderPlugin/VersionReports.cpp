// Decodes the versions of the module's firmware, and how its ADC dump is set up.

#include <algorithm>

#include "ReportDecoderPlugin/MivraReports.h"
#include "ReportDecoderPlugin/ReportDecoderPlugin.h"
#include "standins/hostrt/Format.h"

namespace {

using hostrt::cformat;
using hostrt::Value;

Value::Array splitLines(const std::string& text) {
  Value::Array lines;
  std::size_t start = 0;
  for (std::size_t end; (end = text.find('\n', start)) != std::string::npos; start = end + 1) {
    lines.push_back(text.substr(start, end - start));
  }
  lines.push_back(text.substr(start));
  return lines;
}

}  // namespace

// Ends at a zero byte or with the report.
std::string ReportDecoderPlugin::versionText() const {
  const auto* end = report_buf_ + report_len_;
  return {report_buf_ + kPayload, std::find(report_buf_ + kPayload, end, 0)};
}

Value ReportDecoderPlugin::parseVersion() const {
  if (!covers(kPayload)) return {};
  const std::string text = versionText();
  if (!hostrt::isUtf8(text)) return {};
  return useStrings_ ? Value::array({text}) : Value(text);
}

Value ReportDecoderPlugin::parseVersionExtended() const {
  if (!covers(kPayload)) return {};
  const std::string text = versionText();
  if (!hostrt::isUtf8(text)) return {};
  const Lines lines = splitLines(text);
  if (useStrings_) return Value::array(lines);

  constexpr const char* kKeys[] = {"PROJECT", "SDK", "TOOLCHAIN", "MERVO", "VENDOR", "ALGS"};
  Value::Dict versions;
  for (std::size_t i = 0; i < std::min(lines.size(), std::size(kKeys)); ++i) versions.emplace_back(kKeys[i], lines[i]);
  return Value::dict(std::move(versions));
}

Value ReportDecoderPlugin::parseAdcDumpConfig() const {
  if (!covers(kPayload + sizeof(AdcDumpConfig))) return {};
  const auto config = read<AdcDumpConfig>(kPayload);
  const char* trigger = config.triggerSource == 0 ? "RX_EN" : "STIM_TIMER";
  if (useStrings_) {
    return Value::array({
        "--ADC Dump Configuration--",
        "",
        cformat("Start Address       = 0x%08x", config.startAddress),
        cformat("Channel Enable Mask = %04x%08x", config.channelMaskHigh, config.channelMaskLow),
        cformat("Sample Count        = %u", config.sampleCount),
        cformat("Stim Timer Compare  = %u", config.stimTimerCompare),
        cformat("Trigger Source      = %s", trigger),
    });
  }
  return Value::dict({
      {"START_ADDRESS", config.startAddress},
      {"CHANNEL_ENABLE_MASK", std::uint64_t{config.channelMaskHigh} << 32 | config.channelMaskLow},
      {"SAMPLE_COUNT", config.sampleCount},
      {"STIM_TIMER_COMPARE", config.stimTimerCompare},
      {"TRIGGER_SOURCE", trigger},
  });
}

Value ReportDecoderPlugin::parseAdcDumpState() const {
  if (!covers(kPayload + 1)) return {};
  constexpr const char* kStates[] = {"STANDBY", "SINGLE", "CONTINUOUS"};
  const auto state = read<std::uint8_t>(kPayload);
  const char* name = state < std::size(kStates) ? kStates[state] : "INVALID";
  if (useStrings_) return Value::array({cformat("ADC Dump State: %s", name)});
  return name;
}
