#pragma once

#include <cstring>
#include <type_traits>

// Zeroes a record in place. Assigning `{}` would build a temporary, and the larger records do not fit on a task's
// stack.
template <class Record>
void RecordClear(Record& record) {
  static_assert(std::is_trivially_copyable_v<Record>);
  std::memset(static_cast<void*>(&record), 0, sizeof record);
}
