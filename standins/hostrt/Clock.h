#pragma once

#include <chrono>
#include <functional>

namespace hostrt {

// The time of host and plug-ins. It stands still while any thread works; once all of them wait, it jumps to the next
// moment that one waits for. So a run takes no longer than its work, and gives the same result on a busy machine.
// Only the process's first thread and those of startThread may wait.
using Time = std::chrono::nanoseconds;  // since the process began

inline constexpr Time kForever = Time::max();

Time now();
Time after(double seconds);  // from now
void sleep(double seconds);

void startThread(std::function<void()> body);

class Semaphore {
 public:
  void signal();
  bool wait(Time until = kForever);  // false: that time came first

 private:
  unsigned count_ = 0;
};

}  // namespace hostrt
