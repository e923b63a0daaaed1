#include "sensfirm/kernel/MVK_mbi_vector.h"

#include <bit>
#include <new>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/drivers/MVK_mailbox.h"

_mvk_mbi_vector* _mvk_mbi_vectors[_MVK_MAILBOXES];

namespace {

constexpr std::uint32_t kCrashSectionVersion = 0x300;

void release(_mvk_mbi_vector* vector) {
  if (!vector) return;
  for (unsigned number = 0; number < 64; ++number) {
    _mvk_mbi_endpoint* endpoint = _mvk_mbi_endpoint_of(vector, number);
    if (!endpoint) continue;
    MVK_queue_destroy(&endpoint->queue);
    MVK_free(endpoint);
  }
  MVK_free(vector->endpoints);
  MVK_free(vector);
}

std::uint64_t map_of(const MVK_mbi_endpoint_row* rows) {
  std::uint64_t map = 0;
  for (; rows->capacity; ++rows) map |= std::uint64_t{1} << rows->number;
  return map;
}

bool add_endpoint(_mvk_mbi_vector* vector, const MVK_mbi_endpoint_row& row) {
  void* memory = MVK_malloc(sizeof(_mvk_mbi_endpoint));
  if (!memory) return false;
  auto* endpoint = new (memory) _mvk_mbi_endpoint;
  endpoint->name = row.name;
  if (MVK_queue_create(&endpoint->queue, row.capacity, sizeof(std::uint64_t)) != MVK_ST_OK) {
    MVK_free(memory);
    return false;
  }
  vector->endpoints[row.number] = endpoint;
  vector->map |= std::uint64_t{1} << row.number;
  return true;
}

// Null when memory is short.
_mvk_mbi_vector* build(const MVK_mbi_endpoint_row* rows) {
  auto* vector = static_cast<_mvk_mbi_vector*>(MVK_calloc(1, sizeof(_mvk_mbi_vector)));
  if (!vector) return nullptr;
  const auto slots = static_cast<std::size_t>(std::bit_width(map_of(rows)));
  vector->endpoints = static_cast<_mvk_mbi_endpoint**>(MVK_calloc(slots, sizeof(_mvk_mbi_endpoint*)));
  bool complete = vector->endpoints;
  for (; complete && rows->capacity; ++rows) complete = add_endpoint(vector, *rows);
  if (complete) return vector;
  release(vector);
  return nullptr;
}

}  // namespace

MVK_status _mvk_mbi_find(unsigned mailbox, _mvk_mbi_vector** vector) {
  if (mailbox >= _MVK_MAILBOXES) return MVK_ST_NOT_FOUND;
  *vector = _mvk_mbi_vectors[mailbox];
  return *vector ? MVK_ST_OK : MVK_ST_NO_DEVICE;
}

MVK_status MVK_mbi_open(unsigned mailbox, MVK_device* inbox, MVK_device* outbox,
                        const MVK_mbi_endpoint_row* endpoints) {
  if (mailbox >= _MVK_MAILBOXES) return MVK_ST_NOT_FOUND;
  _mvk_mbi_vector* vector = build(endpoints);
  if (!vector) return MVK_ST_NO_MEMORY;
  vector->inbox = inbox;
  vector->outbox = outbox;
  MVK_dev_control(inbox, MVK_MAILBOX_KIND, {}, &vector->kind);
  _mvk_mbi_vectors[mailbox] = vector;
  return MVK_crashlog_register(MVK_tag("Cmbx"), kCrashSectionVersion, _mvk_mbi_write_crash_section, vector);
}

std::uint64_t MVK_mbi_endpoint_map(unsigned mailbox) {
  _mvk_mbi_vector* vector;
  return _mvk_mbi_find(mailbox, &vector) == MVK_ST_OK ? vector->map : 0;
}

MVK_status MVK_mbi_drain(unsigned mailbox) {
  _mvk_mbi_vector* vector;
  const MVK_status status = _mvk_mbi_find(mailbox, &vector);
  return status == MVK_ST_OK ? MVK_dev_control(vector->inbox, MVK_MAILBOX_DRAIN) : status;
}

void MVK_mbi_set_trace(unsigned mailbox, MVK_mbi_trace* trace) {
  _mvk_mbi_vector* vector;
  if (_mvk_mbi_find(mailbox, &vector) == MVK_ST_OK) vector->trace = trace;
}

MVK_status MVK_mbi_start(unsigned mailbox, bool on) {
  _mvk_mbi_vector* vector;
  MVK_status status = _mvk_mbi_find(mailbox, &vector);
  if (status != MVK_ST_OK) return status;
  vector->started = false;
  const std::uint32_t function = on ? MVK_DEV_INIT : MVK_DEV_STOP;
  status = MVK_dev_control(vector->inbox, function);
  if (status == MVK_ST_OK) status = MVK_dev_control(vector->outbox, function);
  if (status != MVK_ST_OK || !on) return status;
  MVK_dev_call(vector->inbox, MVK_MAILBOX_SET_HANDLER, _mvk_mbi_receive_all, vector);
  MVK_dev_control(vector->inbox, MVK_MAILBOX_ENABLE, 1);
  vector->started = true;
  return MVK_dev_control(vector->inbox, MVK_MAILBOX_DATA_INTERRUPT, 1);
}
