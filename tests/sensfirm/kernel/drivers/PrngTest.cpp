/*
 * Checks that the random number generator repeats itself after a reset, changes when it is given
 * more entropy, and panics without a usable seed. open sets the digest and the seed before the
 * initialisation that needs them; draw takes eight bytes and checks the status.
 */
#include "sensfirm/kernel/drivers/MVK_prng.h"

#include "tests/sensfirm/KernelTest.h"

namespace {

class PrngTest : public KernelTest {
 protected:
  static constexpr std::uint8_t kEntropy[32] = {1, 2, 3};
  static constexpr MVK_prng_seed kSeed{kEntropy, sizeof kEntropy, 5, 6};

  static void open(const MVK_prng_seed& seed = kSeed) {
    _mvk_prng.digest = &MVK_sha256;
    _mvk_prng.seed = &seed;
    EXPECT_EQ(MVK_dev_control(&_mvk_prng, MVK_DEV_INIT), MVK_ST_OK);
  }

  static std::uint64_t draw(std::uint32_t flags = MVK_PRNG_GENERATE, MVK_status expected = MVK_ST_OK) {
    std::uint64_t value = 0;
    std::size_t length = sizeof value;
    EXPECT_EQ(MVK_dev_transfer(&_mvk_prng, flags, &value, &length), expected);
    return value;
  }
};

TEST_F(PrngTest, StartsAnewFromItsSeedAndTakesMore) {
  run([] {
    open();
    const std::uint64_t first = draw();
    EXPECT_NE(draw(), first);
    MVK_dev_control(&_mvk_prng, MVK_DEV_RESET);
    EXPECT_EQ(draw(), first);

    // Back at the start, the next draw would equal first again if the reseeding had no effect.
    MVK_dev_control(&_mvk_prng, MVK_DEV_RESET);
    EXPECT_EQ(MVK_dev_control(&_mvk_prng, MVK_PRNG_LOCK), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(&_mvk_prng, MVK_PRNG_RESEED, sizeof kEntropy, kEntropy, 0, nullptr), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(&_mvk_prng, MVK_PRNG_RESEED, 3, kEntropy, 0, nullptr), MVK_ST_FAILED);
    EXPECT_EQ(MVK_dev_control(&_mvk_prng, MVK_PRNG_UNLOCK), MVK_ST_OK);
    EXPECT_NE(draw(), first);

    draw(2, MVK_ST_NOT_SUPPORTED);
    draw(0, MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(PrngTest, StopsWithoutASeed) {
  // One byte short of the 32 in kSeed. The next seed is long enough, but its last field, which the
  // panic calls ecid, is 0.
  runToPanic("PRNG !setup seed=", [] { open({kEntropy, 31, 5, 6}); });
  runToPanic("PRNG !patchbay ecid=0 ", [] { open({kEntropy, 32, 5, 0}); });
  runToPanic("prng reseed", [] {
    open();
    // One byte more than 65536, asked for in a single request.
    static std::uint8_t bytes[65537];
    std::size_t length = sizeof bytes;
    MVK_dev_transfer(&_mvk_prng, MVK_PRNG_GENERATE, bytes, &length);
  });
}

}  // namespace
