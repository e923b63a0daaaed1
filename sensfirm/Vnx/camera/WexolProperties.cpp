// The properties by which the host sets the link up, opens, closes and suspends it.

#include "sensfirm/Vnx/camera/Wexol.h"
#include "sensfirm/Vnx/endpoint/InterruptSharedMemoryEndpoint.h"
#include "sensfirm/Vnx/endpoint/LinkRecord.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/ScopedLock.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

VnxStatus fail(VnxStatus status) {
  Vnx_log_failure("Wexol", 0, status);
  return status;
}

}  // namespace

VnxStatus Wexol::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == kStatistics) return Vnx_answer(out, length, statistics_);
  return VnxService::getProperty(key, out, length, extra);
}

VnxStatus Wexol::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (!link_) return fail(VNX_ST_NO_DEVICE);
  if (key == kSuspended) return setSuspended(data, length);
  if (isSuspended_) return VNX_ST_NOT_READY;
  switch (key) {
    case kStatistics: {
      const ScopedLock guard(&link_->lock);
      statistics_ = {};
      return VNX_ST_OK;
    }
    case kOpen:
      return setOpen(data, length);
    case kSetUp:
      return setUp(data, length);
    default:
      return VnxService::setProperty(key, data, length, extra);
  }
}

VnxStatus Wexol::setSuspended(const void* data, std::uint32_t length) {
  std::uint32_t suspended;
  if (!Vnx_read(data, length, &suspended)) return fail(VNX_ST_BAD_ARGUMENT);
  const ScopedLock guard(&link_->lock);
  isSuspended_ = suspended;
  if (!suspended) return VNX_ST_OK;  // and stays closed
  if (link_->isStarted()) link_->setActive(false);
  isOpen_ = false;
  return VNX_ST_OK;
}

VnxStatus Wexol::setUp(const void* data, std::uint32_t length) {
  LinkRecord place;
  if (length != sizeof place || !Vnx_read(data, length, &place)) return fail(VNX_ST_BAD_ARGUMENT);
  if (link_->isReady() || link_->isStarted()) return fail(VNX_ST_NOT_READY);
  if (!doorbell_.set(place.doorbell, place.doorbellValue)) return fail(VNX_ST_BAD_ARGUMENT);
  if (!place.hasRings()) return VNX_ST_OK;
  if (!place.hasFreeLine()) return fail(VNX_ST_BAD_ARGUMENT);

  // The interrupt comes last: it can't be taken back when the memory is refused.
  const VnxStatus status =
      link_->initSharedMemory({place.reports, place.reportsSize}, {place.requests, place.requestsSize});
  if (status != VNX_ST_OK) return fail(status);
  const auto rung = [](void* self, std::uint32_t) { static_cast<Wexol*>(self)->ring(); };
  link_->initInterrupt(rung, this, MVK_peripheral_interrupt(place.lineNumber()));
  return VNX_ST_OK;
}

VnxStatus Wexol::setOpen(const void* data, std::uint32_t length) {
  std::uint32_t open;
  if (!Vnx_read(data, length, &open, sizeof(Type))) return fail(VNX_ST_BAD_ARGUMENT);
  if (!link_->isReady()) return fail(VNX_ST_NOT_READY);
  if (!link_->isStarted()) link_->start(runLoop_);
  {
    const ScopedLock guard(&link_->lock);
    if (isSuspended_) return VNX_ST_NOT_READY;  // by the peer, meanwhile
    if (open) link_->resetRings();
    link_->setActive(open);
    isOpen_ = open;
  }
  if (!open) Vnx_service_internal_command(record(), VNX_COMMAND_BROADCAST, VNX_EVENT_LINK_CLOSED, open);
  return VNX_ST_OK;
}
