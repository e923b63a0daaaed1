/*
 * Formats dynamically typed values by handing each conversion to C's printf on its own. format()
 * walks the text, readConversion() takes one conversion apart, and convert() rebuilds it with a
 * length that fits the argument it passes.
 */
#include "standins/hostrt/Format.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace hostrt {
namespace {

struct Conversion {
  std::string options;  // flags, width, precision
  bool wide = false;    // 64 bits
  char type = 0;
};

// Moves `at` from behind the percent sign to behind the conversion.
Conversion readConversion(const char*& at) {
  // The loops test for the terminating zero first, since strchr would find it in any set.
  Conversion conversion;
  while (*at && std::strchr("-+ #0123456789.", *at)) conversion.options += *at++;
  while (*at && std::strchr("hlqz", *at)) conversion.wide |= *at++ != 'h';
  if (*at) conversion.type = *at++;
  return conversion;
}

std::string convert(const Conversion& conversion, const Value& value) {
  const std::string start = "%" + conversion.options;
  switch (conversion.type) {
    case 'd':
    case 'i': {
      const long long number = value.asInt();
      // The argument is always passed as long long, so the cast does the narrowing: 4294967295
      // under "%d" prints -1.
      return cformat((start + "lld").c_str(), conversion.wide ? number : static_cast<int>(number));
    }
    case 'u':
    case 'x':
    case 'X': {
      const unsigned long long number = value.asUInt();
      return cformat((start + "ll" + conversion.type).c_str(),
                     conversion.wide ? number : static_cast<unsigned>(number));
    }
    case 'e':
    case 'f':
    case 'g':
      return cformat((start + conversion.type).c_str(), value.asDouble());
    // Takes "%@" and "%s", but also a text that ends within a conversion, where the type is 0.
    default:
      return cformat((start + "s").c_str(), value.text().c_str());
  }
}

}  // namespace

std::string format(const char* text, std::initializer_list<Value> values) {
  std::string result;
  const Value* next = values.begin();
  while (*text) {
    const char character = *text++;
    if (character != '%') {
      result += character;
    } else if (*text == '%') {
      result += *text++;
    } else {
      const Conversion conversion = readConversion(text);
      // A conversion without a value left gets an empty Value; surplus values are ignored.
      result += convert(conversion, next != values.end() ? *next++ : Value());
    }
  }
  return result;
}

std::string cformat(const char* text, ...) {
  std::va_list arguments, again;
  va_start(arguments, text);
  // Measuring uses up the first argument list, so printing needs a copy.
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, text, arguments);
  va_end(arguments);
  std::string result(length > 0 ? length : 0, '\0');
  // The extra byte is the string's own terminator, which vsnprintf overwrites with another zero.
  std::vsnprintf(result.data(), result.size() + 1, text, again);
  va_end(again);
  return result;
}

}  // namespace hostrt
