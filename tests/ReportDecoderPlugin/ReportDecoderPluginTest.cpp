#include "ReportDecoderPlugin/ReportDecoderPlugin.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "ReportDecoderPlugin/BlackBoxModules.h"
#include "ReportDecoderPlugin/BlobNames.h"
#include "standins/hostrt/Module.h"

namespace {

using hostrt::Error;
using hostrt::Kind;
using hostrt::Value;
using Bytes = std::vector<std::uint8_t>;

constexpr std::int32_t kInput = 0, kOutput = 1, kFeature = 2;

struct Layout {
  std::int32_t type;
  std::uint32_t reportID;
  std::size_t size;
};

constexpr Layout kLayouts[] = {
    {kInput, 0x76, 792},  {kInput, 0x77, 2064},  {kFeature, 0xD0, 1},    {kFeature, 0xD2, 1},    {kFeature, 0xDC, 25},
    {kFeature, 0xDE, 2},  {kFeature, 0xE0, 7},   {kFeature, 0xE1, 1023}, {kFeature, 0xEA, 1023}, {kFeature, 0xE2, 241},
    {kFeature, 0xE3, 57}, {kFeature, 0xE4, 401}, {kFeature, 0xE5, 401},  {kFeature, 0xA2, 193},  {kFeature, 0xEC, 193},
    {kFeature, 0xDF, 25}, {kFeature, 0xA9, 49},
};

// A report of zeros but for some bytes at one offset.
Bytes report(std::size_t size, std::size_t offset = 0, const Bytes& bytes = {}) {
  Bytes result(size);
  std::copy(bytes.begin(), bytes.end(), result.begin() + offset);
  return result;
}

Bytes text(const std::string& text) { return Bytes(text.begin(), text.end()); }

Value decode(std::uint32_t reportID, const Bytes& bytes, bool strings, bool decimal = false) {
  ReportDecoderPlugin plugin;
  plugin.configParser(Value::dict({{"UseStrings", strings}, {"Decimal", decimal}}), nullptr);
  const std::int32_t type = reportID < 0x80 ? kInput : kFeature;
  return plugin.reportToObject(bytes.data(), reportID, type, static_cast<std::int64_t>(bytes.size()));
}

Value line(std::uint32_t reportID, const Bytes& bytes, std::size_t index, bool decimal = false) {
  return decode(reportID, bytes, true, decimal).at(index);
}

TEST(ReportDecoderPlugin, TakesOnlyTheDecimalOption) {
  ReportDecoderPlugin plugin;
  EXPECT_EQ(plugin.argsToConfig({}, nullptr), Value::dict({}));
  EXPECT_EQ(plugin.argsToConfig({"-decimal", "-decimal"}, nullptr), Value::dict({{"Decimal", true}}));

  Error error;
  EXPECT_TRUE(plugin.argsToConfig({"-decimal", "-Decimal"}, nullptr).isNone());
  EXPECT_TRUE(plugin.argsToConfig({"-decimal", "-Decimal"}, &error).isNone());
  EXPECT_EQ(error.domain, "ReportDecoderPlugin");
  EXPECT_EQ(error.code, -536870206);
  EXPECT_EQ(error.text, "Invalid option: -Decimal");
}

TEST(ReportDecoderPlugin, KeepsOptionsWhenOneIsRefused) {
  ReportDecoderPlugin plugin;
  const char* good[] = {"-decimal"};
  const char* bad[] = {"-hex"};
  EXPECT_TRUE(plugin.parseArgs(1, good));
  EXPECT_FALSE(plugin.parseArgs(1, bad));
  EXPECT_TRUE(plugin.displayDecimal());
  EXPECT_TRUE(plugin.parseArgs(0, nullptr));
  EXPECT_FALSE(plugin.displayDecimal());
}

TEST(ReportDecoderPlugin, TextModeStaysUntilConfigured) {
  ReportDecoderPlugin plugin;
  const Bytes state = {0xDE, 1};
  const auto object = [&] { return plugin.reportToObject(state.data(), 0xDE, kFeature, 2); };
  EXPECT_EQ(object(), "SINGLE");
  EXPECT_TRUE(plugin.parseReport(state.data(), 0xDE, kFeature, 2));
  EXPECT_EQ(object(), Value::array({"ADC Dump State: SINGLE"}));
  plugin.configParser(Value::dict({}), nullptr);
  EXPECT_EQ(object(), "SINGLE");
}

TEST(ReportDecoderPlugin, PrintsNothingForWhatItCannotDecode) {
  ReportDecoderPlugin plugin;
  const Bytes image = report(792);
  testing::internal::CaptureStdout();
  EXPECT_FALSE(plugin.parseReport(image.data(), 0x76, kFeature, 792));
  EXPECT_FALSE(plugin.parseReport(image.data(), 0x76, kOutput, 792));
  EXPECT_FALSE(plugin.parseReport(image.data(), 0x75, kInput, 792));
  EXPECT_FALSE(plugin.parseReport(image.data(), 0x76, kInput, 791));
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

// Each buffer has exactly the length that is announced, so that a sanitizer sees a read behind it.
TEST(ReportDecoderPlugin, RefusesReportsShorterThanTheirLayout) {
  for (const bool strings : {false, true}) {
    ReportDecoderPlugin plugin;
    plugin.setUseStrings(strings);
    for (const Layout& layout : kLayouts) {
      for (std::size_t size = 0; size <= layout.size; ++size) {
        const Bytes bytes(size, 0x41);
        const Value result = plugin.runParser(bytes.data(), layout.reportID, layout.type, size);
        ASSERT_EQ(result.isNone(), size < layout.size) << std::hex << layout.reportID << " " << std::dec << size;
      }
      EXPECT_TRUE(plugin.runParser(nullptr, layout.reportID, layout.type, layout.size).isNone());
      EXPECT_TRUE(plugin.runParser(report(1).data(), layout.reportID, layout.type, -1).isNone());
    }
  }
}

TEST(ReportDecoderPlugin, InputReportsHaveOneLength) {
  EXPECT_TRUE(decode(0x76, report(793), true).isNone());
  EXPECT_TRUE(decode(0x77, report(2065), true).isNone());
  EXPECT_FALSE(decode(0xE0, report(64), true).isNone());
}

TEST(ReportDecoderPlugin, ShowsSamplesInHexadecimalOrDecimal) {
  const Bytes ones(16, 0xFF);
  struct {
    std::uint32_t reportID;
    Bytes bytes;
    std::size_t line;
    const char* start;
    const char* decimalStart;
  } const cases[] = {
      {0x76, report(792, 16, ones), 9, "ffffffff ffffffff ", "            -1             -1 "},
      {0x77, report(2064, 16, ones), 6, "ffffffff ffffffff ", "ffffffff ffffffff "},
      {0xE4, report(401, 9, ones), 8, "ffffffff ffffffff ", "            -1             -1 "},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(line(c.reportID, c.bytes, c.line).text().substr(0, std::strlen(c.start)), c.start);
    EXPECT_EQ(line(c.reportID, c.bytes, c.line, true).text().substr(0, std::strlen(c.decimalStart)), c.decimalStart);
  }
}

TEST(ReportDecoderPlugin, VersionEndsWithItsReport) {
  EXPECT_EQ(decode(0xD0, text("\xD0no end"), false), "no end");
  EXPECT_EQ(decode(0xD0, text(std::string("\xD0one\0two", 8)), false), "one");
  EXPECT_TRUE(decode(0xD0, text("\xD0\xFF"), false).isNone());
  EXPECT_TRUE(decode(0xD2,
                     text("\xD2"
                          "a\n\xC3"),
                     true)
                  .isNone());
  EXPECT_EQ(decode(0xD2,
                   text("\xD2"
                        "a\nb\n"),
                   true),
            Value::array({"a", "b", ""}));
  EXPECT_EQ(decode(0xD2,
                   text("\xD2"
                        "a\nb"),
                   false),
            Value::dict({{"PROJECT", "a"}, {"SDK", "b"}}));
}

TEST(ReportDecoderPlugin, ChannelMaskShowsAllItsDigits) {
  const Bytes config = report(25, 5, {1, 0, 0, 0x80, 0, 0, 0x12});
  EXPECT_EQ(line(0xDC, config, 3), "Channel Enable Mask = 12000080000001");
  EXPECT_EQ(decode(0xDC, config, false).get("CHANNEL_ENABLE_MASK"), 0x12000080000001);
}

TEST(ReportDecoderPlugin, SharedDecodersTellTheirReportsApart) {
  EXPECT_EQ(line(0xE4, report(401), 0), "Open/Short Test D-SCAN Data:");
  EXPECT_EQ(line(0xE5, report(401), 0), "Open/Short Test P-SCAN Data:");
  const Bytes full = report(1023, 500, {1, 2, 3, 4});
  EXPECT_EQ(decode(0xE1, full, true), decode(0xEA, full, true));
}

TEST(ReportDecoderPlugin, ShowsOptionBytes) {
  const std::pair<std::uint8_t, const char*> cases[] = {
      {0x00, "TRACE (no options set)"},
      {0x04, "ERROR (no options set)"},
      {0x10, "TRACE GPIO_0 "},
      {0x2D, "CRITICAL MASKED GPIO_1 "},
      {0xFF, "UNKNOWN MASKED MESSAGE GPIO_2 BREAKPOINT "},
  };
  for (const auto& [option, shown] : cases) {
    EXPECT_EQ(ReportDecoderPlugin::blackBoxOptionToString(option, "E", true), std::string(39, ' ') + "E: " + shown);
  }
  EXPECT_EQ(ReportDecoderPlugin::blackBoxOptionToString(3, "E", false), std::string(39, ' ') + "E:  (no options set)");
}

TEST(ReportDecoderPlugin, ConfigurationHasAnOptionForEveryEvent) {
  const Value config = decode(0xE2, report(241, 202, {0xFF, 0x05}), false);
  EXPECT_EQ(config.size(), 239u);
  int set = 0;
  for (const BlackBoxModule& module : blackBoxModules()) {
    for (const BlackBoxEvent& event : module.events) {
      const Value option = config.get(event.key);
      ASSERT_EQ(option.get("OPTIONS_RAW").kind(), Kind::i32) << event.key;
      set += option.get("OPTIONS_RAW") != 0;
    }
  }
  EXPECT_EQ(set, 1) << "the byte before the last XWQ event belongs to none";
  EXPECT_EQ(config.get("XWQ_EVENT_TOUCH_ATTACH_TIMEOUT").get("ERROR_LEVEL"), "CRITICAL");
}

TEST(ReportDecoderPlugin, AdcDumpPacketAsObject) {
  const Value packet = decode(0x77, report(2064, 1, {0x12, 0x34, 0x56}), false);
  EXPECT_EQ(packet.get("MAGIC_VALUE"), 0x123456);
  EXPECT_EQ(packet.get("MAGIC_VALUE").kind(), Kind::i32);
  EXPECT_EQ(packet.get("PAYLOAD_DATA").size(), 512u);
}

TEST(ReportDecoderPlugin, WallclockIsUnsignedAndSinglePrecision) {
  const auto feed = [](std::uint64_t timestamp) {
    Bytes bytes(8);
    std::memcpy(bytes.data(), &timestamp, sizeof timestamp);
    return decode(0xDF, report(25, 5, bytes), false);
  };
  EXPECT_EQ(feed(1ull << 63).get("Timestamp"), INT64_MIN);
  EXPECT_GT(feed(1ull << 63).get("Wallclock").asDouble(), 9e12);
  EXPECT_EQ(feed(16777217).get("Wallclock"), feed(16777216).get("Wallclock"));
}

TEST(ReportDecoderPlugin, ExportsBlobNames) {
  Error error;
  void* module = hostrt::loadModule(PLUGIN_FILE, &error);
  ASSERT_TRUE(module) << error.description();
  for (const char* symbol : {"blob_names", "_blob_names"}) {
    const auto* names = static_cast<const char* const*>(hostrt::findSymbol(module, symbol));
    ASSERT_TRUE(names) << symbol;
    EXPECT_STREQ(names[0], "BLOB_LAFE");
    EXPECT_STREQ(names[kBlobs - 1], "BLOB_LSFN");
  }
}

TEST(ReportDecoderPlugin, StartsOnlyForAHostThatItKnows) {
  EXPECT_EQ(hostrt_create_report_plugin(hostrt::kReportPluginAbi + 1), nullptr);
  hostrt::ReportPlugin* plugin = hostrt_create_report_plugin(hostrt::kReportPluginAbi);
  ASSERT_TRUE(plugin);
  plugin->release();
}

}  // namespace
