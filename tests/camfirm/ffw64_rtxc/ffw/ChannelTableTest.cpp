#include "camfirm/ffw64_rtxc/ffw/ChannelTable.h"

#include <gtest/gtest.h>

#include <cstring>

#include "interproc/HostHandshake.h"
#include "standins/machine/Memory.h"

namespace {

TEST(ChannelTableTest, DescribesSevenChannelsAndTheirRings) {
  constexpr std::uint64_t kMemory = 0x100'0010;
  machine::Memory memory;
  memory.map(0x100'0000, 0x1'0000);
  std::uint64_t channels;
  EXPECT_EQ(ChannelTableSizeGet(&channels), 44864u);
  EXPECT_EQ(channels, 7u);

  const auto* table = static_cast<sChannelDescriptor*>(ChannelTableCreate(reinterpret_cast<void*>(kMemory)));
  ASSERT_EQ(reinterpret_cast<std::uint64_t>(table), 0x100'0040u);
  const struct {
    const char* name;
    std::uint32_t type, group, entries, ring;
  } expected[] = {
      {"TERMINAL", 2, 0, 512, 1792}, {"IO", 0, 1, 8, 34560},       {"DEBUG", 0, 1, 8, 35072},
      {"BUF_H2T", 0, 2, 64, 35584},  {"BUF_T2H", 1, 3, 64, 39680}, {"SHAREDMALLOC", 1, 3, 8, 43776},
      {"IO_T2H", 1, 3, 8, 44288},
  };
  for (const auto& [name, type, group, entries, ring] : expected) {
    EXPECT_STREQ(table->name, name);
    EXPECT_EQ(table->type, type) << name;
    EXPECT_EQ(table->group, group) << name;
    EXPECT_EQ(table->entries, entries) << name;
    EXPECT_EQ(table->ring, 0x100'0040u + ring) << name;
    ++table;
  }
}

}  // namespace
