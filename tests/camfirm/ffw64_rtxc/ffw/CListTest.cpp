/*
 * Runs 10,000 random operations on a list and on a deque that serves as its model, and compares
 * the results.
 */
#include "camfirm/ffw64_rtxc/ffw/CList.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

namespace {

TEST(CListTest, KeepsItsOrderWhateverIsTakenOut) {
  constexpr std::uint64_t kCapacity = 5;
  CList list(kCapacity);
  std::deque<std::uint64_t> model;
  std::minstd_rand random;
  // Values start at 1 because 0 is the list's answer for an empty place.
  for (std::uint64_t value = 1; value <= 10'000; ++value) {
    // Gives 0 to 5, and 5 lies outside even a full list. The generator keeps its default seed, so
    // a failure repeats.
    const std::uint64_t index = random() % (kCapacity + 1);
    const std::uint64_t there = index < model.size() ? model[index] : 0;
    EXPECT_EQ(list.PeekByIndex(index), there);
    if (random() % 2) {
      const bool full = model.size() == kCapacity;
      EXPECT_EQ(list.Put(value), full ? ~0 : 0);
      if (!full) model.push_back(value);
    } else if (index == 0) {
      EXPECT_EQ(list.Get(), there);
      if (there) model.pop_front();
    } else {
      EXPECT_EQ(list.RemoveByIndex(index), there);
      if (there) model.erase(model.begin() + index);
    }
    ASSERT_EQ(list.Count(), model.size());
  }
  list.Flush();
  EXPECT_EQ(list.Count(), 0u);
}

}  // namespace
