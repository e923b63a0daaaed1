#pragma once

#include <functional>
#include <map>
#include <memory>

#include "standins/hostrt/TaskQueue.h"

namespace hostrt {

// Lets a thread serve whoever posts to it. All members but post are for that thread.
class RunLoop {
 public:
  enum class Outcome { stopped, timedOut };

  static std::shared_ptr<RunLoop> current();  // the calling thread's; null if its owner gave it none
  static void setCurrent(std::shared_ptr<RunLoop> runLoop);

  void post(TaskQueue::Task task, double delaySeconds = 0) { tasks_.post(std::move(task), after(delaySeconds)); }
  Outcome run(double seconds);
  void stop() { stopped_ = true; }

  // Called whenever a run ends.
  int addExitObserver(std::function<void()> observer);
  void removeExitObserver(int observer) { exitObservers_.erase(observer); }

 private:
  TaskQueue tasks_;
  bool stopped_ = false;
  int lastObserver_ = 0;
  std::map<int, std::function<void()>> exitObservers_;
};

}  // namespace hostrt
