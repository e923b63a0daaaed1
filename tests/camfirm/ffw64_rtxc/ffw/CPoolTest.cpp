#include "camfirm/ffw64_rtxc/ffw/CPool.h"

#include <gtest/gtest.h>

namespace {

TEST(CPoolTest, HandsOutAlignedBlocksOnce) {
  CPool pool(3, 10, 8);
  char* blocks[3];
  for (char*& block : blocks) block = static_cast<char*>(pool.Get());
  EXPECT_EQ(pool.Get(), nullptr);
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(blocks[0]) % 8, 0u);
  EXPECT_EQ(blocks[1] - blocks[0], 16);
  EXPECT_EQ(blocks[2] - blocks[1], 16);

  EXPECT_EQ(pool.Return(blocks[1]), 0);
  EXPECT_EQ(pool.Get(), blocks[1]);
  for (char* block : blocks) EXPECT_EQ(pool.Return(block), 0);
  EXPECT_EQ(pool.Return(blocks[0]), ~0);
}

}  // namespace
