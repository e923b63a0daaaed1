#include "standins/hostrt/hidreport/Report.h"

#include <charconv>
#include <cstdio>
#include <sstream>

namespace hidreport {

std::optional<std::uint32_t> readHexNumber(std::string_view text) {
  if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
  std::uint32_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, 16);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return number;
}

std::optional<std::vector<std::uint8_t>> readHexBytes(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  std::vector<std::uint8_t> bytes;
  for (std::size_t at = 0; (at = text.find_first_not_of(kBlanks, at)) != std::string_view::npos; at += 2) {
    const std::string_view digits = text.substr(at, 2);
    std::uint8_t byte = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), byte, 16);
    if (error != std::errc() || end != digits.data() + 2) return {};
    bytes.push_back(byte);
  }
  return bytes;
}

std::optional<Report> readReport(const std::string& line) {
  std::istringstream words(line);
  std::string type, reportID, hex;
  words >> type >> reportID;
  std::getline(words, hex);
  const auto number = readHexNumber(reportID);
  const auto bytes = readHexBytes(hex);
  if ((type != "in" && type != "feature") || !number || !bytes) return {};
  return Report{type == "in" ? Report::kInput : Report::kFeature, *number, *bytes};
}

std::optional<std::string> readFile(const std::string& path) {
  std::FILE* file = std::fopen(path.c_str(), "rb");
  if (!file) return {};
  std::string content;
  char block[4096];
  while (const std::size_t length = std::fread(block, 1, sizeof block, file)) content.append(block, length);
  const bool failed = std::ferror(file);
  std::fclose(file);
  if (failed) return {};
  return content;
}

}  // namespace hidreport
