/*
 * Turns the words after a script command into names, values and sized numbers. Every reader goes
 * through `word`, which moves on by one, so the order of the calls is the order of the words.
 * `items` uses up the rest of the line, either as widths and keywords or as expressions, and
 * `pack` lays the result out as bytes.
 */
#include "standins/script/Arguments.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <charconv>

namespace script {

// How numbers are stored.
struct Arguments::Format {
  std::string_view name;
  unsigned bytes;
  bool floating = false;
};

namespace {

constexpr std::uint64_t kMostZeros = 1 << 20;

// Negative numbers fit when their sign does.
bool fits(std::uint64_t value, unsigned bytes) {
  // Returns early because a shift by 64 bits is undefined.
  if (bytes == 8) return true;
  // For one byte, 200 passes because nothing is left above 8 bits. -1 passes because shifting it
  // by 7 still gives -1, whereas -129 gives -2 and is refused.
  const auto above = static_cast<std::int64_t>(value) >> (8 * bytes - 1);
  return value >> (8 * bytes) == 0 || above == -1;
}

void addHexadecimal(std::vector<Item>& items, std::string digits) {
  std::erase(digits, ' ');
  for (std::size_t i = 0; i < digits.size(); i += 2) {
    std::uint8_t byte = 0;
    const char* const end = digits.data() + i + 2;
    // `from_chars` stops at the first unfit character, so "1g" ends one short of `end`. An odd
    // digit at the end is caught before it's read.
    if (i + 1 == digits.size() || std::from_chars(end - 2, end, byte, 16).ptr != end)
      throw Error("\"" + digits + "\" is not made of pairs of hexadecimal digits");
    items.push_back({byte, 1});
  }
}

}  // namespace

// The least significant byte comes first: 0x1234 in 2 bytes becomes 34 12.
std::vector<std::uint8_t> pack(const std::vector<Item>& items) {
  std::vector<std::uint8_t> bytes;
  for (const Item& item : items)
    for (unsigned i = 0; i < item.bytes; ++i) bytes.push_back(item.value >> (8 * i));
  return bytes;
}

const std::string& Arguments::word() {
  if (empty()) throw Error("a word is missing");
  return words_[next_++];
}

const std::string& Arguments::name() {
  const std::string& name = word();
  const bool usable = std::ranges::all_of(name, [](char c) { return std::isalnum(c) || c == '_'; });
  if (!usable || std::isdigit(name.front())) throw Error("'" + name + "' cannot be a name");
  return name;
}

std::vector<Item> Arguments::items() {
  std::vector<Item> items;
  // A width holds until the next one: `1 u8 2 3` makes items of 4, 1 and 1 bytes.
  Format format{"u32", 4};
  while (!empty()) addItems(items, format);
  return items;
}

void Arguments::addItems(std::vector<Item>& items, Format& format) {
  static constexpr Format kFormats[] = {{"u8", 1},  {"u16", 2},       {"u32", 4},
                                        {"u64", 8}, {"f32", 4, true}, {"f64", 8, true}};
  const std::string& first = word();
  if (const auto found = std::ranges::find(kFormats, first, &Format::name); found != std::end(kFormats)) {
    format = *found;
    return;
  }
  if (first == "hex") return addHexadecimal(items, text());
  if (first == "zeros") {
    const std::uint64_t count = number();
    // Checked before the insertion, so that a mistyped count can't use up the memory.
    if (count > kMostZeros) throw Error("too many zeros");
    items.insert(items.end(), count, {0, 1});
    return;
  }
  const Value value = parseExpression(first, scope_)();
  if (const auto* characters = std::get_if<std::string>(&value)) {
    for (const char c : *characters) items.push_back({static_cast<std::uint8_t>(c), 1});
    return;
  }
  const unsigned width = format.bytes;
  if (format.floating) {
    const double real = script::real(value);
    items.push_back(
        {width == 4 ? std::bit_cast<std::uint32_t>(static_cast<float>(real)) : std::bit_cast<std::uint64_t>(real),
         width});
    return;
  }
  if (!fits(script::number(value), width))
    throw Error(show(value) + " needs more than " + std::to_string(width) + " bytes");
  items.push_back({script::number(value), width});
}

}  // namespace script
