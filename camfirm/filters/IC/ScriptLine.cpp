/*
 * Splits one script line into numeric fields and converts each in place, without copying or
 * changing the text.
 */
#include "camfirm/filters/IC/ScriptLine.h"

#include <cstring>

#include "camfirm/common/misc/TextUtil.h"

namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Of a run of signs only the first counts.
float FloatRead(const char* text) {
  const bool negative = *text == '-';
  text += std::strspn(text, "+-");
  // Collects all digits as one whole number and divides once at the end: "-12.5" gives 125 and a
  // scale of 10, so -12.5.
  float digits = 0;
  float scale = 1;
  for (; IsDigit(*text); ++text) digits = digits * 10 + static_cast<float>(*text - '0');
  if (*text == '.') {
    for (++text; IsDigit(*text); ++text) {
      digits = digits * 10 + static_cast<float>(*text - '0');
      scale *= 10;
    }
  }
  return (negative ? -digits : digits) / scale;
}

}  // namespace

std::uint32_t ParseScriptCmd(const char* line, void* out, std::uint32_t count, std::uint32_t kind) {
  line += std::strspn(line, " \t");
  if (*line == '#' || *line == '/') return 0;
  std::uint32_t fields = 0;
  // strchr also finds the terminating zero of its set, so this test ends the line at a zero as
  // well.
  for (; fields < count && !std::strchr("\r\n", *line); ++fields) {
    if (kind == kScriptIntegers) static_cast<std::uint32_t*>(out)[fields] = static_cast<std::uint32_t>(NewAtoi(line));
    if (kind == kScriptFloats) static_cast<float*>(out)[fields] = FloatRead(line);
    line += std::strcspn(line, " \r\n");
    line += std::strspn(line, " ");
  }
  return fields;
}
