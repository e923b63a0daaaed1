/*
 * Keeps numbers under numeric keys in chained buckets. Setting first tries to overwrite an
 * existing node, and only then allocates one and links it at the chain's end. Each search and
 * change runs with interrupts masked, so a handler can't meet a half-made change.
 */
#include "sensfirm/kernel/MVK_hash.h"

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_interrupt.h"

namespace {

// The link that names the key's node, or the bucket's last link, which is null.
MVK_hash_node** find(const MVK_hash_table* table, std::uint64_t key) {
  // With 4 buckets, a hash of 10 picks bucket 2. The bucket count must not be 0.
  MVK_hash_node** link = &table->buckets[table->hash(key) % table->bucket_count];
  while (*link && (*link)->key != key) link = &(*link)->next;
  return link;
}

bool update(const MVK_hash_table* table, std::uint64_t key, std::uint64_t value) {
  const MVK_interrupt_guard masked;
  MVK_hash_node* node = *find(table, key);
  if (node) node->value = value;
  return node;
}

}  // namespace

MVK_status MVK_hash_set(MVK_hash_table* table, std::uint64_t key, std::uint64_t value) {
  if (update(table, key, value)) return MVK_ST_OK;
  // Allocated with interrupts as the caller had them, since the heap's lock may block the thread.
  auto* fresh = static_cast<MVK_hash_node*>(MVK_malloc(sizeof(MVK_hash_node)));
  if (!fresh) return MVK_ST_NO_MEMORY;
  *fresh = {key, value, nullptr};
  {
    const MVK_interrupt_guard masked;
    MVK_hash_node** link = find(table, key);  // again: somebody may have added the key meanwhile
    if (!*link) {
      *link = fresh;
      return MVK_ST_OK;
    }
    (*link)->value = value;
  }
  // The key turned up meanwhile and its node took the value, so this one is spare. It is freed
  // once the guard has ended, as freeing takes the heap's lock too.
  MVK_free(fresh);
  return MVK_ST_OK;
}

MVK_status MVK_hash_get(const MVK_hash_table* table, std::uint64_t key, std::uint64_t* value) {
  const MVK_interrupt_guard masked;
  const MVK_hash_node* node = *find(table, key);
  if (!node) return MVK_ST_NOT_FOUND;
  *value = node->value;
  return MVK_ST_OK;
}
