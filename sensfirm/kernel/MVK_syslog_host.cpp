// Brings the log to the host through a ring in shared memory, on which the two agree again after a deep sleep.

#include <cstring>

#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_syslog.h"
#include "sensfirm/kernel/MVK_syslog_device.h"
#include "sensfirm/kernel/MVK_thread.h"

namespace {

constexpr char kFile[] = "dev_syslog_mbi";

constexpr std::uint64_t kNewEntry = std::uint64_t{5} << 52;
constexpr std::uint64_t kGeometry = std::uint64_t{8} << 52;

enum Command : std::uint32_t { kBuffer = 0, kConsumed = 1, kFilter = 2 };
constexpr unsigned kCommandShift = 54;

bool has_remote(const MVK_syslog_device* self) { return self->remote_db.buffer.address; }

void send(const MVK_syslog_device* self, std::uint64_t message, int line) {
  const MVK_status status = MVK_mbi_send(self->endpoint, message, MVK_MBI_FOREVER);
  MVK_assert(status == MVK_ST_OK, "MVK_ST_OK == status", kFile, line);
}

// What was written while the host was away comes first.
void move_local_entries(MVK_syslog_device* self) {
  _mvk_syslog_ring& local = self->local_db;
  _mvk_syslog_ring& remote = self->remote_db;
  MVK_assert(local.count <= remote.count, "instance->max_local_entries <= instance->max_remote_entries", kFile, 525);
  const std::uint64_t count = local.written - local.read;
  remote.clear();
  std::memcpy(remote.at(0), local.at(0), count * local.entry_size());
  MVK_cache_clean(remote.at(0), count * remote.entry_size());
  remote.written += count;
  local.clear();
}

// From here on the host hears of every entry, if it is awake and there is a ring that it can read.
void connect(MVK_syslog_device* self) {
  const MVK_lock_guard guard(&self->lock);
  const _mvk_syslog_ring* ring = self->active;
  if (self->is_remote_awake || MVK_power_host_target() != MVK_POWER_ON || !ring->buffer.address) return;
  if (!MVK_mbi_is_ready(self->endpoint)) return;  // the work loop, which also opens it, must not wait for that
  if (ring == &self->remote_db) move_local_entries(self);
  for (std::uint64_t i = ring->read; i != ring->written; ++i) send(self, kNewEntry | ring->place(i), 547);
  self->is_remote_awake = true;
}

// The host still reads what it has heard of.
void disconnect(MVK_syslog_device* self) {
  const _mvk_syslog_ring* ring = self->active;
  std::uint64_t announced;
  {
    const MVK_lock_guard guard(&self->lock);
    if (!self->is_remote_awake) return;
    self->is_remote_awake = false;
    announced = ring->written;
  }
  MVK_thread_wake(self);
  MVK_thread_wait(self, [&] { return ring->read >= announced; });
}

void forget_buffer(MVK_syslog_device* self) {
  const MVK_lock_guard guard(&self->lock);
  if (has_remote(self)) MVK_shared_buffer_release(&self->remote_db.buffer);
}

// A host that answers with memory that can't be mapped goes without the log, until it gives another buffer.
void introduce(MVK_syslog_device* self) {
  const _mvk_syslog_ring& ring = *self->active;
  send(self, kGeometry | std::uint64_t{ring.text_size} << 24 | ring.count, 216);
  if (&ring == &self->local_db) return send(self, MVK_buffer_word(ring.buffer.physical, ring.buffer.size), 222);
  if (has_remote(self)) return;
  self->is_answered = false;
  send(self, MVK_buffer_word(0, MVK_whole_pages(ring.size())), 226);
  MVK_thread_wait(self, [self] { return self->is_answered; });
}

void on_power_change(void* context, std::uint32_t from, std::uint32_t to) {
  auto* self = static_cast<MVK_syslog_device*>(context);
  if (from == to || from == MVK_POWER_IDLE || to == MVK_POWER_IDLE) return;
  if (to != MVK_POWER_ON) disconnect(self);
  if (!MVK_power_keeps_buffers(to)) forget_buffer(self);
  if (to != MVK_POWER_ON || MVK_power_host_target() != MVK_POWER_ON || self->is_remote_awake) return;
  if (!MVK_power_keeps_buffers(from) || !self->active->buffer.address) introduce(self);
  connect(self);
}

// While the system isn't up the endpoint is closed, and waiting for it would keep the system from coming up.
void on_host_change(void* context, std::uint32_t from, std::uint32_t to) {
  if (MVK_power_system_state() == MVK_POWER_ON) on_power_change(context, from, to);
}

void take_buffer(MVK_syslog_device* self, std::uint64_t physical) {
  _mvk_syslog_ring& ring = self->remote_db;
  const std::uint64_t size = MVK_whole_pages(physical % MVK_mc_alignment() + ring.size());
  if (self->active == &ring && !has_remote(self)) MVK_shared_buffer_map(&ring.buffer, physical, size, MVK_MC_TRANSIENT);
  self->is_answered = true;
  MVK_thread_wake(self);
  connect(self);
}

void take_message(MVK_syslog_device* self, std::uint64_t message) {
  const std::uint32_t command = message >> kCommandShift & 3;
  switch (command) {
    case kBuffer:
      return take_buffer(self, MVK_buffer_word_address(message));
    case kConsumed:
      if (self->active->give_back(static_cast<std::uint32_t>(message))) MVK_thread_wake(self);
      return;
    case kFilter:
      self->filter[0] = message & 7;
      self->filter[1] = message >> 3 & 0x7ffffff;
      return;
    default:
      MVK_syslog(22, kFile, 492, "syslogd: Unknown command received: %u", command);
  }
}

bool take_messages(void* context) {
  auto* self = static_cast<MVK_syslog_device*>(context);
  std::uint64_t message;
  while (MVK_mbi_receive(self->endpoint, &message, 0) == MVK_ST_OK) take_message(self, message);
  return false;
}

}  // namespace

MVK_status _mvk_syslog_listen(MVK_syslog_device* self) {
  MVK_workloop_source_init(&self->messages, take_messages, self);
  MVK_status status = MVK_workloop_add_source(MVK_mbi_workloop(), &self->messages);
  const auto signal = [](void* source, std::uint64_t) {
    MVK_workloop_source_signal(static_cast<MVK_workloop_source*>(source));
    return false;
  };
  if (status == MVK_ST_OK) status = MVK_mbi_set_handler(self->endpoint, signal, &self->messages);
  if (status == MVK_ST_OK) status = MVK_power_register_handler(on_power_change, self);
  return status == MVK_ST_OK ? MVK_power_register_host_handler(on_host_change, self) : status;
}

MVK_status _mvk_syslog_announce(const MVK_syslog_device* self, std::uint32_t place, std::uint32_t timeout) {
  return MVK_mbi_send(self->endpoint, kNewEntry | place, timeout);
}
