#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/service/VnxService.h"

enum VnxServiceFlag : std::uint32_t {
  VNX_SERVICE_DROPPED = 0x1,  // it failed to start, or another one of its name is better
  VNX_SERVICE_LOCAL = 0x2,    // has no endpoint and isn't announced
  VNX_SERVICE_STARTED = 0x4,
  VNX_SERVICE_INFRASTRUCTURE = 0x80000000,  // registered after the others, not found by usage
};

// A service as others refer to it: a row of the service table.
struct VnxServiceRow {
  const char* name = nullptr;
  std::uint32_t flags = 0;
  decltype(&VnxService::entry) entry = VnxService::entry;
  VnxService* service = nullptr;
  std::uint16_t score = 100;
  std::uint16_t subscribers = 0;  // the first one's index in the table of subscribers, 0 for none
  std::uint32_t id = 0xffffffff;  // assigned at start
  std::uint32_t tag = 0;          // four characters
  std::uint32_t zero = 0;
};
static_assert(sizeof(VnxServiceRow) == 48 && offsetof(VnxServiceRow, subscribers) == 34);

// The services that run, the infrastructure last. Set once, at start-up.
extern std::span<VnxServiceRow* const> Vnx_registered_services;
