#pragma once

#include <atomic>
#include <span>

#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/endpoint/ServiceBinding.h"
#include "sensfirm/Vnx/service/VnxPacket.h"

// The adapter of every endpoint. What is wrong with a request is answered with a status where that can be done, and
// logged otherwise.
class ServiceAdapter : public EndpointAdapter {
 public:
  ServiceAdapter(HostEndpoint* endpoint, std::span<ServiceBinding> bindings)
      : endpoint_(endpoint), bindings_(bindings) {}

  void bind(VnxServiceRow* row, std::uint32_t key) override;
  void subscribeAll() override;
  // The buffer is the caller's: a service that answers later copies what it needs.
  void parseRequests(std::uint32_t key, const void* buffer, std::uint32_t length, std::uint32_t argument) override;
  void refuseRequests(std::uint32_t key, const void* buffer, std::uint32_t length) override;
  bool sendReport(VnxServiceRow* row, std::uint32_t index, std::uint32_t flags, VnxBuffers buffers) override;
  void stateChanged(std::uint32_t mode) override;

 private:
  struct Packet {
    const std::uint8_t* payload() const { return start + sizeof header; }

    VnxPacketHeader header;
    const std::uint8_t* start;  // of the header in the request
  };

  std::span<ServiceBinding> bound() const { return bindings_.first(count_); }
  ServiceBinding* find(std::uint32_t key) const;

  void handle(ServiceBinding& binding, const Packet& packet, std::uint32_t argument);
  void execute(ServiceBinding& binding, const Packet& packet);
  void executeWithBuffers(ServiceBinding& binding, const Packet& packet);
  VnxStatus begin(ServiceBinding& binding, const Packet& packet, VnxRequest::Completion completion);
  void refuse(const ServiceBinding& binding, const Packet& packet, VnxStatus status);

  static void completed(void* adapter, VnxRequest* request, VnxStatus status, VnxBuffers reply);
  static void completedWithBuffers(void* adapter, VnxRequest* request, VnxStatus status, VnxBuffers reply);
  void finish(HostRequest* request, VnxStatus status, VnxBuffers reply);
  template <typename Action>
  void forEachPacket(std::uint32_t key, const void* buffer, std::uint32_t length, Action action);
  void _sendResponse(std::uint32_t key, std::uint32_t code, std::uint16_t index, VnxStatus status, VnxBuffers reply);

  HostEndpoint* endpoint_;
  std::atomic<std::uint32_t> counter_ = 0;  // of messages to the host
  std::span<ServiceBinding> bindings_;
  std::uint8_t count_ = 0;
};
