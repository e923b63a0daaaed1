/*
 * Reads numbers, hex bytes and whole files, and answers with nothing rather than a partial result.
 * The number readers share readWhole(), which accepts a text only if from_chars uses it up, so
 * blanks or a plus sign in front make it fail.
 */
#include "standins/hostrt/Parse.h"

#include <charconv>
#include <cmath>
#include <cstdio>

namespace hostrt {
namespace {

template <typename Number, typename... Base>
std::optional<Number> readWhole(std::string_view text, Base... base) {
  Number number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base...);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return number;
}

bool hasHexPrefix(std::string_view text) { return text.starts_with("0x") || text.starts_with("0X"); }

}  // namespace

Value readNumber(std::string_view text) {
  if (hasHexPrefix(text)) {
    // Hex numbers end at 32 bits: 0xffffffff is read, 0x100000000 gives an empty Value.
    const auto number = readHexNumber(text);
    return number ? Value(*number) : Value();
  }
  // Integers come first to stay exact; one too large for 64 bits is read as a double, like 1.5.
  if (const auto number = readWhole<std::int64_t>(text)) return *number;
  const auto number = readWhole<double>(text);
  // from_chars also reads "inf" and "nan", which are turned away here.
  return number && std::isfinite(*number) ? Value(*number) : Value();
}

std::optional<std::uint32_t> readHexNumber(std::string_view text) {
  if (hasHexPrefix(text)) text.remove_prefix(2);
  return readWhole<std::uint32_t>(text, 16);
}

std::optional<std::vector<std::uint8_t>> readHexBytes(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  std::vector<std::uint8_t> bytes;
  // Blanks are skipped only before a pair: "0a 1b" and "0a1b" both give 10 and 27, but "0 a"
  // fails.
  for (std::size_t at = 0; (at = text.find_first_not_of(kBlanks, at)) != std::string_view::npos; at += 2) {
    const std::string_view digits = text.substr(at, 2);
    const auto byte = readWhole<std::uint8_t>(digits, 16);
    // A lone last digit would parse, hence the check of the size.
    if (!byte || digits.size() != 2) return {};
    bytes.push_back(*byte);
  }
  return bytes;
}

std::optional<std::string> readFile(const std::string& path) {
  std::FILE* file = std::fopen(path.c_str(), "rb");
  if (!file) return {};
  std::string content;
  char block[4096];
  while (const std::size_t length = std::fread(block, 1, sizeof block, file)) content.append(block, length);
  // fread returns 0 at the end and on errors alike; ferror tells them apart and needs the file
  // still open.
  const bool failed = std::ferror(file);
  std::fclose(file);
  if (failed) return {};
  return content;
}

}  // namespace hostrt
