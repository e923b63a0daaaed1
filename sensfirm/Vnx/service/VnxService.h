#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/VnxClient.h"
#include "sensfirm/Vnx/service/VnxRequest.h"
#include "sensfirm/Vnx/service/VnxSendCompletion.h"
#include "sensfirm/Vnx/service/VnxServiceExtension.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/util/Chain.h"
#include "sensfirm/kernel/MVK_argument.h"

class BusDevice;
class HostEndpoint;
class RunLoop;
struct VnxServiceRow;

// Whatever the host or another service can address: a sensor, a link, a profiler. Everything reaches it as a command
// through its row's entry, on the sender's thread; the base turns commands into the operations below. Services are
// static and live for ever.
//
// Lengths of answers are passed as the room and come back as the length of the answer. Inputs come from the host too:
// read them with Vnx_read and answer with Vnx_answer.
class VnxService {
 public:
  constexpr VnxService() = default;
  VnxService(const VnxService&) = delete;
  VnxService& operator=(const VnxService&) = delete;

  static void entry(VnxService* service, MVK_argument input, MVK_argument inputLength, MVK_argument out,
                    MVK_argument outLength, VnxRequest* request, void* extra);

  // Start-up, in this order. A service that fails is dropped.
  virtual VnxStatus init(RunLoop* runLoop);
  virtual VnxStatus probe(RunLoop* runLoop, std::uint32_t* score);  // among services of one name the highest stays
  virtual VnxStatus start(RunLoop* runLoop);

  virtual VnxStatus openClient(VnxClient* client);
  virtual VnxStatus closeClient(VnxClient* client);

  virtual void ready(RunLoop* runLoop);     // all services are there
  virtual void announce(RunLoop* runLoop);  // to the host

  // `extra` is the caller's: the endpoint for requests of the host.
  virtual VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra);
  virtual VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra);
  // `extra` may be the VnxClient that the caller names; null when there is none of that key.
  virtual VnxStatus getPropertyByName(const char* name, void* out, std::uint32_t* length, void* extra);
  virtual VnxStatus setPropertyByName(const char* name, const void* data, std::uint32_t length, void* extra);
  virtual VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length);

  virtual VnxStatus readData(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length,
                             VnxRequest* request);
  virtual VnxStatus writeData(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length,
                              VnxRequest* request);
  // These complete the request; the base does so with what readData and writeData answer.
  virtual void readDataRequest(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* outLength,
                               VnxRequest* request);
  virtual void writeDataRequest(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* outLength,
                                VnxRequest* request);

  // The completion may be null. It is the caller's: whoever answers later copies it.
  virtual VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void* extra,
                             const VnxSendCompletion* completion);
  virtual void broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third, void* extra);
  virtual VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                   std::uint32_t* length);

  enum EndpointEvent : std::uint32_t { kAttached = 0, kSubscribe = 1, kEnable = 2 };
  virtual void endpointEvent(HostEndpoint* endpoint, std::uint32_t type, MVK_argument argument);
  virtual void setEndpointEnabled(HostEndpoint* endpoint, bool enabled);
  virtual void propertyChanged(MVK_argument first, MVK_argument second, MVK_argument third, void* extra);
  virtual bool matchUsage(std::uint32_t page, std::uint32_t usage);

  // An override completes its own commands and leaves the others to the base.
  virtual void dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                               VnxRequest* request, void* extra);

  VnxServiceRow* record() const { return record_; }     // from init on
  HostEndpoint* endpoint() const { return endpoint_; }  // null while it has none
  const Chain<VnxClient>& clients() const { return clients_; }
  void addExtension(VnxServiceExtension* extension) { extensions_.append(extension); }

 protected:
  // For getProperty of a service with a device on a bus: also answers how often that was used.
  VnxStatus getDeviceInfoProperty(BusDevice* device, std::uint32_t key, void* out, std::uint32_t* length, void* extra);

 private:
  template <typename Ask>
  VnxStatus askExtensions(Ask ask) const;

  bool dispatchInternal(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                        VnxRequest* request, void* extra);
  VnxStatus execute(VnxRequest* request, void* extra);
  VnxStatus getNamedProperty(VnxRequest* request, void* extra);
  VnxStatus setNamedProperty(const VnxRequest& request, void* extra);
  VnxStatus addClient(const VnxRequest& request);
  VnxStatus removeClient(const VnxRequest& request);
  VnxClient* findClient(std::uint64_t key) const;
  void sendReport(VnxBuffers buffers);

  VnxServiceRow* record_ = nullptr;
  HostEndpoint* endpoint_ = nullptr;
  Chain<VnxServiceExtension> extensions_;
  Chain<VnxClient> clients_;
};
