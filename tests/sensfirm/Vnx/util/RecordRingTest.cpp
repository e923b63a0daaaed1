/*
 * Fills a ring beyond its capacity and checks which records are left, and in what order.
 */
#include "sensfirm/Vnx/util/RecordRing.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(RecordRingTest, KeepsTheNewestWhenTheOldestMayGo) {
  // Four slots hold three records, so the fourth push fails unless the oldest may go.
  int slots[4];
  RecordRing<int> ring;
  ring.init(slots);
  for (const int record : {1, 2, 3}) ASSERT_TRUE(ring.push(record, false));
  EXPECT_FALSE(ring.push(4, false));
  for (const int record : {4, 5}) EXPECT_EQ(*ring.push(record, true), record);
  EXPECT_EQ(ring.count(), 3u);

  std::vector<int> left;
  // front() may give just a part when the records wrap around the end of slots; the rest is
  // popped.
  for (const int record : ring.front()) left.push_back(record);
  ring.drop(left.size());
  while (ring.count()) left.push_back(ring.pop());
  EXPECT_EQ(left, (std::vector{3, 4, 5}));
}

}  // namespace
