#include "standins/machine/SharedMemory.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

TEST(SharedMemoryTest, GivesWhatWasFreedAgainAsIfItWereNew) {
  constexpr std::uint32_t kBase = 0x1000'0000;
  constexpr std::uint32_t kPage = 0x1000;
  machine::Machine machine;
  machine::SharedMemory memory(machine, kBase, 4 * kPage);

  const std::uint32_t first = memory.allocate(kPage, kPage);
  const std::uint32_t second = memory.allocate(100);
  EXPECT_EQ(first, kBase);
  EXPECT_EQ(memory.sizeOf(second), 100u);
  std::fill_n(memory.at(first, kPage), kPage, 0xa5);
  memory.free(first);
  EXPECT_EQ(memory.sizeOf(first), 0u);

  EXPECT_EQ(memory.allocate(kPage + 1, kPage), kBase + 2 * kPage) << "too large for the gap";
  const std::uint32_t again = memory.allocate(kPage);
  EXPECT_EQ(again, first);
  const std::uint8_t* bytes = memory.at(again, kPage);
  EXPECT_EQ(std::count(bytes, bytes + kPage, 0), kPage);
  EXPECT_EQ(memory.allocate(kPage, kPage), 0u) << "no page is left";
}

}  // namespace
