/*
 * Checks random draws against a forecast: peek() runs the kernel's generator ahead and puts it
 * back, so the bytes of the next refill are known before they are drawn.
 */
#include "sensfirm/Vnx/util/Vnx_random.h"

#include <vector>

#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

class RandomTest : public HubTest {
 protected:
  // The generator's next request, as the pool would take it.
  static std::vector<std::uint8_t> peek() {
    const MVK_drbg kept = _mvk_prng.generator;
    std::vector<std::uint8_t> bytes(128);
    _mvk_prng.generator.generate(bytes);
    _mvk_prng.generator = kept;
    return bytes;
  }
};

TEST_F(RandomTest, DrawsComeFromAPoolThatRefills) {
  run([] {
    std::vector<std::uint8_t> next = peek();
    // Four draws of 32 bytes use up the 128 of one refill. The first byte drawn is the lowest of
    // the result.
    for (const std::size_t at : {0, 32, 64, 96}) EXPECT_EQ(Vnx_random_bytes(32) & 0xff, next[at]);
    next = peek();
    EXPECT_EQ(Vnx_random_bytes(2), next[0] + 256u * next[1]);
  });
}

TEST_F(RandomTest, SmallBoundsTakeFewBytesAndNoValueIsFavoured) {
  run([] {
    const std::vector<std::uint8_t> next = peek();
    std::size_t used = 0;
    const auto expect = [&](std::uint32_t bound, std::size_t bytes) {
      std::uint32_t value = 0;
      for (std::size_t i = 0; i < bytes; ++i) value |= std::uint32_t{next[used + i]} << 8 * i;
      used += bytes;
      EXPECT_EQ(Vnx_random_below(bound), bound ? value % bound : value) << bound;
    };
    // A bound of 255 takes one byte, but 256 already takes two. A bound of 0 means none: the four
    // bytes are returned as they are.
    expect(255, 1);
    expect(256, 2);
    expect(1 << 24, 4);
    expect(0, 4);

    int counts[3] = {};
    for (int i = 0; i < 30000; ++i) ++counts[Vnx_random_below(3)];
    // The standard deviation is about 82, so chance alone hardly ever exceeds 400.
    for (const int count : counts) EXPECT_NEAR(count, 10000, 400);
  });
}

}  // namespace
