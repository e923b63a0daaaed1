/*
 * Draws random numbers from a pool of 128 bytes, refilled from the generator when too few are left
 * for a draw. The mutex covers both the refill and the draw, so no two threads get the same bytes.
 */
#include "sensfirm/Vnx/util/Vnx_random.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_mutex.h"
#include "sensfirm/kernel/drivers/MVK_prng.h"

namespace {

constexpr char kFile[] = "Vnx_random";

// One request to the generator serves many draws.
MVK_std_mutex mutex;
std::uint8_t pool[128];
// Starts as if used up, so the first draw fills the pool.
std::size_t used = sizeof pool;

void refill() {
  std::size_t length = sizeof pool;
  const MVK_status status = MVK_dev_transfer(&_mvk_prng, MVK_PRNG_GENERATE, pool, &length);
  if (status != MVK_ST_OK || length != sizeof pool) Vnx_panic_assert(kFile, 22);
  used = 0;
}

}  // namespace

std::uint32_t Vnx_random_bytes(std::size_t count) {
  const std::lock_guard guard(mutex);
  if (count > sizeof pool) Vnx_panic_assert(kFile, 26);
  if (used + count > sizeof pool) refill();
  std::uint32_t value = 0;
  std::memcpy(&value, pool + used, std::min(count, sizeof value));
  used += count;
  return value;
}

std::uint32_t Vnx_random_below(std::uint32_t bound) {
  if (!bound) return Vnx_random_bytes(4);
  std::size_t bytes = 1;
  while (bytes < 4 && bound >> 8 * bytes) ++bytes;
  // For a bound of 100 one byte is drawn and the limit is 200: each remainder then has two values,
  // and 200 to 255 are drawn again.
  const std::uint64_t limit = (std::uint64_t{1} << 8 * bytes) / bound * bound;  // above it some values would win
  for (;;) {
    const std::uint32_t value = Vnx_random_bytes(bytes);
    if (value < limit) return value % bound;
  }
}
