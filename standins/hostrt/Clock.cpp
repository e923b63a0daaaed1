/*
 * Runs a virtual clock behind one mutex. The count of working threads drives it: a wait that
 * blocks lowers the count, and a signal, a timeout or a new thread raises it. Whoever brings it to
 * zero moves the time to the earliest deadline and wakes that waiter alone, so threads due at the
 * same moment take turns.
 */
#include "standins/hostrt/Clock.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <list>
#include <mutex>
#include <thread>
#include <tuple>

namespace hostrt {
namespace {

thread_local int threadNumber = 0;

struct Waiter {
  // The waiter lives on its thread's stack and the list holds only its address, so wake() unlinks
  // it before wait() can return.
  const Semaphore* semaphore;
  Time until;
  int thread;
  enum { waiting, signalled, timedOut } state = waiting;
  std::condition_variable changed;
};

struct State {
  std::mutex mutex;
  Time now{0};
  int working = 1;  // threads that don't wait
  int threads = 1;  // started so far
  std::list<Waiter*> waiters;
};

// Never destroyed: threads may still wait while the process ends.
State& state() {
  static State& state = *new State;
  return state;
}

// The functions below are called with the state locked.

void wake(Waiter& waiter, decltype(Waiter::state) outcome) {
  state().waiters.remove(&waiter);
  // Counted by the waker, not by the woken thread; otherwise time could move on before that thread
  // gets to run.
  ++state().working;
  waiter.state = outcome;
  waiter.changed.notify_one();
}

// Of two that wait for the same moment the older thread comes first, whichever began to wait.
bool isBefore(const Waiter* a, const Waiter* b) {
  return std::tie(a->until, a->thread) < std::tie(b->until, b->thread);
}

void stopWorking() {
  if (--state().working > 0) return;
  const auto next = std::min_element(state().waiters.begin(), state().waiters.end(), isBefore);
  // If even the earliest deadline is kForever, no thread is left that could signal, and the
  // process ends rather than hang.
  if (next == state().waiters.end() || (*next)->until == kForever) {
    std::fputs("hostrt: every thread waits for another\n", stderr);
    std::abort();
  }
  state().now = (*next)->until;
  wake(**next, Waiter::timedOut);
}

}  // namespace

Time now() {
  const std::lock_guard lock(state().mutex);
  return state().now;
}

Time after(double seconds) {
  const Time start = now();
  const double nanoseconds = seconds * 1e9;
  // Negated so that NaN, too, gives kForever, and tested before the cast, which could overflow.
  if (!(nanoseconds < static_cast<double>((kForever - start).count()))) return kForever;
  return start + Time(static_cast<Time::rep>(std::max(nanoseconds, 0.0)));
}

void sleep(double seconds) { Semaphore().wait(after(seconds)); }

void startThread(std::function<void()> body) {
  const std::lock_guard lock(state().mutex);
  // Counted before the thread exists, so that time can't advance until its body has run or waits.
  ++state().working;
  std::thread([body = std::move(body), number = state().threads++]() mutable {
    threadNumber = number;
    body();
    body = nullptr;  // what it holds may wait or signal when it goes
    const std::lock_guard ending(state().mutex);
    stopWorking();
  }).detach();
}

void Semaphore::signal() {
  const std::lock_guard lock(state().mutex);
  // Waiters are listed in order of arrival, so the longest waiting one gets the signal, and count_
  // stays as it is.
  const auto waiter = std::find_if(state().waiters.begin(), state().waiters.end(),
                                   [this](const Waiter* candidate) { return candidate->semaphore == this; });
  if (waiter == state().waiters.end()) {
    ++count_;
  } else {
    wake(**waiter, Waiter::signalled);
  }
}

bool Semaphore::wait(Time until) {
  std::unique_lock lock(state().mutex);
  if (count_ > 0) {
    --count_;
    return true;
  }
  if (until <= state().now) return false;
  Waiter waiter{this, until, threadNumber, Waiter::waiting, {}};
  state().waiters.push_back(&waiter);
  // This may time out the very waiter just added; its state is then already set and the wait below
  // returns at once.
  stopWorking();
  waiter.changed.wait(lock, [&] { return waiter.state != Waiter::waiting; });
  return waiter.state == Waiter::signalled;
}

}  // namespace hostrt
