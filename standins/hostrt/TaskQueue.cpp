/*
 * Hands over tasks by due time: post and close change the state under the mutex, then signal, so
 * that a waiting take looks again.
 */
#include "standins/hostrt/TaskQueue.h"

#include <algorithm>

namespace hostrt {

void TaskQueue::post(Task task, Time when) {
  {
    const std::lock_guard lock(mutex_);
    tasks_.emplace(when, std::move(task));
  }
  changed_.signal();
}

void TaskQueue::close() {
  {
    const std::lock_guard lock(mutex_);
    closed_ = true;
  }
  changed_.signal();
}

TaskQueue::Task TaskQueue::take(Time until) {
  while (now() < until) {
    Time next = until;
    {
      const std::lock_guard lock(mutex_);
      // Closing ends the wait only once nothing is left, so delayed tasks still come.
      if (tasks_.empty() && closed_) return {};
      if (!tasks_.empty()) next = std::min(until, tasks_.begin()->first);
      if (next <= now()) return std::move(tasks_.extract(tasks_.begin()).mapped());
    }
    changed_.wait(next);
  }
  return {};
}

}  // namespace hostrt
