#include "ReportDecoderPlugin/ReportDecoderPlugin.h"

#include <cstdio>
#include <span>
#include <string_view>

#include "standins/hostrt/Format.h"

namespace {

using hostrt::Kind;
using hostrt::Value;

constexpr std::int32_t kInvalidOption = static_cast<std::int32_t>(0xE00002C2);

struct Decoder {
  std::uint32_t reportID;
  const char* name;
  Value (ReportDecoderPlugin::*decode)() const;
};

#define DECODER(id, name) \
  { id, #name, &ReportDecoderPlugin::name }

constexpr Decoder kInputReports[] = {
    DECODER(0x76, parseMivraImage),
    DECODER(0x77, parseAdcDumpPacket),
};

constexpr Decoder kFeatureReports[] = {
    DECODER(0xD0, parseVersion),
    DECODER(0xD2, parseVersionExtended),
    DECODER(0xDC, parseAdcDumpConfig),
    DECODER(0xDE, parseAdcDumpState),
    DECODER(0xE0, parseBlackBoxSummary),
    DECODER(0xE1, parseBlackBoxFullReport),
    DECODER(0xEA, parseBlackBoxFullReport),
    DECODER(0xE2, parseBlackBoxConfig),
    DECODER(0xE3, parseOpenShortTest),
    DECODER(0xE4, parseOpenShortData),
    DECODER(0xE5, parseOpenShortData),
    DECODER(0xA2, parserMivraAlgBaselineRequest),
    DECODER(0xEC, parserNoisyPixelThresholdsRequest),
    DECODER(0xDF, parseWatchDogReport),
    DECODER(0xA9, parsePowerModeStats),
};

#undef DECODER

std::span<const Decoder> decodersOf(std::int32_t type) {
  if (type == hostrt::kInputReport) return kInputReports;
  if (type == hostrt::kFeatureReport) return kFeatureReports;
  return {};
}

// "parseVersion" is shown as "Version", "parserNoisy..." as "Noisy...".
std::string displayName(std::string_view decoder) {
  for (const std::string_view verb : {"parser", "parse"}) {
    if (decoder.starts_with(verb)) return std::string(decoder.substr(verb.size()));
  }
  return std::string(decoder);
}

void setEntry(Value::Dict& entries, std::string key, Value value) {
  for (auto& entry : entries) {
    if (entry.first != key) continue;
    entry.second = std::move(value);
    return;
  }
  entries.emplace_back(std::move(key), std::move(value));
}

template <typename T>
void addArray(Value::Array& lines, std::span<const T> data, const char* format) {
  constexpr std::size_t kPerLine = 8;
  std::string line;
  for (std::size_t i = 0; i < data.size(); ++i) {
    if (i != 0 && i % kPerLine == 0) {
      lines.push_back(line);
      line.clear();
    }
    line += hostrt::cformat(format, data[i]);
  }
  lines.push_back(line);
}

}  // namespace

bool ReportDecoderPlugin::parseArgs(std::int32_t argc, const char* const* argv) {
  std::vector<std::string> args;
  for (std::int32_t i = 0; i < argc; ++i) args.emplace_back(argv[i]);

  Error error;
  const Value config = argsToConfig(args, &error);
  if (config.isNone()) {
    std::puts(error.description().c_str());
    return false;
  }
  return configParser(config, &error);
}

Value ReportDecoderPlugin::argsToConfig(const std::vector<std::string>& args, Error* error) {
  Value::Dict config;
  for (const std::string& arg : args) {
    if (arg != "-decimal") {
      if (error) {
        *error = {"ReportDecoderPlugin", kInvalidOption, hostrt::format("Invalid option: %@", {arg}), nullptr};
      }
      return {};
    }
    setEntry(config, "Decimal", true);
  }
  return Value::dict(std::move(config));
}

bool ReportDecoderPlugin::configParser(const Value& config, Error*) {
  useStrings_ = config.get("UseStrings").isTrue();
  displayDecimal_ = config.get("Decimal").isTrue();
  return true;
}

// Text mode stays on for later calls.
bool ReportDecoderPlugin::parseReport(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type,
                                      std::int64_t length) {
  useStrings_ = true;
  return printStrings(runParser(report, reportID, type, length));
}

Value ReportDecoderPlugin::reportToObject(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type,
                                          std::int64_t length) {
  return runParser(report, reportID, type, length);
}

Value ReportDecoderPlugin::runParser(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type,
                                     std::int64_t length) {
  report_type_ = type;
  report_buf_ = report;
  report_id_ = reportID;
  report_len_ = length;
  for (const Decoder& decoder : decodersOf(type)) {
    if (decoder.reportID == reportID) return (this->*decoder.decode)();
  }
  return {};
}

bool ReportDecoderPlugin::printStrings(const Value& lines) {
  if (lines.kind() != Kind::array) return false;
  std::fputs("\n", stdout);
  for (const Value& line : lines.items()) {
    std::fputs(line.text().c_str(), stdout);
    std::fputs("\n", stdout);
  }
  std::fputs("\n", stdout);
  return true;
}

Value ReportDecoderPlugin::reportIdNames() const {
  Value::Dict names;
  for (const Decoder& decoder : kFeatureReports) setEntry(names, displayName(decoder.name), decoder.reportID);
  return Value::dict(std::move(names));
}

void ReportDecoderPlugin::addArrayUint32(Lines& lines, const std::uint32_t* data, std::uint32_t dataLength,
                                         const char* format) {
  addArray(lines, std::span(data, dataLength), format);
}

void ReportDecoderPlugin::addArrayInt32(Lines& lines, const std::int32_t* data, std::uint32_t dataLength,
                                        const char* format) {
  addArray(lines, std::span(data, dataLength), format);
}

void ReportDecoderPlugin::addArrayFloat(Lines& lines, const float* data, std::uint32_t dataLength, const char* format) {
  addArray(lines, std::span(data, dataLength), format);
}

Value ReportDecoderPlugin::arrayWithUint32Array(const std::uint32_t* data, std::uint32_t length) {
  return Value::array(Value::Array(data, data + length));
}

Value ReportDecoderPlugin::arrayWithInt32Array(const std::int32_t* data, std::uint32_t length) {
  return Value::array(Value::Array(data, data + length));
}

Value ReportDecoderPlugin::arrayWithFloatArray(const float* data, std::uint32_t length) {
  return Value::array(Value::Array(data, data + length));
}

const char* ReportDecoderPlugin::errorLevelToString(std::uint8_t level) {
  constexpr const char* kLevels[] = {"TRACE", "DEBUG", "INFO", "WARNING", "ERROR", "CRITICAL"};
  return level < std::size(kLevels) ? kLevels[level] : "UNKNOWN";
}
