#pragma once

#include "sensfirm/Vnx/endpoint/EndpointStore.h"
#include "sensfirm/Vnx/endpoint/ReportRing.h"

// The store of an endpoint that has a history: a ring which the host reads when it likes.
class HistoryStore : public EndpointStore {
 public:
  HistoryStore(ReportStore* reports, HostEndpoint* endpoint) : EndpointStore(reports), ring_(endpoint) {}

  void attachHistoryRing(HostEndpoint* endpoint, void* memory, std::uint32_t size, std::uint32_t depth) override;
  bool keep(const Report& report, VnxBuffers buffers) override;
  bool sendToHistory(std::uint32_t key, VnxBuffers buffers) override;

 private:
  ReportRing ring_;
};
