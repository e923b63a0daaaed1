#include "sensfirm/kernel/MVK_mgmt.h"

#include "sensfirm/kernel/MVK_mgmt_link.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_thread.h"

_mvk_mgmt_link _mvk_mgmt;

namespace {

constexpr unsigned kMailbox = 0;
constexpr std::uint64_t kHello = _MVK_MGMT_VERSION << 16 | 3;

void check(MVK_status status, int line) { MVK_assert(status == MVK_ST_OK, "MVK_ST_OK == status", "management", line); }

void connect() {
  MVK_mbi_start(kMailbox, false);
  check(MVK_mbi_start(kMailbox, true), 116);
  check(MVK_mbi_endpoint_ready(_mvk_mgmt.endpoint), 119);
  if (_mvk_mgmt.state == _MVK_MGMT_UP) return;
  MVK_mbi_drain(kMailbox);
  _mvk_mgmt.state = _MVK_MGMT_HELLO_SENT;
  check(_mvk_mgmt_send(_MVK_MGMT_HELLO, kHello, MVK_MBI_FOREVER), 157);
  MVK_thread_wait(&_mvk_mgmt, [] { return _mvk_mgmt.state == _MVK_MGMT_UP; });
}

// The management itself still has to report the new state, and a crash in a sleep with retention must reach the host.
bool stays_open(std::uint32_t endpoint, std::uint32_t power_state) {
  if (endpoint == MVK_ENDPOINT_CRASHLOG) return power_state >= MVK_POWER_RETENTION_7 && power_state < MVK_POWER_IDLE;
  return endpoint == MVK_ENDPOINT_MANAGEMENT;
}

void disconnect(std::uint32_t power_state) {
  _mvk_mgmt.awake_reported = false;
  if (power_state == MVK_POWER_IDLE) return;
  _mvk_mgmt.state = _MVK_MGMT_DOWN;
  _mvk_mgmt.host_hello = 0;
  std::uint64_t map = MVK_mbi_endpoint_map(kMailbox);
  for (std::uint32_t number = 0; map; ++number, map >>= 1)
    if (map & 1 && !stays_open(number, power_state)) MVK_mbi_endpoint_closed(MVK_mbi_endpoint(kMailbox, number));
}

void on_power_change(void*, std::uint32_t from, std::uint32_t to) {
  if (from == to) return;
  if (to == MVK_POWER_ON) connect();
  if (from == MVK_POWER_ON) disconnect(to);
}

std::uint32_t host_code(std::uint32_t power_state) {
  switch (power_state) {
    case MVK_POWER_SLEEP_3:
      return 0x1;
    case MVK_POWER_SLEEP_4:
      return 0x3;
    case MVK_POWER_RETENTION_7:
      return 0x203;
    case MVK_POWER_RETENTION_8:
      return 0x201;
    case MVK_POWER_REDUCED:
      return 0x10;
    case MVK_POWER_ON:
      return 0x20;
    default:
      return 0;
  }
}

// The processor may be about to stop with interrupts masked, so that it must not block.
MVK_status send_power_state(_mvk_mgmt_type type, std::uint32_t state, std::uint32_t timeout) {
  if (!_mvk_mgmt.open) return MVK_ST_NO_DEVICE;
  MVK_status status;
  do status = _mvk_mgmt_send(type, host_code(state), timeout);
  while (status == MVK_ST_FULL);
  return status;
}

}  // namespace

MVK_status MVK_mgmt_open(MVK_mbi_endpoint_id endpoint) {
  _mvk_mgmt.endpoint = endpoint;
  _mvk_mgmt.state = _MVK_MGMT_DOWN;
  _mvk_mgmt.open = true;
  const MVK_status status = _mvk_mgmt_listen();
  return status == MVK_ST_OK ? MVK_power_register_handler(on_power_change, nullptr) : status;
}

MVK_status MVK_mgmt_send_power_report(std::uint32_t state) {
  return send_power_state(_MVK_MGMT_POWER_REPORT, state, state == MVK_POWER_ON ? MVK_MBI_FOREVER : 0);
}

MVK_status MVK_mgmt_send_power_ack(std::uint32_t state) {
  const MVK_status status = send_power_state(_MVK_MGMT_HOST_POWER, state, 0);
  if (status != MVK_ST_OK || state != MVK_POWER_ON) return status;
  _mvk_mgmt.awake_reported = true;
  MVK_thread_wake(&_mvk_mgmt);
  return status;
}

void MVK_mgmt_wait_started() {
  MVK_thread_wait(&_mvk_mgmt, [] { return _mvk_mgmt.awake_reported; });
}

bool MVK_mgmt_is_up() { return _mvk_mgmt.state > _MVK_MGMT_HELLO_SENT && _mvk_mgmt.awake_reported; }

MVK_status _mvk_mgmt_send(_mvk_mgmt_type type, std::uint64_t payload, std::uint32_t timeout) {
  return MVK_mbi_send(_mvk_mgmt.endpoint, std::uint64_t{type} << _MVK_MGMT_TYPE_SHIFT | payload, timeout);
}
