/*
 * Builds, converts, compares and prints values held in one variant, whose index is the kind.
 * Number conversions go through a visitor that answers 0 for what isn't a number, and equality
 * builds on them. Containers are read through items and entries, which answer a shared empty
 * container for other kinds, so size, at and get need no check of the kind. The UTF-8 reader at
 * the end works on plain text, apart from values.
 */
#include "standins/hostrt/Value.h"

#include <algorithm>
#include <charconv>
#include <ctime>
#include <limits>

#include "standins/hostrt/Format.h"

namespace hostrt {
namespace {

template <typename To>
To limited(double number) {
  // NaN is the one number unequal to itself. It would slip through both range checks, and casting
  // it to an integer is undefined.
  if (number != number) return 0;
  if (number <= static_cast<double>(std::numeric_limits<To>::min())) return std::numeric_limits<To>::min();
  // The greatest int64 becomes 2^63 as a double, one more than fits, so equality must count as too
  // large here.
  if (number >= static_cast<double>(std::numeric_limits<To>::max())) return std::numeric_limits<To>::max();
  return static_cast<To>(number);
}

template <typename To>
struct ToNumber {
  template <typename From>
  To operator()(const From& from) const {
    if constexpr (!std::is_arithmetic_v<From>) {
      return 0;
    } else if constexpr (std::is_floating_point_v<From> && std::is_integral_v<To>) {
      return limited<To>(from);
    } else {
      return static_cast<To>(from);
    }
  }
};

bool isFraction(const Value& value) { return value.kind() == Kind::f32 || value.kind() == Kind::f64; }

// A u64 of 2^63 or more would turn negative in asInt, so its kind is ruled out first.
bool isNegative(const Value& value) { return value.kind() != Kind::u64 && value.asInt() < 0; }

bool equalNumbers(const Value& a, const Value& b) {
  if (isFraction(a) || isFraction(b)) return a.asDouble() == b.asDouble();
  // Comparing signs keeps -1 from equalling 18446744073709551615, which has the same 64 bits.
  return isNegative(a) == isNegative(b) && a.asUInt() == b.asUInt();
}

bool equalDicts(const Value& a, const Value& b) {
  // With equal sizes and no key twice, finding each entry of a in b is enough. None from get means
  // that the key is missing.
  return a.size() == b.size() && std::all_of(a.entries().begin(), a.entries().end(), [&](const auto& entry) {
           return !b.get(entry.first).isNone() && b.get(entry.first) == entry.second;
         });
}

template <typename T>
std::string shortest(T number) {
  char digits[32];
  // Without a precision, to_chars writes the fewest digits that read back as the same number of
  // that type, so a float 0.1 shows as 0.1 and not with the extra digits of a double. It adds no
  // final zero, hence the end pointer.
  const auto end = std::to_chars(digits, digits + sizeof digits, number).ptr;
  return {digits, end};
}

std::string isoText(Value::Date date) {
  // Rounding down rather than toward zero keeps the thousandths positive before 1970: -0.25 s
  // gives -1 s and 750, shown as 1969-12-31T23:59:59.750Z.
  const auto whole = std::chrono::floor<std::chrono::seconds>(date);
  const auto thousandths = std::chrono::floor<std::chrono::milliseconds>(date - whole).count();
  const std::time_t seconds = std::chrono::system_clock::to_time_t(whole);
  std::tm fields = {};
  gmtime_r(&seconds, &fields);
  char text[32];
  std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &fields);
  return cformat("%s.%03dZ", text, static_cast<int>(thousandths));
}

std::string listText(const Value& value) {
  std::string text;
  const char* separator = "";
  const auto add = [&](const std::string& item) {
    text += separator + item;
    separator = ", ";
  };
  for (const Value& item : value.items()) add(item.text());
  for (const auto& [key, item] : value.entries()) add(key + " = " + item.text());
  return value.kind() == Kind::array ? "(" + text + ")" : "{" + text + "}";
}

// How many bytes follow a first byte, and the least code point that needs so many; 0 for a byte that can't be first.
struct Sequence {
  int more;
  std::uint32_t least;
};

// Bytes 0x80 to 0xBF only continue a character and get 0. 0xC0 and 0xC1 pass here, but what they
// start stays below the least code point and fails later.
Sequence sequenceOf(std::uint8_t first) {
  if (first >= 0xC0 && first < 0xE0) return {1, 0x80};
  if (first >= 0xE0 && first < 0xF0) return {2, 0x800};
  if (first >= 0xF0 && first < 0xF8) return {3, 0x10000};
  return {0, 0};
}

}  // namespace

