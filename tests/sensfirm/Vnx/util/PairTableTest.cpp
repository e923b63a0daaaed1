/*
 * Looks up pairs by key, from above and from below, and by value, in a table whose keys fall while
 * its values rise.
 */
#include "sensfirm/Vnx/util/PairTable.h"

#include <gtest/gtest.h>

namespace {

constexpr TablePair kIntervals[] = {{20000, 6}, {10000, 7}, {5000, 8}, {2500, 9}, {1250, 10}};

TEST(PairTableTest, FindsTheFirstThatFitsOrTheLast) {
  // The first match in table order wins, not the nearest: for 3000, ceil gives 20000 and not 5000.
  // If nothing fits, the last pair is given, as floor does for 1000, and floor then returns false.
  struct {
    std::uint32_t wanted, ceil, floor;
    bool found;
  } const cases[] = {{3000, 20000, 2500, true}, {1000, 20000, 1250, false}, {30000, 1250, 20000, true}};
  for (const auto& c : cases) {
    TablePair pair;
    table_lookup_ceil(kIntervals, c.wanted, &pair);
    EXPECT_EQ(pair.key, c.ceil) << c.wanted;
    EXPECT_EQ(table_lookup_floor(kIntervals, c.wanted, &pair), c.found) << c.wanted;
    EXPECT_EQ(pair.key, c.floor) << c.wanted;
  }
}

TEST(PairTableTest, FindsByCode) {
  TablePair pair{1, 2};
  EXPECT_FALSE(table_lookup_by_value(kIntervals, 11, &pair));
  // Unlike the lookups by key, a failed lookup by value leaves the pair alone.
  EXPECT_EQ(pair.key, 1u);
  EXPECT_TRUE(table_lookup_by_value(kIntervals, 9, &pair));
  EXPECT_EQ(pair.key, 2500u);
}

}  // namespace
