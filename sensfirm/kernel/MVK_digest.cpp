/*
 * Hashes text that arrives in pieces, and builds a keyed hash from two such passes. The hasher
 * gathers bytes in a block and gives each full block to the digest's compress function; one
 * running byte count yields both the place in the block and the final length. Finishing sends the
 * padding down the same path, which uses the hasher up.
 */
#include "sensfirm/kernel/MVK_digest.h"

#include <algorithm>

namespace {

template <typename Number>
void store_big_endian(std::uint8_t* bytes, Number value) {
  for (std::size_t i = sizeof value; i--; value >>= 8) bytes[i] = static_cast<std::uint8_t>(value);
}

}  // namespace

void MVK_hasher::add(MVK_bytes bytes) {
  while (!bytes.empty()) {
    const std::size_t used = length_ % block_.size();
    const std::size_t count = std::min(bytes.size(), block_.size() - used);
    std::copy_n(bytes.begin(), count, block_.begin() + used);
    length_ += count;
    bytes = bytes.subspan(count);
    if (used + count == block_.size()) digest_.compress(state_, block_.data());
  }
}

// Behind the text come a bit, zeros up to the end of a block, and the length of the text in bits.
MVK_digest::Value MVK_hasher::finish() {
  constexpr std::size_t kLengthBytes = 8;
  constexpr std::array<std::uint8_t, MVK_digest::kBlockBytes> kPadding{0x80};
  std::uint8_t length[kLengthBytes];
  // Taken before the padding goes in, because add() counts padding too.
  store_big_endian(length, length_ * 8);
  // From 1 to 64 bytes, so there is room for the 0x80: 3 bytes of text take 53 (3 + 53 + 8 = 64),
  // 56 bytes take 64 (56 + 64 + 8 = 128).
  const std::size_t to_fill = block_.size() - (length_ + kLengthBytes) % block_.size();
  add(MVK_bytes(kPadding).first(to_fill));
  add(length);

  MVK_digest::Value value;
  for (std::size_t i = 0; i < state_.size(); ++i) store_big_endian(&value[4 * i], state_[i]);
  return value;
}

MVK_digest::Value MVK_hmac(const MVK_digest& digest, MVK_bytes key, std::span<const MVK_bytes> parts) {
  // Zeros fill up a key that is shorter than a block.
  std::array<std::uint8_t, MVK_digest::kBlockBytes> pad{};
  std::ranges::copy(key, pad.begin());
  const auto flip = [&](std::uint8_t mask) {
    for (std::uint8_t& byte : pad) byte ^= mask;
  };

  constexpr std::uint8_t kInner = 0x36, kOuter = 0x5c;
  flip(kInner);
  MVK_hasher inner(digest);
  inner.add(pad);
  for (const MVK_bytes part : parts) inner.add(part);

  // Removes the inner mask and applies the outer one in a single pass.
  flip(kInner ^ kOuter);
  MVK_hasher outer(digest);
  outer.add(pad);
  outer.add(inner.finish());
  return outer.finish();
}
