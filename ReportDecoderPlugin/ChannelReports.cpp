// Decodes the reports with a bit or a value for each of the module's channels: open and shorted lines, baselines and
// noise thresholds.

#include "ReportDecoderPlugin/MivraReports.h"
#include "ReportDecoderPlugin/ReportDecoderPlugin.h"
#include "standins/hostrt/Format.h"

namespace {

using hostrt::cformat;
using hostrt::Value;

constexpr std::uint32_t kDScanReport = 0xE4;

Value::Array scanLines(const OpenShortData& data, const std::string& scan, const char* sampleFormat) {
  Value::Array lines = {
      "Open/Short Test " + scan + " Data:",
      "",
      "                       40       32       24       16        8        0",
      ReportDecoderPlugin::printOSTResult("ADC Saturation ", data.saturation),
      "",
      data.brownout & 1 ? "Brownout: YES" : "Brownout: NO",
      "",
      "[" + scan + " I]",
  };
  ReportDecoderPlugin::addArrayUint32(lines, data.scanI, kMivraChannels, sampleFormat);
  lines.push_back("");
  lines.push_back("[" + scan + " Q]");
  ReportDecoderPlugin::addArrayUint32(lines, data.scanQ, kMivraChannels, sampleFormat);
  return lines;
}

}  // namespace

std::string ReportDecoderPlugin::printOSTResult(const char* label, std::uint64_t result) {
  std::string channels;
  for (int channel = kMivraChannels - 1; channel >= 0; --channel) {
    if (channel % 8 == 7) channels += ' ';
    channels += result >> channel & 1 ? 'X' : '.';
  }
  return cformat("%s %s", label, channels.c_str());
}

Value ReportDecoderPlugin::parseOpenShortTest() const {
  if (!covers(kPayload + sizeof(OpenShortResult))) return {};
  const auto result = read<OpenShortResult>(kPayload);
  if (useStrings_) {
    return Value::array({
        "Open/Short Test Results:",
        "",
        "\t                  40       32       24       16        8        0",
        printOSTResult("\tShort TX+ ", result.shortTxPos),
        printOSTResult("\tShort TX- ", result.shortTxNeg),
        printOSTResult("\tShort BOTH", result.shortBoth),
        printOSTResult("\tOpen  TX+ ", result.openTxPos),
        printOSTResult("\tOpen  TX- ", result.openTxNeg),
        printOSTResult("\tOpen  BOTH", result.openBoth),
        printOSTResult("\tWeak  O/S ", result.weak),
    });
  }
  return Value::dict({
      {"SHORT_TX_POS", result.shortTxPos},
      {"SHORT_TX_NEG", result.shortTxNeg},
      {"SHORT_BOTH", result.shortBoth},
      {"OPEN_TX_POS", result.openTxPos},
      {"OPEN_TX_NEG", result.openTxNeg},
      {"OPEN_BOTH", result.openBoth},
      {"WEAK_OS", result.weak},
  });
}

Value ReportDecoderPlugin::parseOpenShortData() const {
  if (!covers(kPayload + sizeof(OpenShortData))) return {};
  const auto data = read<OpenShortData>(kPayload);
  if (useStrings_) {
    return Value::array(scanLines(data, report_id_ == kDScanReport ? "D-SCAN" : "P-SCAN", sampleFormat()));
  }
  return Value::dict({
      {"SATURATION_DATA", data.saturation},
      {"BROWNOUT", static_cast<std::uint8_t>(data.brownout & 1)},
      {"SCAN_DATA_I", arrayWithUint32Array(data.scanI, kMivraChannels)},
      {"SCAN_DATA_Q", arrayWithUint32Array(data.scanQ, kMivraChannels)},
  });
}

Value ReportDecoderPlugin::parserMivraAlgBaselineRequest() const {
  return parseChannelFloats("Mivra Algorithms Baseline:", "BASELINE");
}

Value ReportDecoderPlugin::parserNoisyPixelThresholdsRequest() const {
  return parseChannelFloats("Noisy Pixel Thresholds:", "NOISY_PIXEL_THRESHOLDS");
}

Value ReportDecoderPlugin::parseChannelFloats(const char* title, const char* key) const {
  if (!covers(kPayload + sizeof(ChannelFloats))) return {};
  const auto channels = read<ChannelFloats>(kPayload);
  if (!useStrings_) return Value::dict({{key, arrayWithFloatArray(channels.values, kMivraChannels)}});
  Lines lines = {title, ""};
  addArrayFloat(lines, channels.values, kMivraChannels, "% -13.3f ");
  lines.push_back("");
  return Value::array(std::move(lines));
}
