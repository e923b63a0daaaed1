#include "sensfirm/Vnx/service/Vnx_find.h"

#include <cstring>

#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

std::span<VnxServiceRow* const> Vnx_registered_services;

namespace {

template <typename Fits>
bool find(VnxServiceRow** out, Fits fits) {
  for (VnxServiceRow* row : Vnx_registered_services) {
    if (!fits(*row)) continue;
    *out = row;
    return true;
  }
  return false;
}

}  // namespace

bool Vnx_service_find_by_name(const char* name, VnxServiceRow** out) {
  return name && out && find(out, [&](const VnxServiceRow& row) { return !std::strcmp(row.name, name); });
}

bool Vnx_service_find_by_id(std::uint32_t id, VnxServiceRow** out) {
  return out && find(out, [&](const VnxServiceRow& row) { return row.id == id; });
}

bool Vnx_service_find(std::uint32_t usagePage, std::uint32_t usage, VnxServiceRow** out) {
  if (!out) {
    Vnx_log_failure("vnx", 421);
    return false;
  }
  return find(out, [&](const VnxServiceRow& row) {
    if (row.flags & VNX_SERVICE_INFRASTRUCTURE) return false;
    if (row.tag == 0xffffffff) Vnx_panic_assert("vnx", 427);
    return row.service->matchUsage(usagePage, usage);
  });
}
