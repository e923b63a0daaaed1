#include "sensfirm/Vnx/app/ServicePhases.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/app/EndpointAliases.h"
#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/kernel/MVK_cxx.h"

namespace {

constexpr std::uint32_t kNoId = 0xffffffff;

bool isLive(const VnxServiceRow& row) { return !(row.flags & VNX_SERVICE_DROPPED); }

void markResult(VnxServiceRow& row, VnxStatus status, std::uint32_t flagOfSuccess = 0) {
  row.flags |= status == VNX_ST_OK ? flagOfSuccess : VNX_SERVICE_DROPPED;
}

void registerServices(std::span<VnxServiceRow> table) {
  const auto count = static_cast<std::size_t>(std::ranges::count_if(table, isLive));
  if (!count) return;
  auto** const rows = static_cast<VnxServiceRow**>(MVK_cxx_new_array(count * sizeof(VnxServiceRow*)));
  VnxServiceRow** next = rows;
  for (const std::uint32_t group : {std::uint32_t{0}, std::uint32_t{VNX_SERVICE_INFRASTRUCTURE}})
    for (VnxServiceRow& row : table)
      if (isLive(row) && (row.flags & VNX_SERVICE_INFRASTRUCTURE) == group) *next++ = &row;
  Vnx_registered_services = {rows, count};
}

}  // namespace

void ServicePhases::start(std::span<VnxServiceRow> table) {
  for (VnxServiceRow& row : table)
    if (isLive(row)) init(row);
  for (VnxServiceRow& row : table)
    if (isLive(row)) probe(row);
  startBest(table);
  registerServices(table);
}

void ServicePhases::init(VnxServiceRow& row) {
  if (row.id == kNoId) row.id = nextId_++;
  markResult(row, Vnx_service_internal_command(&row, VNX_COMMAND_INIT, runLoop_, &row));
}

void ServicePhases::probe(VnxServiceRow& row) {
  std::uint32_t score = row.score;
  markResult(row, Vnx_service_internal_command(&row, VNX_COMMAND_PROBE, runLoop_, &score));
  row.score = static_cast<std::uint16_t>(score);
}

// Services of one name are alternatives for different boards. Equally good ones all start.
void ServicePhases::startBest(std::span<VnxServiceRow> table) {
  for (VnxServiceRow& row : table) {
    if (!isLive(row)) continue;
    const auto isBetter = [&](const VnxServiceRow& other) {
      return isLive(other) && other.score > row.score && !std::strcmp(other.name, row.name);
    };
    if (std::ranges::any_of(table, isBetter))
      row.flags |= VNX_SERVICE_DROPPED;
    else
      markResult(row, Vnx_service_internal_command(&row, VNX_COMMAND_START, runLoop_), VNX_SERVICE_STARTED);
  }
}

void ServicePhases::attachEndpoints() {
  for (HostEndpoint* endpoint = HostEndpoint::newest; endpoint; endpoint = endpoint->next) endpoint->open();
  for (HostEndpoint* endpoint = HostEndpoint::newest; endpoint; endpoint = endpoint->next) attach(endpoint);
}

void ServicePhases::attach(HostEndpoint* endpoint) {
  for (VnxServiceRow* row : Vnx_registered_services) {
    std::uint32_t key;
    if (row->flags & VNX_SERVICE_LOCAL || !Vnx_endpoint_serves(*endpoint, *row, &key)) continue;
    endpoint->adapter->bind(row, key);
    Vnx_service_internal_command(row, VNX_COMMAND_ATTACH_ENDPOINT, endpoint, endpoint->kind, endpoint->name);
  }
  if (endpoint->flags & HostEndpoint::kStartedByService) return;
  if (endpoint->flags & HostEndpoint::kStartsWithoutPeer)
    endpoint->start(runLoop_);
  else
    endpoint->attach(runLoop_);
}

void ServicePhases::finish() {
  for (VnxServiceRow* row : Vnx_registered_services) Vnx_service_internal_command(row, VNX_COMMAND_READY, runLoop_);
  for (VnxServiceRow* row : Vnx_registered_services)
    if (!(row->flags & VNX_SERVICE_LOCAL)) Vnx_service_internal_command(row, VNX_COMMAND_ANNOUNCE, runLoop_);
}
