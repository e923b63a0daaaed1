#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "standins/hostrt/ReportPlugin.h"

namespace hidreport {

struct Report {
  std::int32_t type = hostrt::kInputReport;
  std::uint32_t reportID = 0;
  std::vector<std::uint8_t> bytes;  // the identifier first
};

// A line of a replay file: "in 76 HEX" or "feature E0 HEX".
std::optional<Report> readReport(const std::string& line);

}  // namespace hidreport
