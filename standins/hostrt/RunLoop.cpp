/*
 * Runs posted tasks on the calling thread until one of them calls stop or the time is up, then
 * calls the exit observers; each thread has a current loop of its own.
 */
#include "standins/hostrt/RunLoop.h"

namespace hostrt {
namespace {

thread_local std::shared_ptr<RunLoop> currentRunLoop;

}  // namespace

std::shared_ptr<RunLoop> RunLoop::current() { return currentRunLoop; }

void RunLoop::setCurrent(std::shared_ptr<RunLoop> runLoop) { currentRunLoop = std::move(runLoop); }

RunLoop::Outcome RunLoop::run(double seconds) {
  const Time until = after(seconds);
  // Forgets a stop from before this run.
  stopped_ = false;
  while (!stopped_) {
    const TaskQueue::Task task = tasks_.take(until);
    if (!task) break;
    task();
  }
  for (const auto& [number, observer] : exitObservers_) observer();
  return stopped_ ? Outcome::stopped : Outcome::timedOut;
}

int RunLoop::addExitObserver(std::function<void()> observer) {
  exitObservers_.emplace(++lastObserver_, std::move(observer));
  return lastObserver_;
}

}  // namespace hostrt
