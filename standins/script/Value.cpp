#include "standins/script/Value.h"

#include <cinttypes>
#include <cmath>
#include <cstdio>

namespace script {
namespace {

constexpr std::size_t kShownCharacters = 300;

}  // namespace

Error::~Error() = default;

std::uint64_t number(const Value& value) {
  if (const auto* found = std::get_if<std::uint64_t>(&value)) return *found;
  const auto* fraction = std::get_if<double>(&value);
  if (!fraction) throw Error(show(value) + " is a text where a number is needed");
  if (!(std::abs(*fraction) < 0x1p63)) throw Error(show(value) + " is no whole number of 64 bits");
  return static_cast<std::int64_t>(*fraction);
}

double real(const Value& value) {
  if (const auto* found = std::get_if<double>(&value)) return *found;
  return static_cast<double>(static_cast<std::int64_t>(number(value)));
}

const std::string& text(const Value& value) {
  if (const auto* found = std::get_if<std::string>(&value)) return *found;
  throw Error(show(value) + " is a number where a text is needed");
}

std::string hexadecimal(std::uint64_t number) {
  char digits[2 + 16 + 1];
  std::snprintf(digits, sizeof digits, "0x%" PRIx64, number);
  return digits;
}

std::string show(const Value& value) {
  if (const auto* found = std::get_if<std::uint64_t>(&value)) {
    const std::string decimal = std::to_string(*found);
    return *found < 10 ? decimal : decimal + " (" + hexadecimal(*found) + ")";
  }
  if (const auto* found = std::get_if<double>(&value)) {
    char digits[32];
    std::snprintf(digits, sizeof digits, "%.10g", *found);
    return digits;
  }
  const std::string& characters = std::get<std::string>(value);
  if (characters.size() <= kShownCharacters) return '"' + characters + '"';
  std::size_t first = characters.size() - kShownCharacters;
  if (const std::size_t line = characters.find('\n', first); line < characters.size() - 1) first = line;
  return "\"..." + characters.substr(first) + '"';
}

}  // namespace script
