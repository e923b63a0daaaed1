#pragma once

#include <atomic>
#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

struct MVK_device;
struct MVK_workloop;

// Messages of 64 bits between the host and an endpoint of the firmware.
using MVK_mbi_endpoint_id = std::uint16_t;
constexpr MVK_mbi_endpoint_id MVK_mbi_endpoint(unsigned mailbox, unsigned number) { return mailbox << 8 | number; }

inline constexpr std::uint32_t MVK_MBI_FOREVER = 0xffffffff;

// The endpoints that exist, in the order of their numbers. A queue that overflows stops the kernel.
struct MVK_mbi_endpoint_row {
  std::uint32_t number;
  std::uint32_t capacity;  // of the queue; 0 ends the table
  const char* name;
};
extern const MVK_mbi_endpoint_row MVK_mbi_endpoints[];

enum MVK_kernel_endpoint : std::uint32_t {
  MVK_ENDPOINT_MANAGEMENT = 0,
  MVK_ENDPOINT_CRASHLOG = 1,
  MVK_ENDPOINT_SYSLOG = 2,
  MVK_ENDPOINT_QUARNREPORTING = 4,
};

// Runs in interrupt context; true: the message is consumed, false: it goes into the endpoint's queue.
using MVK_mbi_handler = bool (*)(void* context, std::uint64_t payload);
MVK_status MVK_mbi_set_handler(MVK_mbi_endpoint_id endpoint, MVK_mbi_handler handler, void* context);

// Runs whenever the host opens the endpoint, in the thread that learns of it.
MVK_status MVK_mbi_set_open_handler(MVK_mbi_endpoint_id endpoint, void (*handler)(void* context), void* context);

// Time-outs are microseconds; 0 never waits. Sending waits for the host to open the endpoint and for room.
MVK_status MVK_mbi_send(MVK_mbi_endpoint_id endpoint, std::uint64_t payload, std::uint32_t timeout);
// Waits only for room. Returns MVK_ST_NOT_READY if the endpoint is closed.
MVK_status MVK_mbi_send_if_open(MVK_mbi_endpoint_id endpoint, std::uint64_t payload, std::uint32_t timeout);
MVK_status MVK_mbi_receive(MVK_mbi_endpoint_id endpoint, std::uint64_t* payload, std::uint32_t timeout);

MVK_status MVK_mbi_endpoint_ready(MVK_mbi_endpoint_id endpoint);   // the host has opened it
MVK_status MVK_mbi_endpoint_closed(MVK_mbi_endpoint_id endpoint);  // ... or closed it
bool MVK_mbi_is_ready(MVK_mbi_endpoint_id endpoint);

// A mailbox. Opening it makes its endpoints; messages flow while it is started.
MVK_status MVK_mbi_open(unsigned mailbox, MVK_device* inbox, MVK_device* outbox, const MVK_mbi_endpoint_row* endpoints);
MVK_status MVK_mbi_start(unsigned mailbox, bool on);
MVK_status MVK_mbi_drain(unsigned mailbox);            // forgets what the host has sent
std::uint64_t MVK_mbi_endpoint_map(unsigned mailbox);  // a bit for each endpoint; 0 before it is opened

// The last messages of a mailbox, which crash records show. The memory is the caller's.
struct MVK_mbi_trace_entry {
  std::uint64_t endpoint;
  std::uint64_t payload;
  std::uint64_t time;  // ticks of the kernel timebase; the lowest two bits are 0 for sent and 1 for received messages
};
struct MVK_mbi_trace {
  std::uint32_t capacity;
  std::atomic<std::uint32_t> written;
  std::uint32_t endpoints;  // a bit for each number; larger numbers share the bits
  MVK_mbi_trace_entry* entries;
};
void MVK_mbi_set_trace(unsigned mailbox, MVK_mbi_trace* trace);

// "mvk_ep_work", which serves the kernel's own endpoints.
MVK_status MVK_mbi_open_kernel_endpoints();
MVK_workloop* MVK_mbi_workloop();
