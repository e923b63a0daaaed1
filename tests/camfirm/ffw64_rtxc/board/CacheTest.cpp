/*
 * Checks which 64-byte lines ForEachCacheLine visits: two bytes at 0x103f touch both 0x1000 and
 * 0x1040, and a length of zero touches none, even from an unaligned address.
 */
#include "camfirm/ffw64_rtxc/board/Cache.h"

#include <gtest/gtest.h>

#include <vector>

TEST(CacheTest, RangesCoverTheLinesThatTheyTouch) {
  struct Case {
    std::uintptr_t address;
    std::uint64_t length;
    std::vector<std::uintptr_t> lines;
  };
  for (const Case& c : {Case{0x1001, 0x40, {0x1000, 0x1040}}, Case{0x1000, 0x40, {0x1000}}, Case{0x103f, 1, {0x1000}},
                        Case{0x103f, 2, {0x1000, 0x1040}}, Case{0x1001, 0, {}}}) {
    std::vector<std::uintptr_t> lines;
    ForEachCacheLine(c.address, c.length, [&](std::uintptr_t line) { lines.push_back(line); });
    EXPECT_EQ(lines, c.lines) << c.address << " " << c.length;
  }
}
