#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_queue.h"

struct _mvk_mbi_endpoint {
  bool ready = false;       // the host has opened it; senders wait for this object
  bool overflowed = false;  // for a debugger
  const char* name = nullptr;
  MVK_queue queue;
  MVK_mbi_handler handler = nullptr;
  void* context = nullptr;
  void (*open_handler)(void* context) = nullptr;
  void* open_context = nullptr;
};

// What belongs to one mailbox.
struct _mvk_mbi_vector {
  bool started;
  bool missed;  // a message came for an endpoint that doesn't exist; for a debugger
  MVK_device* inbox;
  MVK_device* outbox;
  std::uint32_t kind;
  std::uint64_t map;              // a bit for each endpoint
  _mvk_mbi_endpoint** endpoints;  // by number
  MVK_mbi_trace* trace;
};

inline constexpr unsigned _MVK_MAILBOXES = 1;
extern _mvk_mbi_vector* _mvk_mbi_vectors[_MVK_MAILBOXES];

MVK_status _mvk_mbi_find(unsigned mailbox, _mvk_mbi_vector** vector);
inline _mvk_mbi_endpoint* _mvk_mbi_endpoint_of(const _mvk_mbi_vector* vector, std::uint32_t number) {
  return number < 64 && vector->map >> number & 1 ? vector->endpoints[number] : nullptr;
}

void _mvk_mbi_receive_all(void* vector);  // the inbox's interrupt handler

enum _mvk_mbi_direction : std::uint64_t { _MVK_MBI_SENT = 0, _MVK_MBI_RECEIVED = 1 };
void _mvk_mbi_record(const _mvk_mbi_vector* vector, std::uint32_t endpoint, std::uint64_t payload,
                     _mvk_mbi_direction direction);
std::size_t _mvk_mbi_write_crash_section(void* vector, void* destination, std::size_t room);
