#include "sensfirm/Vnx/endpoint/EndpointStore.h"

#include <cstring>

#include "sensfirm/Vnx/endpoint/ReportStore.h"
#include "sensfirm/kernel/MVK_panic.h"

void EndpointStore::attachHistoryRing(HostEndpoint*, void*, std::uint32_t, std::uint32_t) {
  MVK_panic("not supported");
}

bool EndpointStore::keep(const Report& report, VnxBuffers buffers) { return reports_->keep(report, buffers); }

std::uint32_t EndpointStore::replay(const HostEndpoint* endpoint, std::uint32_t maximum) {
  return reports_->replay(endpoint, maximum);
}

std::optional<std::uint32_t> EndpointStore::wakeValueFor(const HostEndpoint* endpoint) {
  return reports_->wakeValueFor(endpoint);
}

bool EndpointStore::sendToHistory(std::uint32_t, VnxBuffers) { MVK_panic("not supported"); }

HostEndpoint* EndpointStore::findEndpoint(HostEndpoint::Kind kind, const char* name) {
  HostEndpoint* endpoint = HostEndpoint::newest;
  while (endpoint && (endpoint->kind != kind || std::strcmp(endpoint->name, name) != 0)) endpoint = endpoint->next;
  return endpoint;
}
