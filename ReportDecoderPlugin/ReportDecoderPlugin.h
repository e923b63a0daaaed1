#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>
#include <vector>

#include "standins/hostrt/ReportPlugin.h"

// Decodes the reports of the Mivra sensor module into lines of text or objects. A decoder takes the report last stored
// and answers none if that is shorter than its layout. One thread at a time.
class ReportDecoderPlugin final : public hostrt::ReportPlugin {
 public:
  using Error = hostrt::Error;
  using Value = hostrt::Value;
  using Lines = Value::Array;

  bool parseArgs(std::int32_t argc, const char* const* argv) override;
  Value argsToConfig(const std::vector<std::string>& args, Error* error) override;
  bool configParser(const Value& config, Error* error) override;
  bool parseReport(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type, std::int64_t length) override;
  Value reportToObject(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type,
                       std::int64_t length) override;
  Value runParser(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type, std::int64_t length) override;
  bool printStrings(const Value& lines) override;
  Value reportIdNames() const override;
  void release() override { delete this; }

  bool displayDecimal() const { return displayDecimal_; }
  void setDisplayDecimal(bool decimal) { displayDecimal_ = decimal; }
  bool useStrings() const { return useStrings_; }
  void setUseStrings(bool strings) { useStrings_ = strings; }
  std::uint32_t report_type() const { return report_type_; }
  void setReport_type(std::uint32_t type) { report_type_ = type; }
  std::uint32_t report_id() const { return report_id_; }
  void setReport_id(std::uint32_t reportID) { report_id_ = reportID; }
  const std::uint8_t* report_buf() const { return report_buf_; }
  void setReport_buf(const std::uint8_t* report) { report_buf_ = report; }
  std::int64_t report_len() const { return report_len_; }
  void setReport_len(std::int64_t length) { report_len_ = length; }

  Value parseMivraImage() const;
  Value parseAdcDumpPacket() const;
  Value parseVersion() const;
  Value parseVersionExtended() const;
  Value parseAdcDumpConfig() const;
  Value parseAdcDumpState() const;
  Value parseBlackBoxSummary() const;
  Value parseBlackBoxFullReport() const;
  Value parseBlackBoxConfig() const;
  Value parseOpenShortTest() const;
  Value parseOpenShortData() const;
  Value parserMivraAlgBaselineRequest() const;
  Value parserNoisyPixelThresholdsRequest() const;
  Value parseWatchDogReport() const;
  Value parsePowerModeStats() const;

  // Lines of eight values, at least one line; the format is printf's, for one value.
  static void addArrayUint32(Lines& lines, const std::uint32_t* data, std::uint32_t dataLength, const char* format);
  static void addArrayInt32(Lines& lines, const std::int32_t* data, std::uint32_t dataLength, const char* format);
  static void addArrayFloat(Lines& lines, const float* data, std::uint32_t dataLength, const char* format);
  static Value arrayWithUint32Array(const std::uint32_t* data, std::uint32_t length);
  static Value arrayWithInt32Array(const std::int32_t* data, std::uint32_t length);
  static Value arrayWithFloatArray(const float* data, std::uint32_t length);

  static const char* errorLevelToString(std::uint8_t level);
  static std::string blackBoxOptionToString(std::uint8_t option, const char* eventName, bool printLevel);
  static Value blackBoxOptionToDict(std::uint8_t option);
  static std::string printOSTResult(const char* label, std::uint64_t result);

 private:
  static_assert(std::endian::native == std::endian::little, "fields are copied as they are");

  bool covers(std::size_t length) const {
    return report_buf_ && report_len_ >= 0 && static_cast<std::uint64_t>(report_len_) >= length;
  }

  bool isExactly(std::size_t length) const { return covers(length) && !covers(length + 1); }

  // A field or record at any alignment; zeros if the report ends before it does.
  template <typename T>
  T read(std::size_t offset) const {
    static_assert(std::is_trivially_copyable_v<T>);
    T value{};
    if (covers(offset + sizeof value)) std::memcpy(&value, report_buf_ + offset, sizeof value);
    return value;
  }

  std::string versionText() const;
  const char* sampleFormat() const { return displayDecimal_ ? "%14d " : "%08x "; }
  Value fullReportLines() const;
  Value fullReportObject() const;
  Value configLines() const;
  Value configObject() const;
  Value parseChannelFloats(const char* title, const char* key) const;

  bool displayDecimal_ = false;
  bool useStrings_ = false;
  std::uint32_t report_type_ = 0;
  std::uint32_t report_id_ = 0;
  const std::uint8_t* report_buf_ = nullptr;  // the caller's, valid during the call that stored it
  std::int64_t report_len_ = 0;
};
