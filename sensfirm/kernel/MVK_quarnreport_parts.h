#pragma once

#include "sensfirm/kernel/MVK_quarnreport_buffer.h"

// The buffer while somebody works on it. Functions that read counters name channels, so uses are nested.
class MVK_quarnreport_use {
 public:
  MVK_quarnreport_use();
  ~MVK_quarnreport_use();  // the host can see what was written
  MVK_quarnreport_use(const MVK_quarnreport_use&) = delete;
  MVK_quarnreport_use& operator=(const MVK_quarnreport_use&) = delete;

  MVK_quarnreport_buffer* operator->() const;

 private:
  MVK_lock_guard guard_;
};

// A sleep may keep the buffer and close the endpoint. Whoever then waited for the host with the work loop's gate would
// keep it from coming back.
void _mvk_quarnreport_wait_for_wake();
bool _mvk_quarnreport_is_open();  // stays so while the caller has the lock

// Tells the host of an added record and waits until it has seen it.
MVK_status _mvk_quarnreport_announce();

extern MVK_lock _mvk_quarnreport_lock;
extern MVK_shared_buffer_source _mvk_quarnreport_memory;
