#include "sensfirm/kernel/drivers/MVK_prng.h"

#include "sensfirm/kernel/MVK_patchbay.h"

namespace {

constexpr std::size_t kSeedBytes = 32;
constexpr std::uint32_t kNotBlocking = 2;  // a flag of requests

using Seed = std::array<std::uint8_t, kSeedBytes>;

MVK_prng_device* prng(MVK_device* device) { return static_cast<MVK_prng_device*>(device); }

MVK_bytes bytes_of(const void* data, std::size_t size) { return {static_cast<const std::uint8_t*>(data), size}; }

MVK_status instantiate(MVK_prng_device* self) {
  self->lock.word = 0;
  const auto loaded = MVK_patchbay_get<Seed>("PRNG");
  MVK_prng_seed seed{loaded.data(), loaded.size(), MVK_patchbay_get<std::uint64_t>("NONC"),
                     MVK_patchbay_get<std::uint64_t>("ECID")};
  if (self->seed) seed = *self->seed;
  if (!seed.entropy || seed.entropy_bytes < kSeedBytes)
    MVK_panic("PRNG !setup seed=%p, seed_len=%zu < %zu", seed.entropy, seed.entropy_bytes, kSeedBytes);
  if (!seed.personalisation || !self->digest)
    MVK_panic("PRNG !patchbay ecid=%llx di=%p", static_cast<unsigned long long>(seed.personalisation),
              static_cast<const void*>(self->digest));
  const int status = self->generator.instantiate(*self->digest, bytes_of(seed.entropy, kSeedBytes),
                                                 bytes_of(&seed.nonce, sizeof seed.nonce),
                                                 bytes_of(&seed.personalisation, sizeof seed.personalisation));
  MVK_assert(status == 0, "status == 0", "dev_prng", 127);
  return MVK_ST_OK;
}

MVK_status control(MVK_device* self, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
    case MVK_DEV_RESET:
      return instantiate(prng(self));
    case MVK_PRNG_LOCK:
      return MVK_lock_acquire(&prng(self)->lock);
    case MVK_PRNG_UNLOCK:
      return MVK_lock_release(&prng(self)->lock);
    default:
      return MVK_dev_default_control(self, function, argument, out);
  }
}

MVK_status generate(MVK_device* self, std::uint32_t flags, void* destination, std::size_t* length) {
  if (!(flags & MVK_PRNG_GENERATE)) return flags & kNotBlocking ? MVK_ST_NOT_SUPPORTED : MVK_ST_BAD_ARGUMENT;
  const MVK_lock_guard guard(&prng(self)->lock);
  if (prng(self)->generator.generate({static_cast<std::uint8_t*>(destination), *length})) MVK_panic("prng reseed");
  return MVK_ST_OK;
}

MVK_status reseed(MVK_device* self, std::size_t entropy_length, const void* entropy, std::size_t additional_length,
                  const void* additional) {
  const int status =
      prng(self)->generator.reseed(bytes_of(entropy, entropy_length), bytes_of(additional, additional_length));
  return status ? MVK_ST_FAILED : MVK_ST_OK;
}

MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_METHOD(MVK_DEV_TRANSFER, generate),
                              MVK_unimplemented, MVK_METHOD(MVK_PRNG_RESEED, reseed)};

}  // namespace

MVK_prng_device _mvk_prng{{methods, 0, 0, 0}, nullptr, nullptr, {}, {}};
