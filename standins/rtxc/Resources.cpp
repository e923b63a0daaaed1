// Locks. While an urgent task waits for one, the owner can inherit its priority.

#include <algorithm>
#include <utility>

#include "standins/rtxc/Kernel.h"

namespace rtxc {
namespace {

// The resource goes to the front of the task's list of held ones, which inheritedPriority() and
// KS_terminate() walk.
void take(Resource& resource, Task& task) {
  resource.owner = &task;
  resource.locks = 1;
  resource.nextHeld = std::exchange(task.held, &resource);
}

// Finds the list through the owner, so the owner must still be set. Locks may be released in any
// order, hence the search.
void drop(Resource& resource) {
  Resource** place = &resource.owner->held;
  while (*place != &resource) place = &(*place)->nextHeld;
  *place = resource.nextHeld;
}

// Smaller is more urgent, and the first waiter is the most urgent of its list. A task of priority
// 20 that holds an inheriting resource with waiters 12 and 15 gets 12.
int inheritedPriority(const Task& task) {
  int priority = task.ownPriority;
  for (const Resource* resource = task.held; resource; resource = resource->nextHeld)
    if (resource->inherits && resource->waiters.first())
      priority = std::min(priority, resource->waiters.first()->priority);
  return priority;
}

}  // namespace

// From one task on to the owner of what it waits for, and so on.
void Kernel::settlePriority(Task* task) {
  while (task) {
    const int priority = inheritedPriority(*task);
    // If nothing changes here, nothing changes for the owners further along the chain either.
    if (priority == task->priority) return;
    TaskList* list = task->list;
    // Lists are sorted by priority, so the task must be out of its list while the value changes.
    TaskList::remove(*task);
    task->priority = priority;
    if (list) list->add(*task);
    task = task->wanted ? task->wanted->owner : nullptr;
  }
}

void Kernel::releaseResource(Resource& resource) {
  drop(resource);
  Task* previous = std::exchange(resource.owner, nullptr);
  Task* next = resource.waiters.first();
  if (!next) return;  // nor did anybody raise the owner's priority
  // The resource changes hands before the next owner runs, so no third task can slip in. That
  // owner needs no new priority: those still waiting come after it in the order. The previous
  // owner is settled last, when this resource no longer counts for it.
  wake(*next, RC_GOOD);
  take(resource, *next);
  settlePriority(previous);
}

}  // namespace rtxc

using namespace rtxc;

namespace {

KSRC lock(long number, Ticks ticks) {
  Masked masked;
  Resource& resource = kernel.resources[number];
  Task& task = *kernel.current;
  if (!resource.owner) {
    take(resource, task);
    return RC_GOOD;
  }
  // The owner may lock again, and must then unlock as many times.
  if (resource.owner == &task) {
    ++resource.locks;
    return RC_GOOD;
  }
  if (ticks == 0) return -1;
  kernel.park(task, &resource.waiters, ticks);
  task.wanted = &resource;
  // Comes after park(), because the owner inherits only from tasks that are already in the list of
  // waiters.
  kernel.settlePriority(resource.owner);
  return static_cast<KSRC>(kernel.sleep());
}

}  // namespace

void KS_defres(ResourceId resource, int priorityInversion) {
  Masked masked;
  kernel.resources[resource].inherits = priorityInversion != 0;
}

KSRC KS_lock(ResourceId resource) { return lock(resource, 0); }
void KS_lockw(ResourceId resource) { lock(resource, kForEver); }

void KS_unlock(long number) {
  Masked masked;
  Resource& resource = kernel.resources[number];
  // A call by anyone but the owner does nothing, and of nested unlocks only the last releases.
  if (resource.owner != kernel.current || --resource.locks > 0) return;
  kernel.releaseResource(resource);
  kernel.schedule();
}
