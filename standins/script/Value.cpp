#include "standins/script/Value.h"

#include <cinttypes>
#include <cstdio>

namespace script {
namespace {

constexpr std::size_t kShownCharacters = 300;

}  // namespace

Error::~Error() = default;

std::uint64_t number(const Value& value) {
  if (const auto* found = std::get_if<std::uint64_t>(&value)) return *found;
  throw Error(show(value) + " is a text where a number is needed");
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
  const std::string& characters = std::get<std::string>(value);
  if (characters.size() <= kShownCharacters) return '"' + characters + '"';
  return "\"..." + characters.substr(characters.size() - kShownCharacters) + '"';
}

}  // namespace script
