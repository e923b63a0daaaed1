// Agrees with the host on a buffer for the counters, brings them up to date when it asks, and tells it of new ones.

#include <atomic>

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_quarnreport_parts.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_workloop.h"

MVK_lock _mvk_quarnreport_lock;
MVK_shared_buffer_source _mvk_quarnreport_memory;

namespace {

constexpr std::size_t kBytes = 0x4000;

// Bits 54 and 55 of a message, or all of 52 to 55 where both of them are set.
enum Kind : std::uint32_t { kBuffer = 0, kRefresh = 1, kAdded = 2, kReady = 12 };
constexpr std::uint64_t message(Kind kind) { return std::uint64_t{kind} << (kind < 4 ? 54 : 52); }
constexpr std::uint32_t kind_of(std::uint64_t word) {
  const std::uint32_t kind = word >> 54 & 3;
  return kind == 3 ? word >> 52 & 0xf : kind;
}

struct {
  MVK_mbi_endpoint_id endpoint;
  MVK_workloop_source requests;
  std::atomic<std::uint32_t> refreshes;  // that the host has asked for and not got yet
  MVK_shared_buffer memory;
  MVK_quarnreport_buffer buffer;
  std::uint32_t uses;
  bool is_open;      // there is a buffer, and the host hears of changes; threads wait for this object
  bool is_seen;      // the added record, by the host
  bool is_answered;  // the request for a buffer
  std::uint64_t answer;
} state;

void check(MVK_status status, int line) {
  MVK_assert(status == MVK_ST_OK, "(MVK_ST_OK == status)", "quarn_reporting", line);
}

MVK_status send(std::uint64_t word) { return MVK_mbi_send(state.endpoint, word, MVK_MBI_FOREVER); }

void request_buffer() {
  state.is_answered = false;
  if (send(MVK_buffer_word(0, kBytes)) != MVK_ST_OK) return;
  MVK_thread_wait(&state, [] { return state.is_answered; });
  // What can't be mapped leaves the reporters without a buffer.
  MVK_shared_buffer_map(&state.memory, MVK_buffer_word_address(state.answer), MVK_buffer_word_size(state.answer),
                        MVK_MC_CACHED_MAPPED | MVK_MC_TRANSIENT);
}

// Whoever waits for the host has the lock, so closing comes after the host's answer and before the endpoint closes.
void set_open(bool open) {
  const MVK_lock_guard guard(&_mvk_quarnreport_lock);
  state.is_open = open;
}

void forget_buffer() {
  const MVK_lock_guard guard(&_mvk_quarnreport_lock);
  state.buffer.place(nullptr, 0);
  if (state.memory.address) check(MVK_shared_buffer_release(&state.memory), 295);
}

// Nothing that was registered before is carried over.
void start_anew() {
  const bool is_local = _mvk_quarnreport_memory.is_local;
  if (!is_local) request_buffer();
  if (!state.memory.address) return;
  {
    const MVK_quarnreport_use buffer;
    buffer->place(state.memory.address, state.memory.size);
  }
  if (is_local && send(MVK_buffer_word(state.memory.physical, state.memory.size)) != MVK_ST_OK) return;
  send(message(kReady));
}

void on_power_change(void*, std::uint32_t from, std::uint32_t to) {
  if (from == MVK_POWER_IDLE || to == MVK_POWER_IDLE) return;
  set_open(false);
  if (!MVK_power_keeps_buffers(to) && !_mvk_quarnreport_memory.is_local) forget_buffer();
  if (MVK_power_starts_anew(from, to)) start_anew();
  if (to == MVK_POWER_ON) set_open(state.buffer.exists());
  MVK_thread_wake(&state);
}

void refresh() {
  const MVK_lock_guard guard(&_mvk_quarnreport_lock);
  if (!state.is_open) return;
  {
    const MVK_quarnreport_use buffer;
    buffer->refresh();
    buffer->stamp();
  }
  check(send(message(kRefresh)), 349);
}

bool serve_refreshes(void*) {
  for (; state.refreshes; --state.refreshes) refresh();
  return false;
}

// Runs in interrupt context. Requests are counted and not queued, since the host may send any number of them before the
// work loop can run.
bool take_message(void*, std::uint64_t word) {
  switch (kind_of(word)) {
    case kAdded:
      state.is_seen = true;
      break;
    case kBuffer:
      state.answer = word;
      state.is_answered = true;
      break;
    case kRefresh:
      ++state.refreshes;
      MVK_workloop_source_signal(&state.requests);
      return true;
    default:
      return true;
  }
  MVK_thread_wake(&state);
  return true;
}

}  // namespace

MVK_quarnreport_use::MVK_quarnreport_use() : guard_(&_mvk_quarnreport_lock) {
  if (!state.uses++ && state.memory.address) MVK_mc_begin_access(state.memory.cookie);
}

MVK_quarnreport_use::~MVK_quarnreport_use() {
  if (!--state.uses && state.memory.address) check(MVK_mc_end_access(state.memory.cookie, true), 680);
}

MVK_quarnreport_buffer* MVK_quarnreport_use::operator->() const { return &state.buffer; }

void _mvk_quarnreport_wait_for_wake() {
  MVK_thread_wait(&state, [] { return state.is_open || !state.buffer.exists(); });
}

bool _mvk_quarnreport_is_open() { return state.is_open; }

MVK_status _mvk_quarnreport_announce() {
  state.is_seen = false;
  const MVK_status status = send(message(kAdded));
  if (status == MVK_ST_OK) MVK_thread_wait(&state, [] { return state.is_seen; });
  return status;
}

MVK_status MVK_quarnreport_open(MVK_mbi_endpoint_id endpoint) {
  state.endpoint = endpoint;
  MVK_status status = MVK_ST_OK;
  if (_mvk_quarnreport_memory.is_local)
    status = MVK_shared_buffer_create(&state.memory, _mvk_quarnreport_memory, kBytes, MVK_MC_CACHED_MAPPED);
  MVK_workloop_source_init(&state.requests, serve_refreshes, nullptr);
  if (status == MVK_ST_OK) status = MVK_workloop_add_source(MVK_mbi_workloop(), &state.requests);
  if (status == MVK_ST_OK) status = MVK_mbi_set_handler(endpoint, take_message, nullptr);
  return status == MVK_ST_OK ? MVK_power_register_handler(on_power_change, nullptr) : status;
}
