#include "standins/senshost/Loader.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <string>

namespace senshost {
namespace {

constexpr std::uint64_t kImage = 0x100'0000;
constexpr std::uint64_t kParameters = kImage + 0x224;  // offset in the image and size of the block

std::span<std::uint8_t> find(const machine::Memory& memory) {
  std::uint32_t offsetAndSize[2];
  std::memcpy(offsetAndSize, memory.at(kParameters, sizeof offsetAndSize), sizeof offsetAndSize);
  const auto [offset, size] = offsetAndSize;
  return {memory.at(kImage + offset, size), size};
}

}  // namespace

Loader::Loader(std::span<std::uint8_t> parameters) : parameters_(parameters) {
  set("ECID", 0x1234'5678);
  const std::span<std::uint8_t> seed = valueOf("PRNG");
  std::iota(seed.begin(), seed.end(), 1);
  set("NONC", 0x9abc'def0);
}

Loader::Loader(const machine::Memory& memory) : Loader(find(memory)) {}

void Loader::set(std::string_view tag, std::uint64_t value) {
  const std::span<std::uint8_t> bytes = valueOf(tag);
  std::memcpy(bytes.data(), &value, std::min(bytes.size(), sizeof value));
}

// Records are a tag, whose characters stand in reverse, a length and the value.
std::span<std::uint8_t> Loader::valueOf(std::string_view tag) {
  const std::string reversed(tag.rbegin(), tag.rend());
  for (std::size_t next = 0; next < parameters_.size();) {
    std::uint32_t length;
    std::memcpy(&length, &parameters_[next + 4], sizeof length);
    if (!std::memcmp(&parameters_[next], reversed.data(), 4)) return parameters_.subspan(next + 8, length);
    next += 8 + length;
  }
  std::fprintf(stderr, "the firmware has no parameter %s\n", std::string(tag).c_str());
  std::abort();
}

}  // namespace senshost
