#include "camfirm/common/misc/TextUtil.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/board/NumberText.h"

namespace {

constexpr int kNoDigit = -1;
constexpr std::size_t kSerialCharacters = kSerialTextSize - 1;

int DigitValue(char character) {
  if (character >= '0' && character <= '9') return character - '0';
  if (character >= 'a' && character <= 'f') return character - 'a' + 10;
  if (character >= 'A' && character <= 'F') return character - 'A' + 10;
  return kNoDigit;
}

std::uint32_t ReadBigEndian(const std::uint8_t* bytes, int count) {
  std::uint32_t value = 0;
  for (int i = 0; i < count; ++i) value = value << 8 | bytes[i];
  return value;
}

// The first digit takes what is left, which may be more than a digit.
void WriteBase34(std::uint32_t value, char* text, int count) {
  for (int i = count - 1; i > 0; --i, value /= kBase34) text[i] = kBase34Digits[value % kBase34];
  text[0] = value < kBase34 ? kBase34Digits[value] : '?';
}

// Weights 3 and 1 alternate from the character before the last one.
bool SerialChecks(const char* text) {
  int sum = 0;
  int weight = 3;
  for (int i = kSerialCharacters - 2; i >= 0; --i, weight = 4 - weight) {
    const char* digit = std::strchr(kBase34Digits, text[i]);
    if (!digit) return false;
    sum += weight * static_cast<int>(digit - kBase34Digits);
  }
  return text[kSerialCharacters - 1] == kBase34Digits[(kBase34 - sum % kBase34) % kBase34];
}

}  // namespace

int NewAtoi(const char* text) {
  const bool negative = *text == '-';
  while (*text == '+' || *text == '-') ++text;
  int base = 10;
  if (text[0] == '0' && (text[1] == 'x' || text[1] == 'X')) {
    base = 16;
    text += 2;
  }
  std::uint32_t value = 0;
  for (int digit; (digit = DigitValue(*text)) != kNoDigit && digit < base; ++text) value = value * base + digit;
  return static_cast<int>(negative ? -value : value);
}

int Base34SNString(const std::uint8_t* serial, char* text, std::size_t textSize) {
  std::memset(text, 0, textSize);
  if (textSize < kSerialTextSize) return 0;
  WriteBase34(ReadBigEndian(serial, 4), text, 6);
  WriteBase34(ReadBigEndian(serial + 4, 3), text + 6, 5);
  WriteBase34(ReadBigEndian(serial + 7, 4), text + 11, 6);
  return SerialChecks(text);
}
