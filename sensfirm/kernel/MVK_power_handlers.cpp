/*
 * Keeps two growing lists of handlers, one for the system's power state and one for the host's,
 * and tells them of changes. On the way up they are called in the order of registration, on the
 * way down in reverse, so a handler can rely on those registered before it. Registration takes
 * _mvk_power_lock, which whoever tells the handlers is to hold as well.
 */
#include "sensfirm/kernel/MVK_power_handlers.h"

#include <algorithm>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_panic.h"

_mvk_power_handlers _mvk_system_handlers;
_mvk_power_handlers _mvk_host_handlers;
MVK_lock _mvk_power_lock;
MVK_power_handler _mvk_host_transition_hook = nullptr;

namespace {

constexpr std::uint32_t kSpare = 10;

void grow(_mvk_power_handlers* handlers) {
  // An empty list gets room for 11 entries; when these are full, the next one has 11 + 1 + 10 =
  // 22.
  const std::uint32_t capacity = handlers->count + 1 + kSpare;
  auto* entries = static_cast<_mvk_power_handlers::Entry*>(MVK_calloc(capacity, sizeof(_mvk_power_handlers::Entry)));
  MVK_assert(entries, "NULL != handlers->callbacks", "power", 949);
  std::copy_n(handlers->entries, handlers->count, entries);
  MVK_free(handlers->entries);
  handlers->entries = entries;
  handlers->capacity = capacity;
}

MVK_status add(_mvk_power_handlers* handlers, MVK_power_handler handler, void* context) {
  if (!handler) return MVK_ST_BAD_ARGUMENT;
  const MVK_lock_guard guard(&_mvk_power_lock);
  if (handlers->count == handlers->capacity) grow(handlers);
  handlers->entries[handlers->count++] = {handler, context, 0};
  return MVK_ST_OK;
}

// The handler may register another one, which moves the entries.
void tell(_mvk_power_handlers* handlers, std::uint32_t index, std::uint32_t from, std::uint32_t to) {
  handlers->entries[index].told = to;
  // Copied before the call, so nothing here refers to the array once the handler may have moved
  // it.
  const _mvk_power_handlers::Entry entry = handlers->entries[index];
  entry.handler(entry.context, from, to);
}

}  // namespace

MVK_status MVK_power_register_handler(MVK_power_handler handler, void* context) {
  return add(&_mvk_system_handlers, handler, context);
}

MVK_status MVK_power_register_host_handler(MVK_power_handler handler, void* context) {
  return add(&_mvk_host_handlers, handler, context);
}

void _mvk_power_tell(_mvk_power_handlers* handlers, std::uint32_t from, std::uint32_t to, std::uint32_t first) {
  // The count is read again on each round, so a handler registered by one of these calls is told
  // too.
  for (std::uint32_t i = first; i < handlers->count; ++i) tell(handlers, i, from, to);
}

bool _mvk_power_tell_down(_mvk_power_handlers* handlers, std::uint32_t from, std::uint32_t to, bool (*abandoned)()) {
  // The test comes before the decrement, so i runs from count - 1 to 0 and an empty list gives
  // true. With four handlers and a change abandoned after index 2, handlers 3 and 2 have been
  // told; 2 and then 3 are told the way back, while 1 and 0 hear of neither.
  for (std::uint32_t i = handlers->count; i--;) {
    tell(handlers, i, from, to);
    if (!abandoned()) continue;
    _mvk_power_tell(handlers, to, from, i);
    return false;
  }
  return true;
}
