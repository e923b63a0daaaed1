/*
 * Finds the parameter block in a firmware image and overwrites the values in place. The block is a
 * run of tagged records that is searched from its start for each tag, so nothing is cached between
 * calls. Both constructors fill in the same three parameters, and a block that lacks one of them
 * makes construction throw. The span points into memory that the loader does not own, which has to
 * outlive it.
 */
#include "standins/senshost/Loader.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <stdexcept>
#include <string>

namespace senshost {
namespace {

constexpr std::uint64_t kImage = 0x100'0000;
constexpr std::uint64_t kParameters = kImage + 0x224;  // offset in the image and size of the block
constexpr std::size_t kTagBytes = 4;
constexpr std::size_t kHeaderBytes = kTagBytes + sizeof(std::uint32_t);

std::span<std::uint8_t> find(const machine::Memory& memory) {
  std::uint32_t offsetAndSize[2];
  std::memcpy(offsetAndSize, memory.at(kParameters, sizeof offsetAndSize), sizeof offsetAndSize);
  const auto [offset, size] = offsetAndSize;
  std::uint8_t* parameters = memory.at(kImage + offset, size);
  // The size has to be checked too, since an empty block would only fail later, with a message
  // about a missing tag.
  if (!size || !parameters) throw std::runtime_error("this is no image of the sensor firmware");
  return {parameters, size};
}

}  // namespace

Loader::Loader(std::span<std::uint8_t> parameters) : parameters_(parameters) {
  set("ECID", 0x1234'5678);
  const std::span<std::uint8_t> seed = valueOf("PRNG");
  // The seed is 1, 2, 3 and so on for its whole length, so every start gets the same one.
  std::iota(seed.begin(), seed.end(), 1);
  set("NONC", 0x9abc'def0);
}

Loader::Loader(const machine::Memory& memory) : Loader(find(memory)) {}

void Loader::set(std::string_view tag, std::uint64_t value) {
  const std::span<std::uint8_t> bytes = valueOf(tag);
  // The record's length decides how much is written. On a little-endian host a two-byte record
  // given 0x12345678 gets 78 56, and a record longer than eight bytes keeps the rest as it was.
  std::memcpy(bytes.data(), &value, std::min(bytes.size(), sizeof value));
}

// Records are a tag, whose characters stand in reverse, a length and the value.
std::span<std::uint8_t> Loader::valueOf(std::string_view tag) {
  // "ECID" is looked for as the bytes "DICE".
  const std::string reversed(tag.rbegin(), tag.rend());
  std::span<std::uint8_t> rest = parameters_;
  while (rest.size() >= kHeaderBytes) {
    const std::string_view found(reinterpret_cast<const char*>(rest.data()), kTagBytes);
    std::uint32_t length;
    std::memcpy(&length, &rest[kTagBytes], sizeof length);
    rest = rest.subspan(kHeaderBytes);
    // A length that runs past the block ends the search, and the tag then counts as unknown.
    if (length > rest.size()) break;
    if (found == reversed) return rest.first(length);
    rest = rest.subspan(length);
  }
  throw std::runtime_error("the firmware has no parameter " + std::string(tag));
}

}  // namespace senshost
