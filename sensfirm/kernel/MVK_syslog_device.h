#pragma once

#include <cstdarg>

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_syslog_ring.h"
#include "sensfirm/kernel/MVK_workloop.h"

inline constexpr MVK_slot<void(MVK_device*, std::uint32_t level, const char* file, int line, const char* format,
                               std::va_list)>
    MVK_SYSLOG_WRITE{3};

struct MVK_syslog_configuration {
  std::uint32_t text_size = 80;  // bytes of an entry, a multiple of 4
  std::uint32_t max_local_entries = 8;
  std::uint32_t max_remote_entries = 16;
  MVK_shared_buffer_source memory{};  // local: the host reads the local ring, and there is no other
};

// While the host is away, entries collect in the local ring. Threads that wait for the host to read wait for the
// device.
struct MVK_syslog_device : MVK_device {
  MVK_syslog_configuration config;

  // The rest belongs to the driver.
  MVK_lock lock{};  // of writers, and of whoever changes the ring that they write to
  _mvk_syslog_ring local_db{};
  _mvk_syslog_ring remote_db{};           // without memory until the host gives some
  _mvk_syslog_ring* active = &remote_db;  // the one that the host reads
  bool is_remote_awake = false;
  bool is_answered = false;  // the request for the remote ring
  MVK_mbi_endpoint_id endpoint = 0;
  MVK_workloop_source messages{};
  std::uint32_t filter[2]{};  // as the host has set it; entries aren't filtered here
};
extern MVK_syslog_device _mvk_syslog;

// The host's side: messages and power states.
MVK_status _mvk_syslog_listen(MVK_syslog_device* self);
MVK_status _mvk_syslog_announce(const MVK_syslog_device* self, std::uint32_t place, std::uint32_t timeout);
