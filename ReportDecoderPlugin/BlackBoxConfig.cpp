// Decodes the configuration of the sensor module's black box, which has a byte with severity and options for each
// event.

#include "ReportDecoderPlugin/BlackBoxModules.h"
#include "ReportDecoderPlugin/MivraReports.h"
#include "ReportDecoderPlugin/ReportDecoderPlugin.h"
#include "standins/hostrt/Format.h"

namespace {

using hostrt::cformat;
using hostrt::Value;

constexpr std::size_t kConfigSize = 241;

// An option byte: the level in the low bits, then flags and the number of a GPIO line.
constexpr std::uint8_t kLevel = 0x07;
constexpr std::uint8_t kMasked = 0x08;
constexpr std::uint8_t kMessage = 0x40;
constexpr std::uint8_t kBreakpoint = 0x80;

struct GlobalOption {
  const char* label;
  const char* key;
};

constexpr GlobalOption kGlobalOptions[] = {
    {"Global Trace Config", "GLOBAL_CONFIG_TRACE"}, {"Global Debug Config", "GLOBAL_CONFIG_DEBUG"},
    {"Global Info Config", "GLOBAL_CONFIG_INFO"},   {"Global Warning Config", "GLOBAL_CONFIG_WARNING"},
    {"Global Error Config", "GLOBAL_CONFIG_ERROR"}, {"Global Critical Config", "GLOBAL_CONFIG_CRITICAL"},
};

}  // namespace

std::string ReportDecoderPlugin::blackBoxOptionToString(std::uint8_t option, const char* eventName, bool printLevel) {
  constexpr const char* kGpio[] = {"", "GPIO_0 ", "GPIO_1 ", "GPIO_2 "};
  std::string flags;
  if (option & kMasked) flags += "MASKED ";
  if (option & kMessage) flags += "MESSAGE ";
  flags += kGpio[option >> 4 & 3];
  if (option & kBreakpoint) flags += "BREAKPOINT ";
  if (flags.empty()) flags = "(no options set)";
  return cformat("%40s: %s %s", eventName, printLevel ? errorLevelToString(option & kLevel) : "", flags.c_str());
}

Value ReportDecoderPlugin::blackBoxOptionToDict(std::uint8_t option) {
  return Value::dict({{"ERROR_LEVEL", errorLevelToString(option & kLevel)}, {"OPTIONS_RAW", int{option}}});
}

Value ReportDecoderPlugin::parseBlackBoxConfig() const {
  if (!covers(kConfigSize)) return {};
  return useStrings_ ? configLines() : configObject();
}

Value ReportDecoderPlugin::configLines() const {
  Lines lines;
  std::size_t at = kPayload;
  for (const auto& global : kGlobalOptions) {
    lines.push_back(blackBoxOptionToString(read<std::uint8_t>(at++), global.label, false));
  }
  lines.push_back("");
  for (const bool blobs : {false, true}) {
    for (const BlackBoxModule& module : blackBoxModules()) {
      if (module.isBlob != blobs) continue;
      if (blobs) lines.push_back(cformat("%40s", module.name.c_str()));
      for (const auto& event : module.events) {
        lines.push_back(blackBoxOptionToString(read<std::uint8_t>(event.optionAt), event.label.c_str(), true));
      }
      lines.push_back("");
    }
  }
  return Value::array(std::move(lines));
}

Value ReportDecoderPlugin::configObject() const {
  Value::Dict object;
  std::size_t at = kPayload;
  for (const auto& global : kGlobalOptions) {
    object.emplace_back(global.key, blackBoxOptionToDict(read<std::uint8_t>(at++)));
  }
  for (const BlackBoxModule& module : blackBoxModules()) {
    for (const auto& event : module.events) {
      object.emplace_back(event.key, blackBoxOptionToDict(read<std::uint8_t>(event.optionAt)));
    }
  }
  return Value::dict(std::move(object));
}