Value Value::array(Array items) {
  Value value;
  value.data_ = std::make_shared<const Array>(std::move(items));
  return value;
}

Value Value::dict(Dict entries) {
  Value value;
  value.data_ = std::make_shared<const Dict>(std::move(entries));
  return value;
}

Value Value::date(Date date) {
  Value value;
  value.data_ = date;
  return value;
}

Value Value::object(std::shared_ptr<void> object) {
  Value value;
  value.data_ = std::move(object);
  return value;
}

std::int64_t Value::asInt() const { return std::visit(ToNumber<std::int64_t>(), data_); }

std::uint64_t Value::asUInt() const { return std::visit(ToNumber<std::uint64_t>(), data_); }

double Value::asDouble() const {
  if (const Date* date = std::get_if<Date>(&data_)) {
    return std::chrono::duration<double>(date->time_since_epoch()).count();
  }
  return std::visit(ToNumber<double>(), data_);
}

bool Value::isTrue() const { return isNumber() && equalNumbers(*this, true); }

std::string Value::text() const {
  switch (kind()) {
    case Kind::none:
      return "(null)";
    case Kind::f32:
      return shortest(std::get<float>(data_));
    case Kind::f64:
      return shortest(std::get<double>(data_));
    case Kind::u64:
      return std::to_string(asUInt());
    case Kind::string:
      return std::get<std::string>(data_);
    case Kind::array:
    case Kind::dict:
      return listText(*this);
    case Kind::date:
      return isoText(std::get<Date>(data_));
    case Kind::object:
      return cformat("<object %p>", object().get());
    default:
      return std::to_string(asInt());
  }
}

// A value holds at most one of the two containers, so one summand is 0.
std::size_t Value::size() const { return items().size() + entries().size(); }

Value Value::at(std::size_t index) const {
  if (index < items().size()) return items()[index];
  return index < entries().size() ? entries()[index].second : Value();
}

Value Value::get(std::string_view key) const {
  for (const auto& entry : entries()) {
    if (entry.first == key) return entry.second;
  }
  return {};
}

const Value::Array& Value::items() const& {
  static const Array none;
  const auto* items = std::get_if<std::shared_ptr<const Array>>(&data_);
  return items ? **items : none;
}

const Value::Dict& Value::entries() const& {
  static const Dict none;
  const auto* entries = std::get_if<std::shared_ptr<const Dict>>(&data_);
  return entries ? **entries : none;
}

std::shared_ptr<void> Value::object() const {
  const auto* object = std::get_if<std::shared_ptr<void>>(&data_);
  return object ? *object : nullptr;
}

bool operator==(const Value& a, const Value& b) {
  if (a.isNumber() && b.isNumber()) return equalNumbers(a, b);
  if (a.kind() != b.kind()) return false;
  if (a.kind() == Kind::array) return a.items() == b.items();
  if (a.kind() == Kind::dict) return equalDicts(a, b);
  // Objects compare by pointer here. Containers had to be handled above, as they would compare by
  // address too.
  return a.data_ == b.data_;
}

std::optional<char32_t> takeCodePoint(std::string_view& text) {
  const auto first = static_cast<std::uint8_t>(text[0]);
  text.remove_prefix(1);
  if (first < 0x80) return first;
  const Sequence sequence = sequenceOf(first);
  if (sequence.more == 0) return {};
  // Keeps the payload bits of the first byte. For E2 82 AC two bytes follow, so the mask is 0x0F
  // and leaves 2; the next bytes make it 0x82 and then 0x20AC.
  char32_t point = first & (0x3F >> sequence.more);
  for (int n = 0; n < sequence.more; ++n) {
    const auto next = text.empty() ? std::uint8_t{0} : static_cast<std::uint8_t>(text[0]);
    // A byte that doesn't continue the character stays in the text, to be read as the next first
    // byte. The 0 put in for the end of the text fails here too.
    if ((next & 0xC0) != 0x80) return {};
    point = point << 6 | (next & 0x3F);
    text.remove_prefix(1);
  }
  if (point < sequence.least || point > 0x10FFFF || (point >= 0xD800 && point < 0xE000)) return {};
  return point;
}

bool isUtf8(std::string_view text) {
  while (!text.empty()) {
    if (!takeCodePoint(text)) return false;
  }
  return true;
}

}  // namespace hostrt
