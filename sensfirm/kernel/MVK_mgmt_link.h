#pragma once

#include "sensfirm/kernel/MVK_mbi.h"

// What the parts of the link management share. Threads wait for the object until a state is reached.
enum _mvk_mgmt_state : std::uint32_t {
  _MVK_MGMT_DOWN = 1,
  _MVK_MGMT_HELLO_SENT = 2,
  _MVK_MGMT_HELLO_RECEIVED = 3,
  _MVK_MGMT_UP = 4,
  _MVK_MGMT_BAD_VERSION = 0x1000,
};

struct _mvk_mgmt_link {
  MVK_mbi_endpoint_id endpoint;
  bool open;
  bool awake_reported;  // to the host, since the system is up
  std::uint32_t state;
  std::uint64_t host_hello;  // for a debugger
};
extern _mvk_mgmt_link _mvk_mgmt;

// The message word has the type in bits 52 to 55, above the payload.
inline constexpr unsigned _MVK_MGMT_TYPE_SHIFT = 52;
enum _mvk_mgmt_type : std::uint32_t {
  _MVK_MGMT_HELLO = 1,
  _MVK_MGMT_HOST_HELLO = 2,
  _MVK_MGMT_PING = 3,
  _MVK_MGMT_PING_REPLY = 4,
  _MVK_MGMT_ENDPOINT = 5,
  _MVK_MGMT_REQUEST_POWER = 6,
  _MVK_MGMT_POWER_REPORT = 7,
  _MVK_MGMT_ENDPOINT_MAP = 8,
  _MVK_MGMT_KEEP_AWAKE = 10,
  _MVK_MGMT_HOST_POWER = 11,
};
MVK_status _mvk_mgmt_send(_mvk_mgmt_type type, std::uint64_t payload, std::uint32_t timeout);
inline constexpr std::uint32_t _MVK_MGMT_VERSION = 10;

MVK_status _mvk_mgmt_listen();  // to the host
