#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// A table from numbers to numbers. Threads enter them, interrupt handlers may read; entries are never removed.
struct MVK_hash_node {
  std::uint64_t key;
  std::uint64_t value;
  MVK_hash_node* next;
};
struct MVK_hash_table {
  std::uint32_t bucket_count;
  std::uint64_t (*hash)(std::uint64_t key);
  MVK_hash_node** buckets;
};

MVK_status MVK_hash_set(MVK_hash_table* table, std::uint64_t key, std::uint64_t value);
MVK_status MVK_hash_get(const MVK_hash_table* table, std::uint64_t key, std::uint64_t* value);
