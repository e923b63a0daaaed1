#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

namespace hostrt {

enum class Kind : std::uint8_t {
  none,
  boolean,
  u8,
  u16,
  u32,
  i32,
  u64,
  i64,
  f32,
  f64,
  string,
  array,
  dict,
  date,
  object
};

// An immutable value as host and plug-ins pass it; copies share containers. The kind of a number follows from the C++
// type it is made of. Asked for what it is not, a value answers none, zero or an empty container.
class Value {
 public:
  using Array = std::vector<Value>;
  using Dict = std::vector<std::pair<std::string, Value>>;  // keeps the order in which it was written
  using Date = std::chrono::system_clock::time_point;

  Value() = default;
  template <typename T>
  requires std::is_arithmetic_v<T> Value(T number) : data_(std::in_place_type<Stored<T>>, number) {}
  Value(const char* text) : data_(std::string(text)) {}
  Value(std::string_view text) : data_(std::string(text)) {}
  Value(std::string text) : data_(std::move(text)) {}

  static Value array(Array items);
  static Value dict(Dict entries);
  static Value date(Date date);
  static Value object(std::shared_ptr<void> object);

  Kind kind() const { return static_cast<Kind>(data_.index()); }
  bool isNone() const { return kind() == Kind::none; }
  bool isNumber() const { return kind() >= Kind::boolean && kind() <= Kind::f64; }

  std::int64_t asInt() const;    // a fraction is cut off; what does not fit is limited
  std::uint64_t asUInt() const;  // a negative integer keeps its bits
  double asDouble() const;       // a date: seconds since 1970
  bool isTrue() const;           // any number equal to 1
  std::string text() const;      // how "%@" shows it

  std::size_t size() const;  // of an array or a dictionary
  Value at(std::size_t index) const;
  Value get(std::string_view key) const;
  const Array& items() const&;
  const Dict& entries() const&;
  Array items() && { return std::as_const(*this).items(); }  // a temporary's would be gone in a range-for
  Dict entries() && { return std::as_const(*this).entries(); }
  std::shared_ptr<void> object() const;

  // Numbers are equal whatever their kinds, dictionaries whatever their order, objects if they are the same one.
  friend bool operator==(const Value& a, const Value& b);

 private:
  template <typename T>
  using Stored = std::conditional_t<
      std::is_floating_point_v<T>, T,
      std::conditional_t<sizeof(T) == 8, std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t>,
                         std::conditional_t<std::is_signed_v<T>, std::int32_t, T>>>;

  // In the order of Kind.
  std::variant<std::monostate, bool, std::uint8_t, std::uint16_t, std::uint32_t, std::int32_t, std::uint64_t,
               std::int64_t, float, double, std::string, std::shared_ptr<const Array>, std::shared_ptr<const Dict>,
               Date, std::shared_ptr<void>>
      data_;
};

// Takes the first character off a text that isn't empty; none if it isn't UTF-8. Strict: no overlong forms, surrogates
// or code points above U+10FFFF.
std::optional<char32_t> takeCodePoint(std::string_view& text);
bool isUtf8(std::string_view text);

}  // namespace hostrt
