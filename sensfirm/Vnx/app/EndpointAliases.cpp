#include "sensfirm/Vnx/app/EndpointAliases.h"

#include <cstring>

#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"

namespace {

struct Alias {
  const char* endpoint;
  HostEndpoint::Kind kind;
  std::uint32_t key;
  const char* service;
};

constexpr Alias kAliases[] = {
    {"misc", HostEndpoint::kHost, 0, "VnxApp"},
    {"misc", HostEndpoint::kHost, 1, "wexolcontrol"},
    {"misc", HostEndpoint::kHost, 2, "i2c"},
    {"misc", HostEndpoint::kHost, 3, "baseband"},
    {"misc", HostEndpoint::kHost, 4, "smc-control"},
    {"aggregate1", HostEndpoint::kHost, 0, "gesture"},
    {"aggregate1", HostEndpoint::kHost, 1, "orientation"},
    {"aggregate1", HostEndpoint::kHost, 2, "wakehint"},
    {"aggregate2", HostEndpoint::kHost, 0, "zemra"},
    {"aggregate2", HostEndpoint::kHost, 1, "xwq-smart-cover"},
};

}  // namespace

bool Vnx_endpoint_serves(const HostEndpoint& endpoint, const VnxServiceRow& row, std::uint32_t* key) {
  bool isShared = false;
  for (const Alias& alias : kAliases) {
    if (alias.kind != endpoint.kind || std::strcmp(alias.endpoint, endpoint.name)) continue;
    isShared = true;
    if (std::strcmp(alias.service, row.name)) continue;
    *key = alias.key;
    return true;
  }
  *key = row.id;
  return !isShared && !std::strcmp(row.name, endpoint.name);
}
