#include "sensfirm/kernel/MVK_hash.h"

#include <gtest/gtest.h>

namespace {

TEST(HashTest, KeepsKeysOfOneBucketApart) {
  static MVK_hash_node* buckets[3];  // entries are never freed
  MVK_hash_table table{3, [](std::uint64_t key) { return key; }, buckets};
  for (const std::uint64_t key : {1, 4, 7, 4}) EXPECT_EQ(MVK_hash_set(&table, key, 10 * key), MVK_ST_OK);
  EXPECT_EQ(MVK_hash_set(&table, 1, 11), MVK_ST_OK);
  std::uint64_t value = 0;
  EXPECT_EQ(MVK_hash_get(&table, 1, &value), MVK_ST_OK);
  EXPECT_EQ(value, 11u);
  EXPECT_EQ(MVK_hash_get(&table, 7, &value), MVK_ST_OK);
  EXPECT_EQ(value, 70u);
  EXPECT_EQ(MVK_hash_get(&table, 10, &value), MVK_ST_NOT_FOUND);
}

}  // namespace
