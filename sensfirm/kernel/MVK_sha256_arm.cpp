#pragma GCC target("+crypto")
#include <arm_neon.h>

#include "sensfirm/kernel/MVK_sha256.h"

void _mvk_sha256_compress(MVK_digest::State& state, const std::uint8_t* block) {
  const uint32x4_t old_low = vld1q_u32(&state[0]), old_high = vld1q_u32(&state[4]);
  uint32x4_t low = old_low, high = old_high;
  uint32x4_t words[4];  // of the schedule, the next four first
  for (int i = 0; i < 4; ++i) words[i] = vreinterpretq_u32_u8(vrev32q_u8(vld1q_u8(block + 16 * i)));

  for (int i = 0; i < 64; i += 4) {
    const uint32x4_t sum = vaddq_u32(words[0], vld1q_u32(&_mvk_sha256_constants[i]));
    const uint32x4_t next = vsha256su1q_u32(vsha256su0q_u32(words[0], words[1]), words[2], words[3]);
    words[0] = words[1], words[1] = words[2], words[2] = words[3], words[3] = next;
    const uint32x4_t before = low;
    low = vsha256hq_u32(low, high, sum);
    high = vsha256h2q_u32(high, before, sum);
  }
  vst1q_u32(&state[0], vaddq_u32(low, old_low));
  vst1q_u32(&state[4], vaddq_u32(high, old_high));
}
