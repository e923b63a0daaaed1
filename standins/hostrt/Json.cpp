/*
 * Turns a value into JSON text by recursion over its kind. Arrays stay on one line, while
 * dictionaries give each entry its own line, indented by a depth that the writer carries through
 * nested calls.
 */
#include "standins/hostrt/Json.h"

#include <cmath>

#include "standins/hostrt/Format.h"

namespace hostrt {
namespace {

class Writer {
 public:
  explicit Writer(JsonNumbers numbers) : numbers_(numbers) {}

  std::string write(const Value& value) {
    if (value.isNone()) return "null";
    if (value.isNumber()) return number(value);
    if (value.kind() == Kind::array) return array(value.items());
    if (value.kind() == Kind::dict) return dict(value.entries());
    return quoted(value.text());
  }

 private:
  std::string number(const Value& value) const {
    // Booleans count as numbers here but are never wrapped with their kind, since JSON has its own
    // words for them.
    if (value.kind() == Kind::boolean) return value.isTrue() ? "true" : "false";
    // With kinds, a number that isn't finite keeps its wrapper: an infinite f64 becomes {"f64":
    // null}.
    const std::string digits = std::isfinite(value.asDouble()) ? value.text() : "null";
    if (numbers_ == JsonNumbers::plain) return digits;
    return std::string("{\"") + nameOf(value.kind()) + "\": " + digits + "}";
  }

  std::string array(const Value::Array& items) {
    std::string text;
    for (const Value& item : items) text += (text.empty() ? "" : ", ") + write(item);
    return "[" + text + "]";
  }

  std::string dict(const Value::Dict& entries) {
    if (entries.empty()) return "{}";
    // The nested write() calls see the deeper indent, so the old one is kept for the closing
    // brace.
    const std::string outer(indent_, ' ');
    indent_ += 2;
    std::string text;
    for (const auto& [key, value] : entries) {
      text += (text.empty() ? "\n" : ",\n") + std::string(indent_, ' ') + quoted(key) + ": " + write(value);
    }
    indent_ -= 2;
    return "{" + text + "\n" + outer + "}";
  }

  static std::string quoted(const std::string& text) {
    std::string result = "\"";
    for (const char character : text) {
      if (character == '"' || character == '\\') result += '\\';
      result += character < 0x20 ? cformat("\\u%04x", character) : std::string(1, character);
    }
    return result + "\"";
  }

  static const char* nameOf(Kind kind) {
    constexpr const char* kNames[] = {"none", "boolean", "u8", "u16", "u32", "i32", "u64", "i64", "f32", "f64"};
    // The kind's value is the index, so the names must stay in the order of Kind, and only numbers
    // may come here.
    return kNames[static_cast<int>(kind)];
  }

  JsonNumbers numbers_;
  int indent_ = 0;
};

}  // namespace

std::string toJson(const Value& value, JsonNumbers numbers) { return Writer(numbers).write(value); }

}  // namespace hostrt
