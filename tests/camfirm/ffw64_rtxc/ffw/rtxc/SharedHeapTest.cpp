/*
 * Checks the allocator of the shared window: the first block starts 64 bytes in, a freed block is
 * used again, and a request for kSharedSize bytes yields null.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/SharedHeap.h"

#include <gtest/gtest.h>

#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "tests/camfirm/NativeHeap.h"

#ifndef SANITIZED  // the sanitizer has its own use for these addresses
TEST(SharedHeapTest, AllocatesInTheWindow) {
  machine::Memory memory;
  memory.map(kSharedBase, 0x1'0000);
  sm_init();
  void* first = sm_malloc(100);
  EXPECT_EQ(reinterpret_cast<std::uint64_t>(first), kSharedBase + 64);
  sm_free(first);
  EXPECT_EQ(sm_malloc(1000), first);
  EXPECT_EQ(sm_malloc(kSharedSize), nullptr);
}
#endif
