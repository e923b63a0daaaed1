/*
 * Links subscribers and watchers into lists in their event and passes payloads and changes of
 * demand along them. The event's lock guards both lists and the flags; actions are only signalled
 * under it.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmEvent.h"

#include <utility>

#include "sensfirm/Vnx/runloop/RunLoop.h"

std::uint32_t QvmEvent::demandCount() {
  const MVK_lock_guard guard(&lock_);
  std::uint32_t count = 0;
  for (const QvmEventSubscriber* each = subscribers_; each; each = each->next_) count += each->isDemanding();
  return count;
}

void QvmEvent::deliver(const void* payload) {
  // A history's push() already holds this lock when it publishes, so the same thread must be able
  // to take it again.
  const MVK_lock_guard guard(&lock_);
  for (QvmEventSubscriber* each = subscribers_; each; each = each->next_) {
    each->deliver(payload);
    if (each->flags_ & QvmEventSubscriber::kSignalled) each->signal();
  }
}

void QvmEvent::signalWatchers() {
  for (QvmEventDemandWatcher* each = watchers_; each; each = each->next_) each->source_.signal();
}

void QvmEventSubscriber::attach(RunLoop* runLoop, RunLoopEventSource::Action action, void* owner) {
  source_.init(action, owner);
  runLoop->addEventSource(&source_);
  const MVK_lock_guard guard(lock());
  next_ = std::exchange(event_.subscribers_, this);
}

void QvmEventSubscriber::setFlags(std::uint8_t flags) {
  const MVK_lock_guard guard(lock());
  flags_ = flags;
  // Signals even when the flags are the same as before, so a watcher's action has to compare the
  // demand itself.
  event_.signalWatchers();
}

void QvmEventDemandWatcher::attach(RunLoop* runLoop, RunLoopEventSource::Action action, void* owner) {
  source_.init(action, owner);
  runLoop->addEventSource(&source_);
  const MVK_lock_guard guard(event_.lock());
  next_ = std::exchange(event_.watchers_, this);
  if (isDemanded()) source_.signal();
}
