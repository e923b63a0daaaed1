#pragma once

#include <memory>
#include <string>

#include "standins/hostrt/TaskQueue.h"

namespace hostrt {

// Runs tasks one after another on a thread of its own. What was posted still runs when the queue has gone, so that a
// task may hold the last reference to the queue's owner.
class WorkQueue {
 public:
  enum class Priority { background, userInteractive };

  WorkQueue(std::string name, Priority priority);
  ~WorkQueue() { tasks_->close(); }
  WorkQueue(const WorkQueue&) = delete;
  WorkQueue& operator=(const WorkQueue&) = delete;

  void post(TaskQueue::Task task, double delaySeconds = 0) { tasks_->post(std::move(task), after(delaySeconds)); }

 private:
  std::shared_ptr<TaskQueue> tasks_;
};

}  // namespace hostrt
