/*
 * Starts a thread that names itself, lowers its priority if asked, and runs tasks until its queue
 * is closed and empty.
 */
#include "standins/hostrt/WorkQueue.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

namespace hostrt {
namespace {

constexpr int kBackgroundNice = 10;
constexpr std::size_t kThreadNameLength = 15;  // of Linux

void describeThread(const std::string& name, WorkQueue::Priority priority) {
  pthread_setname_np(pthread_self(), name.substr(0, kThreadNameLength).c_str());
  if (priority == WorkQueue::Priority::background) setpriority(PRIO_PROCESS, gettid(), kBackgroundNice);
}

}  // namespace

WorkQueue::WorkQueue(std::string name, Priority priority) : tasks_(std::make_shared<TaskQueue>()) {
  // The thread shares the task queue and never touches this object, which may be gone before the
  // last task runs.
  startThread([tasks = tasks_, name = std::move(name), priority] {
    describeThread(name, priority);
    while (const TaskQueue::Task task = tasks->take(kForever)) task();
  });
}

}  // namespace hostrt
