#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

namespace script {

// A whole number without sign, a text, or a real number.
using Value = std::variant<std::uint64_t, std::string, double>;
using Values = std::vector<Value>;

// What is wrong with a script, or with what it found.
struct Error : std::runtime_error {
  using std::runtime_error::runtime_error;
  ~Error() override;  // keeps the type's information in one place: tests are built without it
};

// Both throw for a text. A real number is truncated, and a whole number is read as two's complement.
std::uint64_t number(const Value& value);
double real(const Value& value);
const std::string& text(const Value& value);

std::string show(const Value& value);  // a number in decimal and hexadecimal, a text in quotes and not too long
std::string hexadecimal(std::uint64_t number);

}  // namespace script
