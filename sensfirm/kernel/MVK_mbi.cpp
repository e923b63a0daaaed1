#include "sensfirm/kernel/MVK_mbi.h"

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_mbi_vector.h"
#include "sensfirm/kernel/MVK_timeout.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/drivers/MVK_mailbox.h"

static_assert(MVK_MBI_FOREVER == MVK_timeout::kForever);

namespace {

struct Address {
  _mvk_mbi_vector* vector = nullptr;
  _mvk_mbi_endpoint* endpoint = nullptr;
};

constexpr std::uint32_t number_of(MVK_mbi_endpoint_id id) { return id & 0xff; }

MVK_status find(MVK_mbi_endpoint_id id, Address* address) {
  const MVK_status status = _mvk_mbi_find(id >> 8 & 7, &address->vector);
  if (status != MVK_ST_OK) return status;
  address->endpoint = _mvk_mbi_endpoint_of(address->vector, number_of(id));
  return address->endpoint ? MVK_ST_OK : MVK_ST_NOT_FOUND;
}

MVK_status find_started(MVK_mbi_endpoint_id id, Address* address) {
  const MVK_status status = find(id, address);
  return status != MVK_ST_OK || address->vector->started ? status : MVK_ST_NOT_READY;
}

MVK_status set_ready(MVK_mbi_endpoint_id id, bool ready) {
  Address address;
  const MVK_status status = find(id, &address);
  if (status != MVK_ST_OK) return status;
  address.endpoint->ready = ready;
  MVK_thread_wake(address.endpoint);
  if (ready && address.endpoint->open_handler) address.endpoint->open_handler(address.endpoint->open_context);
  return MVK_ST_OK;
}

// Tells whether the host has opened the endpoint in time.
bool wait_until_ready(const _mvk_mbi_endpoint* endpoint, const MVK_timeout& timeout) {
  if (endpoint->ready || !timeout.left()) return endpoint->ready;
  MVK_timer alarm;
  alarm.callback = [](void* object) { MVK_thread_wake(object); };
  alarm.context = const_cast<_mvk_mbi_endpoint*>(endpoint);
  if (timeout.limited()) MVK_timer_start(&alarm, timeout.left());
  MVK_thread_wait(endpoint, [&] { return endpoint->ready || !timeout.left(); });
  MVK_timer_cancel(&alarm);
  return endpoint->ready;
}

// Smaller mailboxes have the endpoint in the highest byte of the message.
constexpr unsigned kEndpointShift = 56;
constexpr std::uint64_t kPayload = (std::uint64_t{1} << kEndpointShift) - 1;

bool is_small(std::uint32_t kind) { return kind == 1 || kind == 2 || kind == 18; }

MVK_mailbox_entry pack(std::uint32_t kind, std::uint32_t endpoint, std::uint64_t payload) {
  if (is_small(kind)) return {std::uint64_t{endpoint} << kEndpointShift | (payload & kPayload), 0, 0};
  return {payload, endpoint, 0};
}

MVK_mailbox_entry unpack(std::uint32_t kind, const MVK_mailbox_entry& entry) {
  if (!is_small(kind)) return entry;
  return {entry.payload & kPayload, static_cast<std::uint32_t>(entry.payload >> kEndpointShift), 0};
}

void deliver(_mvk_mbi_vector* vector, const MVK_mailbox_entry& message) {
  _mvk_mbi_record(vector, message.endpoint, message.payload, _MVK_MBI_RECEIVED);
  _mvk_mbi_endpoint* endpoint = _mvk_mbi_endpoint_of(vector, message.endpoint);
  if (!endpoint) {
    vector->missed = true;
    return;
  }
  if (endpoint->handler && endpoint->handler(endpoint->context, message.payload)) return;
  if (MVK_queue_send(&endpoint->queue, &message.payload) == MVK_ST_OK) return;
  endpoint->overflowed = true;
  MVK_panic("MBI queue overflow:%s", endpoint->name);
}

enum class IfClosed { kWait, kRefuse };

MVK_status send(MVK_mbi_endpoint_id id, std::uint64_t payload, std::uint32_t timeout, IfClosed if_closed) {
  Address address;
  MVK_status status = find_started(id, &address);
  if (status != MVK_ST_OK) return status;
  if (timeout && !MVK_arch_in_thread_context()) return MVK_ST_BAD_ARGUMENT;
  const std::uint32_t kind = address.vector->kind;
  if (!is_small(kind) && kind != MVK_MAILBOX_128) return MVK_ST_FAILED;
  const MVK_timeout limit(timeout);
  const bool open = if_closed == IfClosed::kWait ? wait_until_ready(address.endpoint, limit) : address.endpoint->ready;
  if (!open) return MVK_ST_NOT_READY;

  const MVK_mailbox_entry entry = pack(kind, number_of(id), payload);
  status = MVK_dev_call(address.vector->outbox, MVK_MAILBOX_SEND, &entry, limit.left());
  if (status == MVK_ST_OK) _mvk_mbi_record(address.vector, number_of(id), payload, _MVK_MBI_SENT);
  return status;
}

}  // namespace

