#include "sensfirm/Vnx/smc/SMCControl.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/board/XWQ_target_smc_request.h"
#include "sensfirm/Vnx/endpoint/EndpointStore.h"
#include "sensfirm/Vnx/endpoint/InterruptSharedMemoryEndpoint.h"
#include "sensfirm/Vnx/endpoint/LinkRecord.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_mc.h"
#include "sensfirm/kernel/MVK_vm.h"

namespace {

constexpr char kSource[] = "SMC";

constexpr std::uint32_t kRingBytes = 2048;
alignas(kIopItemAlignment) std::uint8_t transmitRing[kRingBytes];
alignas(kIopItemAlignment) std::uint8_t receiveRing[kRingBytes];

VnxStatus fail(int line, VnxStatus status) {
  Vnx_log_failure(kSource, line, status);
  return status;
}

std::uint64_t physicalAddress(const void* ring, int line, const char* failure) {
  std::uint64_t physical;
  if (MVK_vm_virt_to_phys(ring, &physical) != MVK_ST_OK) Vnx_panic_assert(kSource, line, failure);
  return physical;
}

}  // namespace

VnxService* Services::systemManagementControl() {
  static SMCControl service;
  return &service;
}

VnxStatus SMCControl::start(RunLoop*) {
  doorbell_.open();
  return VNX_ST_OK;
}

void SMCControl::ready(RunLoop* runLoop) {
  HostEndpoint* found = EndpointStore::findEndpoint(HostEndpoint::kSystemManagementController, "smc");
  link_ = static_cast<InterruptSharedMemoryEndpoint*>(found);
  runLoop_ = runLoop;
  Vnx_log(1, kSource, 46, "%s service ready!!\n", "smc-control");
}

VnxStatus SMCControl::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == kPlace) return giveRings(out, length);
  return VnxService::getProperty(key, out, length, extra);
}

VnxStatus SMCControl::giveRings(void* out, std::uint32_t* length) {
  if (!link_ || link_->hasSharedMemory()) return fail(147, VNX_ST_ERROR);
  if (*length < sizeof(LinkRecord)) return VNX_ST_NO_ROOM;
  MVK_mc_cookie cookies[2];  // forgotten: the rings stay shared for good
  if (MVK_mc_create(transmitRing, kRingBytes, &cookies[0], 0) != MVK_ST_OK) return fail(155, VNX_ST_NO_MEMORY);
  if (MVK_mc_create(receiveRing, kRingBytes, &cookies[1], 0) != MVK_ST_OK) {
    MVK_mc_release(cookies[0]);
    return fail(155, VNX_ST_NO_MEMORY);
  }
  link_->initOwnMemory(transmitRing, kRingBytes, receiveRing, kRingBytes);

  LinkRecord place{};
  place.reports = physicalAddress(transmitRing, 160, "Tx vadd -> paddr translation error!");
  place.reportsSize = kRingBytes;
  place.requests = physicalAddress(receiveRing, 163, "Rx vadd -> paddr translation error!");
  place.requestsSize = kRingBytes;
  return Vnx_answer(out, length, place);
}

VnxStatus SMCControl::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  struct {
    std::uint32_t level;
    std::uint16_t selector;
    std::uint16_t unused;
  } pin;
  switch (key) {
    case kEnabled:
      return enable(data, length);
    case kPlace:
      return connect(data, length);
    case kWritePin:
      if (length != sizeof pin || !Vnx_read(data, length, &pin)) return fail(120, VNX_ST_BAD_ARGUMENT);
      XWQ_target_smc_request(pin.selector, pin.level, nullptr, nullptr);
      return VNX_ST_OK;
    default:
      return VnxService::setProperty(key, data, length, extra);
  }
}

VnxStatus SMCControl::connect(const void* data, std::uint32_t length) {
  LinkRecord place;
  if (length != sizeof place || !Vnx_read(data, length, &place)) return fail(83, VNX_ST_BAD_ARGUMENT);
  if (!link_ || link_->isReady() || (place.hasRings() && link_->hasSharedMemory())) return fail(84, VNX_ST_ERROR);
  if (!link_->hasInterrupt() && !place.hasFreeLine()) return fail(84, VNX_ST_BAD_ARGUMENT);

  // The interrupt comes last: it can't be taken back when the memory is refused.
  if (place.hasRings()) {
    const VnxStatus status =
        link_->initSharedMemory({place.reports, place.reportsSize}, {place.requests, place.requestsSize});
    if (status != VNX_ST_OK) return fail(109, status);
  }
  if (!doorbell_.set(place.doorbell, place.doorbellValue)) Vnx_log_failure(kSource, 519);
  const auto rung = [](void* self, std::uint32_t) { static_cast<SMCControl*>(self)->doorbell_.ring(); };
  if (!link_->hasInterrupt()) link_->initInterrupt(rung, this, MVK_peripheral_interrupt(place.lineNumber()));
  return VNX_ST_OK;
}

VnxStatus SMCControl::enable(const void* data, std::uint32_t length) {
  std::uint8_t enabled;
  if (!Vnx_read(data, length, &enabled)) return VNX_ST_BAD_ARGUMENT;
  if (!link_ || !link_->isReady()) return fail(64, VNX_ST_ERROR);
  if (!link_->isStarted()) link_->start(runLoop_);
  if (enabled) link_->setActive(true);
  return VNX_ST_OK;
}
