#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Value.h"

namespace hostrt {

// Types of reports, as HID numbers them.
inline constexpr std::int32_t kInputReport = 0;
inline constexpr std::int32_t kFeatureReport = 2;

// What the report tool asks of a plug-in. `report` holds `length` bytes, the report's identifier first, and is borrowed
// for the call.
class ReportPlugin {
 public:
  virtual bool parseArgs(std::int32_t argc, const char* const* argv) = 0;
  virtual Value argsToConfig(const std::vector<std::string>& args, Error* error) = 0;
  virtual bool configParser(const Value& config, Error* error) = 0;

  // Prints the report; false: it can't be decoded, and nothing was printed.
  virtual bool parseReport(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type,
                           std::int64_t length) = 0;
  virtual Value reportToObject(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type,
                               std::int64_t length) = 0;
  virtual Value runParser(const std::uint8_t* report, std::uint32_t reportID, std::int32_t type,
                          std::int64_t length) = 0;
  virtual bool printStrings(const Value& lines) = 0;
  virtual Value reportIdNames() const = 0;  // name to feature report identifier

  virtual void release() = 0;  // the last call

 protected:
  ~ReportPlugin() = default;
};

inline constexpr std::uint32_t kReportPluginAbi = 1;

}  // namespace hostrt

// The one entry point of a report plug-in; null if it does not know the interface or can't start.
extern "C" hostrt::ReportPlugin* hostrt_create_report_plugin(std::uint32_t abi);
