// Carries out what the host says about power states and endpoints, and answers its pings.

#include "sensfirm/kernel/MVK_mgmt_link.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_workloop.h"

namespace {

MVK_workloop_source source;

void check(MVK_status status, int line) {
  MVK_assert(status == MVK_ST_OK, "MVK_ST_OK == status", "message_handlers", line);
}

[[noreturn]] void refuse(std::uint64_t message, MVK_status status) {
  MVK_panic("MGMT msg=0x%llx st=%x\n", static_cast<unsigned long long>(message), status);
}

std::uint32_t type_of(std::uint64_t message) { return message >> _MVK_MGMT_TYPE_SHIFT & 0xf; }
std::uint32_t low_word(std::uint64_t message) { return static_cast<std::uint32_t>(message); }

std::uint32_t power_state_of(std::uint64_t message) {
  const bool retention = message & 0x200;
  switch (message & 0xff) {
    case 0x00:
      return MVK_POWER_OFF;
    case 0x01:
    case 0x02:
      return retention ? MVK_POWER_RETENTION_8 : MVK_POWER_SLEEP_3;
    case 0x03:
      return retention ? MVK_POWER_RETENTION_7 : MVK_POWER_SLEEP_4;
    case 0x10:
      return MVK_POWER_REDUCED;
    case 0x20:
      return MVK_POWER_ON;
    default:
      return 0;
  }
}

void start_or_stop_endpoint(std::uint64_t message) {
  constexpr std::uint32_t kStop = 1;
  constexpr std::uint32_t kStart = 2;
  const auto endpoint = static_cast<MVK_mbi_endpoint_id>(message >> 32);
  switch (low_word(message)) {
    case kStart:
      return check(MVK_mbi_endpoint_ready(endpoint), 141);
    case kStop:
      return check(MVK_mbi_endpoint_closed(endpoint), 141);
    default:
      check(MVK_ST_NOT_SUPPORTED, 141);
  }
}

void take_host_power(std::uint32_t state) {
  if (state == MVK_power_host_target()) MVK_panic("Invalid AP power: %d\n", static_cast<int>(state));
  MVK_power_set_host_target(state);
}

MVK_status answer_ping(std::uint64_t message, std::uint32_t timeout) {
  return _mvk_mgmt_send(_MVK_MGMT_PING_REPLY, low_word(message), timeout);
}

// Runs in interrupt context. What takes longer is left to the work loop, as are pings whose answer has no room yet.
bool on_message(void*, std::uint64_t message) {
  switch (type_of(message)) {
    case 0:
    case _MVK_MGMT_POWER_REPORT:
    case 15:
      return true;
    case _MVK_MGMT_ENDPOINT:
      start_or_stop_endpoint(message);
      return true;
    case _MVK_MGMT_REQUEST_POWER:
      MVK_power_request_system_state(power_state_of(message));
      return true;
    case _MVK_MGMT_KEEP_AWAKE:
      MVK_power_keep_awake(!low_word(message));
      return true;
    case _MVK_MGMT_HOST_POWER:
      take_host_power(power_state_of(message));
      return true;
    case _MVK_MGMT_PING:
      if (answer_ping(message, 0) == MVK_ST_OK) return true;
      [[fallthrough]];
    default:
      MVK_workloop_source_signal(&source);
      return false;
  }
}

void set_state(_mvk_mgmt_state state) {
  _mvk_mgmt.state = state;
  MVK_thread_wake(&_mvk_mgmt);
}

std::uint64_t existing_endpoints() { return MVK_mbi_endpoint_map(_mvk_mgmt.endpoint >> 8); }

void take_hello(std::uint64_t message) {
  constexpr std::uint64_t kPayload = (std::uint64_t{1} << _MVK_MGMT_TYPE_SHIFT) - 1;
  if ((message >> 16 & 0xffff) != _MVK_MGMT_VERSION) {
    set_state(_MVK_MGMT_BAD_VERSION);
    refuse(message, MVK_ST_NOT_SUPPORTED);
  }
  _mvk_mgmt.host_hello = message & kPayload;
  set_state(_MVK_MGMT_HELLO_RECEIVED);
  check(_mvk_mgmt_send(_MVK_MGMT_ENDPOINT_MAP, existing_endpoints(), MVK_MBI_FOREVER), 58);
}

// The host may know endpoints that this firmware doesn't have.
void take_endpoint_map(std::uint64_t served) {
  served &= existing_endpoints() & ~std::uint64_t{1};
  for (std::uint32_t number = 0; served; ++number, served >>= 1)
    if (served & 1) check(MVK_mbi_endpoint_ready(_mvk_mgmt.endpoint + number), 161);
  set_state(_MVK_MGMT_UP);
}

void handle(std::uint64_t message) {
  switch (type_of(message)) {
    case _MVK_MGMT_HOST_HELLO:
      return take_hello(message);
    case _MVK_MGMT_PING:
      answer_ping(message, MVK_MBI_FOREVER);
      return;
    case _MVK_MGMT_PING_REPLY:
      refuse(message, MVK_ST_BAD_FUNCTION);
    case _MVK_MGMT_ENDPOINT_MAP:
      return take_endpoint_map(message);
    default:
      refuse(message, MVK_ST_NOT_SUPPORTED);
  }
}

bool serve(void*) {
  std::uint64_t message;
  while (MVK_mbi_receive(_mvk_mgmt.endpoint, &message, 0) == MVK_ST_OK) handle(message);
  return false;
}

}  // namespace

MVK_status _mvk_mgmt_listen() {
  MVK_workloop_source_init(&source, serve, nullptr);
  const MVK_status status = MVK_workloop_add_source(MVK_mbi_workloop(), &source);
  return status == MVK_ST_OK ? MVK_mbi_set_handler(_mvk_mgmt.endpoint, on_message, nullptr) : status;
}
