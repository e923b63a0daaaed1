#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "standins/hostrt/Clock.h"

namespace hostrt {

// Tasks in the order of their times, which any thread posts and one thread takes.
class TaskQueue {
 public:
  using Task = std::function<void()>;

  void post(Task task, Time when = now());
  void close();           // the taker gets what is left, then null
  Task take(Time until);  // waits for a task to be due; null: `until` came first

 private:
  std::mutex mutex_;
  std::multimap<Time, Task> tasks_;
  bool closed_ = false;
  Semaphore changed_;
};

}  // namespace hostrt
