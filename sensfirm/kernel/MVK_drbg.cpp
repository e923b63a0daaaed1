/*
 * Stretches entropy into output with a key and a value that HMAC keeps renewing. Instantiating
 * sets both to fixed bytes and mixes the entropy in, reseeding mixes in more, and generating
 * chains the value through HMAC and copies it out. instantiate() must succeed before the others,
 * which call through the digest it sets. A refused length leaves the state as it was.
 */
#include "sensfirm/kernel/MVK_drbg.h"

#include <algorithm>

namespace {

constexpr std::size_t kMaxBytes = 65536;  // of every input and of a request
constexpr std::size_t kMinEntropyBytes = MVK_digest::kBytes / 2;

bool is_entropy(MVK_bytes bytes) { return bytes.size() >= kMinEntropyBytes && bytes.size() <= kMaxBytes; }

}  // namespace

int MVK_drbg::instantiate(const MVK_digest& digest, MVK_bytes entropy, MVK_bytes nonce, MVK_bytes personalisation) {
  if (!is_entropy(entropy) || nonce.size() > kMaxBytes || personalisation.size() > kMaxBytes) return kBadLength;
  digest_ = &digest;
  key_.fill(0);
  value_.fill(1);
  update(entropy, nonce, personalisation);
  return 0;
}

int MVK_drbg::reseed(MVK_bytes entropy, MVK_bytes additional) {
  if (!is_entropy(entropy) || additional.size() > kMaxBytes) return kBadLength;
  update(entropy, additional);
  return 0;
}

int MVK_drbg::generate(std::span<std::uint8_t> out, MVK_bytes additional) {
  if (out.size() > kMaxBytes || additional.size() > kMaxBytes) return kBadLength;
  if (!additional.empty()) update(additional);
  while (!out.empty()) {
    const MVK_bytes parts[] = {value_};
    const MVK_digest::Value next = MVK_hmac(*digest_, key_, parts);
    // Under the same key a repeated block would repeat for ever. Wiping drops the digest too, so
    // instantiate() has to come again; `out` may be partly filled by then.
    if (next == value_) {
      *this = {};
      return kStuck;
    }
    value_ = next;
    const std::size_t count = std::min(out.size(), value_.size());
    std::copy_n(value_.begin(), count, out.begin());
    out = out.subspan(count);
  }
  // Runs without input too, so that the state left behind no longer yields the bytes just given
  // out.
  update(additional);
  return 0;
}

void MVK_drbg::update(MVK_bytes first, MVK_bytes second, MVK_bytes third) {
  const bool has_input = !first.empty() || !second.empty() || !third.empty();
  for (const std::uint8_t round : {0, 1}) {
    // Without input, only the round marked 0 is run.
    if (round && !has_input) return;
    const MVK_bytes with_input[] = {value_, {&round, 1}, first, second, third};
    key_ = MVK_hmac(*digest_, key_, with_input);
    const MVK_bytes alone[] = {value_};
    value_ = MVK_hmac(*digest_, key_, alone);
  }
}
