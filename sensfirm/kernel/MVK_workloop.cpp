#include "sensfirm/kernel/MVK_workloop.h"

#include <utility>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_once.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_tls.h"

namespace {

MVK_tls_key current_key;
MVK_once current_key_made;

void serve(void* context) {
  auto* workloop = static_cast<MVK_workloop*>(context);
  MVK_workloop_set_current(workloop);
  MVK_workloop_run(workloop, false);
}

void wake_owner(const MVK_workloop_source* source) {
  MVK_workloop* workloop = source->workloop;  // read once: another thread may remove the source meanwhile
  if (workloop) MVK_workloop_wake(workloop);
}

bool consume_wake(MVK_workloop* workloop) { return MVK_semaphore_wait_timeout(&workloop->wake, 0) == MVK_ST_OK; }

void call(MVK_workloop* workloop, MVK_workloop_source* source) {
  MVK_workloop_source* outer = std::exchange(workloop->current, source);
  source->pending = false;
  const std::uint64_t start = source->statistics ? MVK_now() : 0;
  const bool again = source->check(source->context);
  if (MVK_workloop_statistics* statistics = source->statistics) {
    const std::uint64_t end = MVK_now();
    *statistics = {statistics->total + end - start, statistics->calls + 1, start, end};
  }
  if (again) source->pending = true;
  workloop->current = outer;
}

// Tells whether any source was called.
bool pass(MVK_workloop* workloop) {
  consume_wake(workloop);
  bool called = false;
  for (MVK_workloop_source* source = workloop->first; source;) {
    if (!source->enabled || !source->pending) {
      source = source->next;
      continue;
    }
    call(workloop, source);
    called = true;
    if (source->workloop != workloop) break;  // it was removed
    source = workloop->ordered ? workloop->first : source->next;
  }
  return called;
}

}  // namespace

MVK_status MVK_workloop_create(MVK_workloop* workloop, const char* name, void* stack, std::size_t stack_size,
                               std::uint32_t priority) {
  if (MVK_semaphore_init(&workloop->wake) != MVK_ST_OK) return MVK_ST_NO_DEVICE;
  workloop->running = true;
  workloop->thread = MVK_thread_create(name, serve, workloop, stack, stack_size, priority);
  if (workloop->thread == MVK_THREAD_NONE) {
    MVK_semaphore_destroy(&workloop->wake);
    return MVK_ST_NO_DEVICE;
  }
  if (!stack_size) MVK_workloop_set_current(workloop);
  return MVK_ST_OK;
}

void MVK_workloop_run(MVK_workloop* workloop, bool once) {
  do {
    if (!workloop->busy) MVK_workloop_wait(workloop);
    MVK_workloop_lock(workloop);
    const bool outer = std::exchange(workloop->busy, true);  // another thread's pass may have ended by now
    while (pass(workloop)) {
    }
    workloop->busy = outer;
    MVK_workloop_unlock(workloop);
  } while (workloop->running && !once);
}

MVK_workloop* MVK_workloop_current() {
  return current_key_made.called ? static_cast<MVK_workloop*>(MVK_tls_get(current_key)) : nullptr;
}

void MVK_workloop_set_current(MVK_workloop* workloop) {
  MVK_thread_once(&current_key_made, [] { MVK_tls_key_create(&current_key); });
  MVK_tls_set(current_key, workloop);
}

void MVK_workloop_wait(MVK_workloop* workloop) {
  const bool holds_gate = MVK_lock_owner(&workloop->gate) == _mvk_current_thread;
  const std::uint32_t nesting = holds_gate ? std::exchange(workloop->nesting, 0) : 0;
  if (holds_gate) MVK_lock_release(&workloop->gate);
  MVK_semaphore_wait(&workloop->wake);
  if (!holds_gate) return;
  MVK_workloop_lock(workloop);
  workloop->nesting = nesting;
}

void MVK_workloop_wake(MVK_workloop* workloop) { MVK_semaphore_signal(&workloop->wake); }

void MVK_workloop_lock(MVK_workloop* workloop) {
  const MVK_status status = MVK_lock_acquire(&workloop->gate);
  MVK_assert(status == MVK_ST_OK || status == MVK_ST_ALREADY_OWNED,
             "status == MVK_ST_OK || status == MVK_ST_ALREADY_OWNED");
  ++workloop->nesting;
}

void MVK_workloop_unlock(MVK_workloop* workloop) {
  if (!--workloop->nesting) MVK_lock_release(&workloop->gate);
}

void MVK_workloop_source_init(MVK_workloop_source* source, MVK_workloop_source_check check, void* context) {
  MVK_assert(check, "check != NULL");
  source->enabled = true;
  source->pending = false;
  source->priority = MVK_WORKLOOP_USUAL_PRIORITY;
  source->context = context;
  source->check = check;
  source->workloop = nullptr;
  source->statistics = nullptr;
}

MVK_status MVK_workloop_add_source(MVK_workloop* workloop, MVK_workloop_source* source) {
  MVK_workloop_lock(workloop);
  const bool attached = source->workloop;
  if (!attached) {
    source->workloop = workloop;
    if (source->priority != MVK_WORKLOOP_USUAL_PRIORITY) workloop->ordered = true;
    MVK_workloop_source** link = workloop->last_link;
    if (workloop->ordered)
      for (link = &workloop->first; *link && (*link)->priority >= source->priority;) link = &(*link)->next;
    source->next = *link;
    source->link = link;
    *link = source;
    (source->next ? source->next->link : workloop->last_link) = &source->next;
  }
  MVK_workloop_unlock(workloop);
  if (attached) return MVK_ST_ALREADY_ATTACHED;
  if (source->enabled && source->pending) MVK_workloop_wake(workloop);
  return MVK_ST_OK;
}

void MVK_workloop_remove_source(MVK_workloop* workloop, MVK_workloop_source* source) {
  MVK_workloop_lock(workloop);
  if (source->workloop == workloop) {
    *source->link = source->next;
    (source->next ? source->next->link : workloop->last_link) = source->link;
    source->workloop = nullptr;
  }
  MVK_workloop_unlock(workloop);
}

void MVK_workloop_source_signal(MVK_workloop_source* source) {
  if (!source->enabled) return;
  source->pending = true;
  wake_owner(source);
}

void MVK_workloop_source_set_enabled(MVK_workloop_source* source, bool enabled) {
  source->enabled = enabled;
  if (enabled && source->pending) wake_owner(source);
}

void MVK_workloop_source_enable_stats(MVK_workloop_source* source) {
  if (source->statistics) return;
  source->statistics = static_cast<MVK_workloop_statistics*>(MVK_calloc(1, sizeof(MVK_workloop_statistics)));
}
