#include "sensfirm/kernel/MVK_printf.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace {

constexpr char kLowerDigits[] = "0123456789abcdef";
constexpr char kUpperDigits[] = "0123456789ABCDEF";
constexpr char kFloat = '@';  // stands for every floating-point number

// Counts what has no room.
class Output {
 public:
  Output(char* buffer, std::size_t size) : buffer_(buffer), room_(size ? size - 1 : 0) {
    if (size) buffer[0] = 0;
  }

  void put(char character) {
    if (length_ < room_) {
      buffer_[length_] = character;
      buffer_[length_ + 1] = 0;
    }
    ++length_;
  }
  void put(const char* text, std::size_t length) {
    for (std::size_t i = 0; i < length; ++i) put(text[i]);
  }
  void fill(char character, std::ptrdiff_t count) {
    for (; count > 0; --count) put(character);
  }
  std::size_t length() const { return length_; }

 private:
  char* buffer_;
  std::size_t room_;
  std::size_t length_ = 0;
};

enum class Length { kInt, kShort, kChar, kLong, kLongLong, kSize };

struct Conversion {
  bool alternate = false;
  bool plus = false;
  bool left = false;
  bool zeros = false;
  int width = 0;
  int precision = -1;  // none
  Length length = Length::kInt;
};

class Formatter {
 public:
  Formatter(Output& output, std::va_list arguments) : output_(output) { va_copy(arguments_, arguments); }
  ~Formatter() { va_end(arguments_); }

  void run(const char* format) {
    while (*format) {
      if (*format != '%')
        output_.put(*format++);
      else
        format = convert(parse(format + 1));
    }
  }

 private:
  const char* parse(const char* format);
  const char* convert(const char* type);
  int number(const char*& format);
  std::int64_t signed_argument();
  std::uint64_t unsigned_argument();

  void put_signed(std::int64_t value);
  void put_hexadecimal(std::uint64_t value, const char* digits);
  void put_number(const char* prefix, std::uint64_t value, unsigned base, const char* digits);
  void put_padded(const char* text, std::size_t length, std::ptrdiff_t width);

  Output& output_;
  std::va_list arguments_;
  Conversion conversion_;
};

// Returns the place of the conversion's type.
const char* Formatter::parse(const char* format) {
  conversion_ = {};
  for (;; ++format) {
    if (*format == '#')
      conversion_.alternate = true;
    else if (*format == '+')
      conversion_.plus = true;
    else if (*format == '-')
      conversion_.left = true;
    else if (*format == '0')
      conversion_.zeros = true;
    else
      break;
  }
  conversion_.width = number(format);
  if (conversion_.width < 0) {
    conversion_.left = true;
    conversion_.width = -conversion_.width;
  }
  if (*format == '.') conversion_.precision = number(++format);

  const auto skip = [&](char modifier) { return *format == modifier && ++format; };
  if (skip('h'))
    conversion_.length = skip('h') ? Length::kChar : Length::kShort;
  else if (skip('l'))
    conversion_.length = skip('l') ? Length::kLongLong : Length::kLong;
  else if (skip('z'))
    conversion_.length = Length::kSize;
  return format;
}

int Formatter::number(const char*& format) {
  if (*format == '*') {
    ++format;
    return va_arg(arguments_, int);
  }
  int value = 0;
  while (*format >= '0' && *format <= '9') value = value * 10 + *format++ - '0';
  return value;
}

