#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

using MVK_bytes = std::span<const std::uint8_t>;

// A hash function over blocks of 64 bytes.
struct MVK_digest {
  static constexpr std::size_t kBytes = 32;  // of the result
  static constexpr std::size_t kBlockBytes = 64;
  using Value = std::array<std::uint8_t, kBytes>;
  using State = std::array<std::uint32_t, kBytes / 4>;

  State initial;
  void (*compress)(State& state, const std::uint8_t* block);
};
extern const MVK_digest MVK_sha256;

class MVK_hasher {
 public:
  explicit MVK_hasher(const MVK_digest& digest) : digest_(digest), state_(digest.initial) {}
  void add(MVK_bytes bytes);
  MVK_digest::Value finish();

 private:
  const MVK_digest& digest_;
  MVK_digest::State state_;
  std::array<std::uint8_t, MVK_digest::kBlockBytes> block_;
  std::uint64_t length_ = 0;
};

// A keyed hash of the parts in their order (RFC 2104). The key has at most a block's length.
MVK_digest::Value MVK_hmac(const MVK_digest& digest, MVK_bytes key, std::span<const MVK_bytes> parts);
