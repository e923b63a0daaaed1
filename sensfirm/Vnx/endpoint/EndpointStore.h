#pragma once

#include <optional>

#include "sensfirm/Vnx/endpoint/HostEndpoint.h"

class ReportStore;

// Keeps an endpoint's reports while its host sleeps. Endpoints without a history share one object.
class EndpointStore {
 public:
  enum Mode : std::uint16_t {
    kDeliver = 0,       // is sent when the host is back
    kHistoryLater = 1,  // goes into the history when the others are sent
    kHistory = 2,       // ... at once
  };
  struct Report {
    HostEndpoint* endpoint;
    std::uint32_t key;
    std::uint32_t flags;
    std::uint32_t wakeValue;
    Mode mode;
  };

  explicit EndpointStore(ReportStore* reports) : reports_(reports) {}

  virtual void attachHistoryRing(HostEndpoint* endpoint, void* memory, std::uint32_t size, std::uint32_t depth);
  virtual bool keep(const Report& report, VnxBuffers buffers);
  // Sends what is kept, of one endpoint or of all, up to `maximum` reports unless that is 0. Returns their number.
  std::uint32_t replay(const HostEndpoint* endpoint, std::uint32_t maximum);
  // Of the endpoint's oldest report that is to be delivered; nothing when none is kept.
  std::optional<std::uint32_t> wakeValueFor(const HostEndpoint* endpoint);
  virtual bool sendToHistory(std::uint32_t key, VnxBuffers buffers);

  static HostEndpoint* findEndpoint(HostEndpoint::Kind kind, const char* name);  // or null

 protected:
  ReportStore* reports_;
};
