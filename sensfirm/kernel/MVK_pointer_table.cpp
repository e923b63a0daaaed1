/*
 * Finds pointers by linear search and fills the first null entry, growing the array when there is
 * none.
 */
#include "sensfirm/kernel/MVK_pointer_table.h"

#include <algorithm>
#include <utility>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_interrupt.h"

namespace {
constexpr std::uint32_t kGrowth = 8;
}

std::uint32_t _mvk_pointer_table::find(const void* pointer) const {
  return std::find(entries, entries + capacity, pointer) - entries;
}

bool _mvk_pointer_table::add(void* pointer, std::uint32_t* index) {
  *index = find(nullptr);
  if (*index == capacity) {
    auto** larger = static_cast<void**>(MVK_calloc(capacity + kGrowth, sizeof(void*)));
    if (!larger) return false;
    std::copy_n(entries, capacity, larger);
    {
      // Array and capacity change together for interrupt handlers, and the old array is freed only
      // afterwards. The index stays right: with 8 full entries it is 8, the first new one.
      const MVK_interrupt_guard masked;
      std::swap(entries, larger);
      capacity += kGrowth;
    }
    MVK_free(larger);
  }
  entries[*index] = pointer;
  return true;
}
