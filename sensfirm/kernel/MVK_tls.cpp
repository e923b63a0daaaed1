#include "sensfirm/kernel/MVK_tls.h"

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_scheduler.h"

namespace {

constexpr MVK_tls_key kKeys = 16;
constexpr MVK_tls_key kKeysPerBlock = 4;  // the first ones are in the thread record
constexpr int kError = 3;

MVK_lock lock;
bool created[kKeys];

// Null while the block isn't there.
void** slot(MVK_thread* thread, MVK_tls_key key) {
  if (key < kKeysPerBlock) return &thread->slots[key];
  void** block = thread->slot_blocks[key / kKeysPerBlock - 1];
  return block ? &block[key % kKeysPerBlock] : nullptr;
}

void** make_slot(MVK_thread* thread, MVK_tls_key key) {
  void**& block = thread->slot_blocks[key / kKeysPerBlock - 1];
  block = static_cast<void**>(MVK_calloc(kKeysPerBlock, sizeof(void*)));
  return slot(thread, key);
}

}  // namespace

int MVK_tls_key_create(MVK_tls_key* key) {
  if (!key || !MVK_arch_in_thread_context()) return kError;
  const MVK_lock_guard guard(&lock);
  bool* free = std::find(std::begin(created), std::end(created), false);
  if (free == std::end(created)) return kError;
  *free = true;
  *key = free - created;
  return 0;
}

void* MVK_tls_get(MVK_tls_key key) {
  if (key >= kKeys || !created[key] || _mvk_current_thread == MVK_THREAD_INIT_THREAD) return nullptr;
  void* const* value = slot(_mvk_current_thread, key);
  return value ? *value : nullptr;
}

MVK_status MVK_tls_set(MVK_tls_key key, void* value) {
  if (key >= kKeys) return MVK_ST_OK;
  if (!created[key]) return MVK_ST_NO_KEY;
  if (_mvk_current_thread == MVK_THREAD_INIT_THREAD) return MVK_ST_OK;
  void** stored = slot(_mvk_current_thread, key);
  if (!stored && value) stored = make_slot(_mvk_current_thread, key);
  if (stored) *stored = value;
  return MVK_ST_OK;
}
