#include "sensfirm/kernel/MVK_syslog_device.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_printf.h"
#include "sensfirm/kernel/MVK_syslog.h"
#include "sensfirm/kernel/MVK_thread.h"

namespace {

MVK_syslog_device* syslog(MVK_device* device) { return static_cast<MVK_syslog_device*>(device); }

MVK_status allocate(_mvk_syslog_ring* ring, const MVK_shared_buffer_source& memory) {
  if (memory.is_local)
    return MVK_shared_buffer_create(&ring->buffer, memory, MVK_whole_pages(ring->size()), MVK_MC_CACHED);
  ring->buffer.address = MVK_malloc(ring->size());
  return ring->buffer.address ? MVK_ST_OK : MVK_ST_NO_MEMORY;
}

MVK_status open(MVK_syslog_device* self, unsigned mailbox) {
  const MVK_syslog_configuration& config = self->config;
  if (config.text_size % 4) return MVK_ST_BAD_ARGUMENT;
  _mvk_syslog_ring local{.count = config.max_local_entries, .text_size = config.text_size};
  const MVK_status status = allocate(&local, config.memory);
  if (status != MVK_ST_OK) return status;
  local.clear();
  self->local_db = local;
  self->remote_db = {.count = config.max_remote_entries, .text_size = config.text_size};
  self->active = config.memory.is_local ? &self->local_db : &self->remote_db;
  self->endpoint = MVK_mbi_endpoint(mailbox, MVK_ENDPOINT_SYSLOG);
  return _mvk_syslog_listen(self);
}

// The messages with which the host gives entries back are served under this gate.
bool holds_up_the_host() { return MVK_lock_owner(&MVK_mbi_workloop()->gate) == _mvk_current_thread; }

// The ring to write to, or null when it is full. While the thread waits for room it leaves the lock to others.
_mvk_syslog_ring* find_room(MVK_syslog_device* self, bool may_wait) {
  for (;;) {
    _mvk_syslog_ring* ring = self->is_remote_awake ? self->active : &self->local_db;
    if (!ring->is_full()) return ring;
    if (!may_wait || !self->is_remote_awake) return nullptr;
    MVK_lock_release(&self->lock);
    MVK_thread_wait(self, [&] { return !ring->is_full() || !self->is_remote_awake; });
    MVK_lock_acquire(&self->lock);
  }
}

void write_source(_mvk_syslog_entry* entry, const char* file, int line) {
  char suffix[16];
  const std::size_t room = sizeof entry->source - 1 - MVK_snprintf(suffix, sizeof suffix, ":%d", line);
  const std::size_t length = std::strlen(file);
  std::memset(entry->source, 0, sizeof entry->source);
  MVK_snprintf(entry->source, sizeof entry->source, "%s%s", file + (length > room ? length - room : 0), suffix);
}

void fill(const _mvk_syslog_ring& ring, std::uint32_t place, std::uint32_t level, const char* file, int line,
          const char* format, std::va_list arguments) {
  _mvk_syslog_entry* entry = ring.at(place);
  entry->reserved = 0;
  write_source(entry, file, line);
  const std::uint32_t length = MVK_vsnprintf(entry->text(), ring.text_size, format, arguments);
  if (length >= ring.text_size) entry->level = level | _MVK_SYSLOG_TRUNCATED;
  MVK_cache_clean(entry, sizeof *entry + std::min(length + 1, ring.text_size));
}

void write(MVK_device* device, std::uint32_t level, const char* file, int line, const char* format,
           std::va_list arguments) {
  MVK_syslog_device* self = syslog(device);
  const bool can_block = MVK_arch_in_thread_context() && MVK_are_interrupts_enabled();
  // A message from within this function, or from an interrupt of it, finds the lock taken and is lost.
  if ((can_block ? MVK_lock_acquire(&self->lock) : MVK_lock_try(&self->lock)) != MVK_ST_OK) return;

  const bool may_wait = can_block && !(level & MVK_SYSLOG_NO_WAIT) && !holds_up_the_host();
  if (_mvk_syslog_ring* ring = find_room(self, may_wait)) {
    const std::uint32_t place = ring->claim(level);
    fill(*ring, place, level, file, line, format, arguments);
    const std::uint32_t timeout = may_wait ? MVK_MBI_FOREVER : 0;
    if (self->is_remote_awake && _mvk_syslog_announce(self, place, timeout) != MVK_ST_OK) ring->give_back(place);
  }
  MVK_lock_release(&self->lock);
}

// Until the host has read what was written so far.
MVK_status drain(MVK_syslog_device* self) {
  MVK_lock_acquire(&self->lock);
  const _mvk_syslog_ring* ring = self->active;
  const std::uint64_t written = ring->written;
  MVK_lock_release(&self->lock);
  MVK_thread_wait(self, [&] { return ring->read >= written; });
  return MVK_ST_OK;
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
      return open(syslog(device), argument.as<unsigned>());
    case MVK_SYSLOG_DRAIN:
      return drain(syslog(device));
    default:
      return MVK_dev_default_control(device, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_unimplemented, MVK_unimplemented,
                              MVK_METHOD(MVK_SYSLOG_WRITE, write)};

}  // namespace

MVK_syslog_device _mvk_syslog{{methods, 0, 0, 0}, {}};
