/*
 * Builds a block of tagged default values at compile time and looks values up in it at run time.
 * The table of parameters is laid out record by record into _mvk_patchbay, and MVK_patchbay_read
 * walks the same layout from the front until the tag matches. A new or resized parameter changes
 * the total, which must equal MVK_PATCHBAY_BYTES.
 */
#include "sensfirm/kernel/MVK_patchbay.h"

#include <algorithm>
#include <cstring>

namespace {

struct Parameter {
  const char* tag;
  std::uint32_t length;
  std::uint64_t value;  // longer ones go on with zeros
};

constexpr Parameter kParameters[] = {
    {"STKG", 8, 0xaff},      {"ri2c", 4, 0},          {"poLP", 4, 0}, {"EC0p", 8, 0},        {"nCal", 1, 1},
    {"aclH", 4, 0},          {"dJUD", 1, 0},          {"napE", 4, 1}, {"bbOn", 4, 0},        {"aALT", 4, 0},
    {"k2LP", 4, 0},          {"k2PI", 4, 0},          {"bFST", 4, 0}, {"kIOD", 4, 0},        {"pETr", 4, 0},
    {"pARC", 1, 0},          {"si2c", 4, 0},          {"ltup", 4, 0}, {"XWQt", 4, 0},        {"adbg", 4, 0},
    {"SOC_", 4, 0xffffffff}, {"SOCR", 4, 0xffffffff}, {"CpAd", 8, 0}, {"WrAd", 8, 0},        {"IGNT", 1, 0},
    {"DSRL", 1, 0},          {"DSVS", 8, 0},          {"DSCL", 8, 0}, {"MVSZ", 4, 0x144000}, {"v8Fq", 4, 0},
    {"PTPB", 8, 0},          {"PTPS", 8, 0},          {"PTVB", 8, 0}, {"T1Ps", 8, 0},        {"GptB", 8, 0},
    {"GptS", 8, 0x4000},     {"PplB", 8, 0},          {"DSZS", 8, 0}, {"DSZL", 8, 0},        {"McRA", 4, 0x4000},
    {"PRNG", 32, 0},         {"ECID", 8, 0},          {"NONC", 8, 0},
};

struct Head {
  std::uint32_t tag;
  std::uint32_t length;
};

// Lowest byte first: 0x144000 in 4 bytes becomes 00 40 14 00. From the ninth byte on it writes
// zeros, since a shift by 64 or more bits is undefined.
constexpr void put(std::uint8_t*& out, std::uint64_t number, std::size_t bytes) {
  for (std::size_t i = 0; i < bytes; ++i) *out++ = i < sizeof number ? number >> (8 * i) : 0;
}

constexpr std::size_t total_bytes() {
  std::size_t bytes = 0;
  for (const Parameter& parameter : kParameters) bytes += sizeof(Head) + parameter.length;
  return bytes;
}
static_assert(total_bytes() == MVK_PATCHBAY_BYTES);

constexpr std::array<std::uint8_t, MVK_PATCHBAY_BYTES> defaults() {
  std::array<std::uint8_t, MVK_PATCHBAY_BYTES> block{};
  std::uint8_t* out = block.data();
  for (const Parameter& parameter : kParameters) {
    put(out, MVK_tag(parameter.tag), sizeof(Head::tag));
    put(out, parameter.length, sizeof(Head::length));
    put(out, parameter.value, parameter.length);
  }
  return block;
}

}  // namespace

// Initialised at compile time, so no constructor runs at the start and undoes what the loader has
// written.
[[gnu::section(".mvk.patchbay")]] constinit std::array<std::uint8_t, MVK_PATCHBAY_BYTES> _mvk_patchbay = defaults();

void MVK_patchbay_read(MVK_patchbay_tag tag, void* value, std::size_t size) {
  const std::uint8_t* next = _mvk_patchbay.data();
  const std::uint8_t* const end = next + _mvk_patchbay.size();
  while (end - next >= static_cast<std::ptrdiff_t>(sizeof(Head))) {
    Head head;
    // Copied because records aren't aligned: the first five take 16, 12, 12, 16 and 9 bytes, so
    // the sixth begins at offset 65.
    std::memcpy(&head, next, sizeof head);
    next += sizeof head;
    // A length that runs past the block is cut to what is left, which also ends the walk. An
    // unknown tag leaves the value untouched.
    const std::size_t length = std::min<std::size_t>(head.length, end - next);
    if (head.tag == tag.value) {
      std::memcpy(value, next, std::min(length, size));
      return;
    }
    next += length;
  }
}