// Returns the place behind the conversion.
const char* Formatter::convert(const char* type) {
  switch (*type) {
    case 0:
      output_.put('%');
      return type;
    case 'd':
    case 'i':
      put_signed(signed_argument());
      break;
    case 'u':
      put_number("", unsigned_argument(), 10, kLowerDigits);
      break;
    case 'x':
      put_hexadecimal(unsigned_argument(), kLowerDigits);
      break;
    case 'X':
      put_hexadecimal(unsigned_argument(), kUpperDigits);
      break;
    case 'p':
      conversion_.alternate = true;
      put_hexadecimal(reinterpret_cast<std::uintptr_t>(va_arg(arguments_, void*)), kLowerDigits);
      break;
    case 'c': {
      const char character = static_cast<char>(va_arg(arguments_, int));
      put_padded(&character, 1, conversion_.width);
      break;
    }
    case 's': {
      const char* text = va_arg(arguments_, const char*);
      if (!text) text = "<null>";
      const std::size_t limit = conversion_.precision < 0 ? ~std::size_t{0} : conversion_.precision;
      put_padded(text, strnlen(text, limit), conversion_.width);
      break;
    }
    case 'a':
    case 'A':
    case 'e':
    case 'E':
    case 'f':
    case 'F':
    case 'g':
    case 'G':
      va_arg(arguments_, double);
      put_padded(&kFloat, 1, std::max(conversion_.width, conversion_.precision));
      break;
    case 'n':
      break;
    case '%':
      output_.put('%');
      break;
    default:
      output_.put('%');
      output_.put(*type);
  }
  return type + 1;
}

std::int64_t Formatter::signed_argument() {
  switch (conversion_.length) {
    case Length::kChar:
      return static_cast<signed char>(va_arg(arguments_, int));
    case Length::kShort:
      return static_cast<short>(va_arg(arguments_, int));
    case Length::kInt:
      return va_arg(arguments_, int);
    default:
      return va_arg(arguments_, std::int64_t);
  }
}

std::uint64_t Formatter::unsigned_argument() {
  switch (conversion_.length) {
    case Length::kChar:
      return static_cast<unsigned char>(va_arg(arguments_, unsigned));
    case Length::kShort:
      return static_cast<unsigned short>(va_arg(arguments_, unsigned));
    case Length::kInt:
      return va_arg(arguments_, unsigned);
    default:
      return va_arg(arguments_, std::uint64_t);
  }
}

void Formatter::put_signed(std::int64_t value) {
  const auto magnitude = static_cast<std::uint64_t>(value);
  if (value < 0) return put_number("-", -magnitude, 10, kLowerDigits);
  put_number(conversion_.plus ? "+" : "", magnitude, 10, kLowerDigits);
}

void Formatter::put_hexadecimal(std::uint64_t value, const char* digits) {
  put_number(conversion_.alternate ? "0x" : "", value, 16, digits);
}

void Formatter::put_number(const char* prefix, std::uint64_t value, unsigned base, const char* digits) {
  char text[32];
  char* const end = text + sizeof text;
  char* first = end;
  do *--first = digits[value % base];
  while (value /= base);

  const std::ptrdiff_t length = end - first;
  const std::ptrdiff_t prefix_length = std::strlen(prefix);
  const bool fills = conversion_.zeros && !conversion_.left && conversion_.precision < 0;
  const std::ptrdiff_t digit_count =
      std::max<std::ptrdiff_t>(length, fills ? conversion_.width - prefix_length : conversion_.precision);
  const std::ptrdiff_t blanks = conversion_.width - prefix_length - digit_count;
  if (!conversion_.left) output_.fill(' ', blanks);
  output_.put(prefix, prefix_length);
  output_.fill('0', digit_count - length);
  output_.put(first, length);
  if (conversion_.left) output_.fill(' ', blanks);
}

void Formatter::put_padded(const char* text, std::size_t length, std::ptrdiff_t width) {
  const std::ptrdiff_t blanks = width - static_cast<std::ptrdiff_t>(length);
  if (!conversion_.left) output_.fill(' ', blanks);
  output_.put(text, length);
  if (conversion_.left) output_.fill(' ', blanks);
}

}  // namespace

int MVK_vsnprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments) {
  Output output(buffer, size);
  Formatter(output, arguments).run(format);
  return static_cast<int>(output.length());
}

int MVK_snprintf(char* buffer, std::size_t size, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const int length = MVK_vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  return length;
}

int MVK_vscnprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments) {
  const int length = MVK_vsnprintf(buffer, size, format, arguments);
  return size ? static_cast<int>(std::min<std::size_t>(length, size - 1)) : 0;
}
