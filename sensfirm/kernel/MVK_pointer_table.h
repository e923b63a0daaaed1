#pragma once

#include <cstdint>

// A heap array of pointers that grows when it is full. Its user keeps other threads out; interrupt handlers may read.
struct _mvk_pointer_table {
  void** entries = nullptr;
  std::uint32_t capacity = 0;

  std::uint32_t find(const void* pointer) const;  // its index, or the capacity
  bool add(void* pointer, std::uint32_t* index);  // false when memory is short
};
