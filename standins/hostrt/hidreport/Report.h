#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace hidreport {

struct Report {
  static constexpr std::int32_t kInput = 0;
  static constexpr std::int32_t kFeature = 2;

  std::int32_t type = kInput;
  std::uint32_t reportID = 0;
  std::vector<std::uint8_t> bytes;  // the identifier first
};

// A line of a replay file: "in 76 HEX" or "feature E0 HEX".
std::optional<Report> readReport(const std::string& line);

}  // namespace hidreport
