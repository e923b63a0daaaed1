/*
 * Gives a list link a due tick, an order by it, and a callback.
 */
#pragma once

#include <cstdint>

#include "standins/rtxc/OrderedList.h"

namespace rtxc {

struct Alarm : Link<Alarm> {
  bool precedes(const Alarm& other) const { return due < other.due; }

  std::uint64_t due = 0;  // tick
  void (*ring)(void* owner) = nullptr;
  void* owner = nullptr;
};

}  // namespace rtxc
