#pragma once

#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/endpoint/ReportRing.h"
#include "sensfirm/Vnx/endpoint/RingSizes.h"

// An endpoint with a ring for reports and one for requests. How the peer gets to know of them, and of what is in them,
// is up to the derived classes.
class SharedMemoryEndpoint : public HostEndpoint {
 public:
  using HostEndpoint::HostEndpoint;

  static RingSizes lookupConfig(const HostEndpoint& endpoint);

  void open() override { setState(kOpen); }
  void attach(RunLoop* runLoop) override;
  bool enqueueReport(std::uint32_t key, VnxBuffers buffers, std::uint32_t reportFlags,
                     std::uint32_t wakeValue) override;
  void receive() override;
  void setNotifyThreshold(std::int16_t records) override { reports_.setNotifyThreshold(records); }
  void flushNotify() override { reports_.flushNotify(); }
  void setActive(bool) override {}

 protected:
  void setState(State newState);           // and tells the services
  bool changeState(State from, State to);  // the same, but false when the state is another one
  void attachReports(void* memory, std::uint32_t size);
  void attachRequests(void* memory, std::uint32_t size) { requests_.init(memory, size, true, layout()); }
  std::uint32_t mappingFlags() const;  // of the shared memory

  ReportRing reports_{this};
  IopRingBuffer requests_;

 private:
  IopRingLayout layout() const;
  bool queue(std::uint32_t key, VnxBuffers buffers, std::uint32_t reportFlags);

  MVK_lock receiveLock_;
};
