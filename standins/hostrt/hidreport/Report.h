#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace hidreport {

struct Report {
  static constexpr std::int32_t kInput = 0;
  static constexpr std::int32_t kFeature = 2;

  std::int32_t type = kInput;
  std::uint32_t reportID = 0;
  std::vector<std::uint8_t> bytes;  // the identifier first
};

std::optional<std::uint32_t> readHexNumber(std::string_view text);
std::optional<std::vector<std::uint8_t>> readHexBytes(std::string_view text);  // blanks between bytes are allowed

// A line of a replay file: "in 76 HEX" or "feature E0 HEX".
std::optional<Report> readReport(const std::string& line);

std::optional<std::string> readFile(const std::string& path);

}  // namespace hidreport