void _mvk_mbi_receive_all(void* context) {
  constexpr std::uint32_t kBatch = 8;
  auto* vector = static_cast<_mvk_mbi_vector*>(context);
  MVK_mailbox_entry entries[kBatch];
  std::uint32_t count = kBatch;
  if (MVK_ST_IS_ERROR(MVK_dev_call(vector->inbox, MVK_MAILBOX_RECEIVE_BATCH, entries, &count))) count = 0;
  for (std::uint32_t i = 0; i < count; ++i) deliver(vector, unpack(vector->kind, entries[i]));
  MVK_dev_control(vector->inbox, MVK_MAILBOX_DATA_INTERRUPT, 1);
}

MVK_status MVK_mbi_set_handler(MVK_mbi_endpoint_id id, MVK_mbi_handler handler, void* context) {
  Address address;
  const MVK_status status = find(id, &address);
  if (status != MVK_ST_OK) return status;
  const MVK_interrupt_guard masked;
  address.endpoint->handler = handler;
  address.endpoint->context = context;
  return MVK_ST_OK;
}

MVK_status MVK_mbi_endpoint_ready(MVK_mbi_endpoint_id id) { return set_ready(id, true); }

MVK_status MVK_mbi_endpoint_closed(MVK_mbi_endpoint_id id) { return set_ready(id, false); }

bool MVK_mbi_is_ready(MVK_mbi_endpoint_id id) {
  Address address;
  return find(id, &address) == MVK_ST_OK && address.endpoint->ready;
}

MVK_status MVK_mbi_set_open_handler(MVK_mbi_endpoint_id id, void (*handler)(void* context), void* context) {
  Address address;
  const MVK_status status = find(id, &address);
  if (status != MVK_ST_OK) return status;
  address.endpoint->open_context = context;
  address.endpoint->open_handler = handler;
  return MVK_ST_OK;
}

MVK_status MVK_mbi_send(MVK_mbi_endpoint_id id, std::uint64_t payload, std::uint32_t timeout) {
  return send(id, payload, timeout, IfClosed::kWait);
}

MVK_status MVK_mbi_send_if_open(MVK_mbi_endpoint_id id, std::uint64_t payload, std::uint32_t timeout) {
  return send(id, payload, timeout, IfClosed::kRefuse);
}

MVK_status MVK_mbi_receive(MVK_mbi_endpoint_id id, std::uint64_t* payload, std::uint32_t timeout) {
  Address address;
  const MVK_status status = find_started(id, &address);
  if (status != MVK_ST_OK) return status;
  MVK_queue* queue = &address.endpoint->queue;
  if (!timeout || !MVK_arch_in_thread_context()) return MVK_queue_try_receive(queue, payload);
  return MVK_queue_receive(queue, payload, MVK_timeout(timeout));
}
