#pragma once

#include "sensfirm/kernel/MVK_digest.h"

// A deterministic random bit generator: HMAC_DRBG of NIST SP 800-90A. Its results are 0 or one of the errors.
class MVK_drbg {
 public:
  static constexpr int kBadLength = -63;
  static constexpr int kStuck = -1;  // it repeated itself, and has forgotten its state

  int instantiate(const MVK_digest& digest, MVK_bytes entropy, MVK_bytes nonce, MVK_bytes personalisation);
  int reseed(MVK_bytes entropy, MVK_bytes additional);
  int generate(std::span<std::uint8_t> out, MVK_bytes additional = {});

 private:
  void update(MVK_bytes first, MVK_bytes second = {}, MVK_bytes third = {});

  const MVK_digest* digest_ = nullptr;
  MVK_digest::Value key_{};
  MVK_digest::Value value_{};
};
