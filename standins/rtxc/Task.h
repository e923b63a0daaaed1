#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "standins/rtxc/Alarm.h"
#include "standins/rtxc/OrderedList.h"

namespace rtxc {

struct Resource;

enum class TaskState : std::uint32_t { kFree, kDormant, kReady, kWaiting, kSuspended };

struct Task : Link<Task> {
  static constexpr int kLeastUrgent = std::numeric_limits<int>::max();  // the boot context alone

  bool precedes(const Task& other) const {
    return priority != other.priority ? priority < other.priority : turn < other.turn;
  }
  bool awaits(SemaphoreId semaphore) const {
    const SemaphoreId* number = semaphores;
    while (number && *number && *number != semaphore) ++number;
    return number && *number;
  }

  TaskState state = TaskState::kFree;
  int ownPriority = kLeastUrgent;
  int priority = kLeastUrgent;  // its own, or that of a more urgent task which waits for a resource of this one
  std::uint64_t turn = 0;       // counts up with every start of being ready or waiting: first come, first served

  void (*entry)() = nullptr;
  void* argument = nullptr;
  std::byte* stack = nullptr;
  std::uint64_t stackBytes = 0;
  void* context = nullptr;  // the port's

  // What it waits for, if it does.
  Alarm alarm;
  const SemaphoreId* semaphores = nullptr;
  RTXCMSG* message = nullptr;  // to be acknowledged
  Resource* wanted = nullptr;
  void* queueEntry = nullptr;  // to be filled, or to be taken
  long result = 0;             // of the wait that ended last

  Resource* held = nullptr;
};

using TaskList = OrderedList<Task>;

}  // namespace rtxc
