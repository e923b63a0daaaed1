// Decodes what the black box has recorded: a summary with a bit for each module, and a full report with a counter for
// each event.

#include "ReportDecoderPlugin/BlackBoxModules.h"
#include "ReportDecoderPlugin/MivraReports.h"
#include "ReportDecoderPlugin/ReportDecoderPlugin.h"
#include "standins/hostrt/Format.h"

namespace {

using hostrt::cformat;
using hostrt::Value;

constexpr std::size_t kFullReportSize = 1023;

std::string countLine(const std::string& label, std::uint32_t count) {
  return cformat("%40s: %i", label.c_str(), static_cast<std::int32_t>(count));
}

std::string moduleLine(const BlackBoxModule& module, std::uint16_t moduleID) {
  if (module.isBlob) return cformat("%30s Module ID: 0x%04X", module.name.c_str(), moduleID);
  return cformat("%40s: 0x%04X", (module.name + " Module ID").c_str(), moduleID);
}

std::uint8_t flagOf(const BlackBoxSummary& summary, const BlackBoxModule& module) {
  return summary.modules[module.index / 8] >> module.index % 8 & 1;
}

}  // namespace

Value ReportDecoderPlugin::parseBlackBoxSummary() const {
  if (!covers(kPayload + sizeof(BlackBoxSummary))) return {};
  const auto summary = read<BlackBoxSummary>(kPayload);
  if (!useStrings_) {
    Value::Dict object = {{"SEVERITY_LEVEL", summary.severity}, {"MODULE_COUNT", summary.moduleCount}};
    for (const BlackBoxModule& module : blackBoxModules()) object.emplace_back(module.name, flagOf(summary, module));
    return Value::dict(std::move(object));
  }
  Lines lines = {
      "--Black Box Summary--",
      cformat("Severity Level: %s", errorLevelToString(summary.severity & 7)),
      cformat("Module Count:   %i", summary.moduleCount),
      "",
  };
  for (const BlackBoxModule& module : blackBoxModules()) {
    lines.push_back(cformat("%20s: %i", module.name.c_str(), flagOf(summary, module)));
  }
  return Value::array(std::move(lines));
}

Value ReportDecoderPlugin::parseBlackBoxFullReport() const {
  if (!covers(kFullReportSize)) return {};
  return useStrings_ ? fullReportLines() : fullReportObject();
}

Value ReportDecoderPlugin::fullReportLines() const {
  Lines lines = {
      "---Black Box Full Report---",
      "",
      countLine("Module Count", read<std::uint16_t>(kPayload)),
      "",
  };
  for (const bool blobs : {false, true}) {
    for (const BlackBoxModule& module : blackBoxModules()) {
      if (module.isBlob != blobs) continue;
      lines.push_back(moduleLine(module, read<std::uint16_t>(module.blockAt)));
      lines.push_back(countLine((blobs ? "BLOB" : module.name) + " # Events", read<std::uint16_t>(module.blockAt + 2)));
      for (const auto& event : module.events) {
        lines.push_back(countLine(event.label, read<std::uint32_t>(event.counterAt)));
      }
      lines.push_back("");
    }
  }
  return Value::array(std::move(lines));
}

Value ReportDecoderPlugin::fullReportObject() const {
  Value::Dict object = {{"MODULE_COUNT", read<std::uint16_t>(kPayload)}};
  for (const BlackBoxModule& module : blackBoxModules()) {
    Value::Dict entries = {{module.name + "_MODULE_ID", read<std::uint16_t>(module.blockAt)}};
    // Readers of the object know PMGR without its number of events.
    if (module.name != "PMGR") {
      entries.emplace_back(module.name + "_NUM_EVENTS", read<std::uint16_t>(module.blockAt + 2));
    }
    for (const auto& event : module.events) entries.emplace_back(event.key, read<std::uint32_t>(event.counterAt));
    object.emplace_back(module.name, Value::dict(std::move(entries)));
  }
  return Value::dict(std::move(object));
}
