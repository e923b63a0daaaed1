#include "sensfirm/Vnx/endpoint/InterruptSharedMemoryEndpoint.h"

#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {
constexpr char kSource[] = "InterruptSharedMemoryEndpoint";
}

void InterruptSharedMemoryEndpoint::initInterrupt(DoorbellAction doorbell, void* context, MVK_interrupt_id line) {
  if (hasInterrupt()) Vnx_panic_assert(kSource, 112, "Interrupt already initialized!");
  doorbell_ = doorbell;
  doorbellContext_ = context;
  line_ = line;
  const auto rung = [](void* endpoint) {
    auto* self = static_cast<InterruptSharedMemoryEndpoint*>(endpoint);
    self->lastInterrupt_ = Vnx_get_current_timestamp();
    self->requestsWait_.signal();
  };
  const MVK_status status = MVK_interrupt_set_handler(line, rung, this);
  if (status != MVK_ST_OK) Vnx_panic_assert(kSource, 0, status);
}

VnxStatus InterruptSharedMemoryEndpoint::initSharedMemory(const Range& reports, const Range& requests) {
  if (hasSharedMemory()) Vnx_panic_assert(kSource, 63, "Shared Memory already initialized!");
  for (const Range& ring : {reports, requests})
    if (ring.size && ring.size <= sizeof(IopRingHeader)) return VNX_ST_BAD_ARGUMENT;
  VnxStatus status = VNX_ST_OK;
  if (reports.size) status = reportMemory_.map(reports.address, reports.size, mappingFlags());
  if (status == VNX_ST_OK && requests.size)
    status = requestMemory_.map(requests.address, requests.size, mappingFlags());
  if (status != VNX_ST_OK) {
    reportMemory_.release(false);
    return status;
  }
  initOwnMemory(reportMemory_.data(), reports.size, requestMemory_.data(), requests.size);
  return VNX_ST_OK;
}

void InterruptSharedMemoryEndpoint::initOwnMemory(void* reports, std::uint32_t reportsSize, void* requests,
                                                  std::uint32_t requestsSize) {
  if (hasSharedMemory()) Vnx_panic_assert(kSource, 33, "Shared Memory already initialized!");
  attachReports(reports, reportsSize);
  attachRequests(requests, requestsSize);
}

void InterruptSharedMemoryEndpoint::resetRings() {
  reports_.reset();
  requests_.reset();
}

void InterruptSharedMemoryEndpoint::start(RunLoop* runLoop) {
  if (!isReady()) MVK_panic("interrupt endpoint failed");
  const auto call = [](void* self) {
    static_cast<InterruptSharedMemoryEndpoint*>(self)->receive();
    return false;
  };
  requestsWait_.init(call, this);
  runLoop->addEventSource(&requestsWait_);
  ready = true;
  adapter->subscribeAll();
}

bool InterruptSharedMemoryEndpoint::enqueueReport(std::uint32_t key, VnxBuffers buffers, std::uint32_t reportFlags,
                                                  std::uint32_t wakeValue) {
  const MVK_lock_guard guard(&lock);
  if (state != kOpen || !reports_.isAttached()) return false;
  return SharedMemoryEndpoint::enqueueReport(key, buffers, reportFlags, wakeValue);
}

void InterruptSharedMemoryEndpoint::setActive(bool active) {
  const MVK_lock_guard guard(&lock);
  setState(active ? kWaking : kSuspending);
  if (active) {
    requestsWait_.enable();  // first: what the peer has signalled meanwhile comes as soon as the line is open
    MVK_interrupt_enable(line_);
  } else {
    MVK_interrupt_disable(line_);
    requestsWait_.disable();
  }
  setState(active ? kOpen : kClosed);
}

void InterruptSharedMemoryEndpoint::notify(std::uint32_t) { doorbell_(doorbellContext_, 0); }
