#include "sensfirm/Vnx/service/VnxService.h"

#include <cstring>

#include "sensfirm/Vnx/bus/BusDevice.h"
#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/service/VnxCommand.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint32_t kPropertyTag = 48;
constexpr std::uint32_t kPropertyDeviceInfo = 69;
constexpr std::uint32_t kServiceReports = 16;  // routing index of what services send by themselves

struct DeviceInfo {
  BusStatistics statistics;
  char service[8];  // the name's first characters, without a terminator
};
static_assert(sizeof(DeviceInfo) == 32);

}  // namespace

template <typename Ask>
VnxStatus VnxService::askExtensions(Ask ask) const {
  for (VnxServiceExtension* extension = extensions_.first(); extension; extension = extension->next) {
    const VnxStatus status = ask(extension);
    if (status != VNX_ST_UNSUPPORTED) return status;
  }
  return VNX_ST_UNSUPPORTED;
}

VnxStatus VnxService::init(RunLoop* runLoop) {
  for (VnxServiceExtension* extension = extensions_.first(); extension; extension = extension->next)
    if (const VnxStatus status = extension->init(runLoop)) return status;
  return VNX_ST_OK;
}

VnxStatus VnxService::probe(RunLoop*, std::uint32_t*) { return VNX_ST_OK; }

VnxStatus VnxService::start(RunLoop*) { return VNX_ST_OK; }

VnxStatus VnxService::openClient(VnxClient*) { return VNX_ST_UNSUPPORTED; }

VnxStatus VnxService::closeClient(VnxClient*) { return VNX_ST_UNSUPPORTED; }

void VnxService::ready(RunLoop*) {}

void VnxService::announce(RunLoop*) {
  if (!endpoint_ || endpoint_->kind != HostEndpoint::kHost) return;
  VnxAnnouncement announcement{.name = {}, .id = record_->id, .flags = record_->flags, .zero = 0};
  std::strncpy(announcement.name, record_->name, sizeof announcement.name - 1);
  VnxPacketHeader header;
  Vnx_packet_header_init(&header, VNX_REPORT_ANNOUNCE, sizeof announcement, VNX_KIND_REPORT, 0);
  const VnxBuffer buffers[] = {{&header, sizeof header}, {&announcement, sizeof announcement}};
  sendReport(buffers);
}

VnxStatus VnxService::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == kPropertyTag) {
    const VnxStatus status = Vnx_answer(out, length, record_->tag);
    if (status != VNX_ST_OK || !extensions_.first()) return status;
  }
  return askExtensions([&](VnxServiceExtension* e) { return e->getProperty(key, out, length, extra); });
}

VnxStatus VnxService::getDeviceInfoProperty(BusDevice* device, std::uint32_t key, void* out, std::uint32_t* length,
                                            void* extra) {
  if (key != kPropertyDeviceInfo) return VnxService::getProperty(key, out, length, extra);
  DeviceInfo info{};
  device->getStatistics(&info.statistics);
  std::memcpy(info.service, record_->name, strnlen(record_->name, sizeof info.service));
  return Vnx_answer(out, length, info);
}

VnxStatus VnxService::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  return askExtensions([&](VnxServiceExtension* e) { return e->setProperty(key, data, length, extra); });
}

VnxStatus VnxService::getPropertyByName(const char* name, void* out, std::uint32_t* length, void* extra) {
  return askExtensions([&](VnxServiceExtension* e) { return e->getPropertyByName(name, out, length, extra); });
}

VnxStatus VnxService::setPropertyByName(const char* name, const void* data, std::uint32_t length, void* extra) {
  return askExtensions([&](VnxServiceExtension* e) { return e->setPropertyByName(name, data, length, extra); });
}

VnxStatus VnxService::getDescriptor(void*, std::uint32_t, std::uint32_t*) { return VNX_ST_UNSUPPORTED; }

VnxStatus VnxService::readData(const void*, std::uint32_t, void*, std::uint32_t*, VnxRequest*) {
  return VNX_ST_UNSUPPORTED;
}

VnxStatus VnxService::writeData(const void*, std::uint32_t, void*, std::uint32_t*, VnxRequest*) {
  return VNX_ST_UNSUPPORTED;
}

VnxStatus VnxService::sendData(std::uint32_t, const void*, std::uint32_t, void*, const VnxSendCompletion*) {
  return VNX_ST_UNSUPPORTED;
}

void VnxService::broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third,
                           void* extra) {
  if (event == VNX_EVENT_PROPERTY_CHANGED) propertyChanged(first, second, third, extra);
}

VnxStatus VnxService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                     std::uint32_t* length) {
  return askExtensions(
      [&](VnxServiceExtension* e) { return e->processCommand(code, input, inputLength, out, length); });
}

void VnxService::endpointEvent(HostEndpoint* endpoint, std::uint32_t type, MVK_argument argument) {
  if (type == kAttached) {
    if (endpoint_) Vnx_panic_assert("VnxService", 450);
    endpoint_ = endpoint;
  } else if (type == kSubscribe) {
    if (endpoint && endpoint == endpoint_)
      Vnx_service_register_data_callback(record_, Vnx_endpoint_forward, endpoint, endpoint);
  } else if (type == kEnable) {
    const auto enabled = argument.as<std::uint32_t>();
    if (enabled <= 1) setEndpointEnabled(endpoint, enabled);
  }
}

void VnxService::setEndpointEnabled(HostEndpoint*, bool) {}

void VnxService::propertyChanged(MVK_argument, MVK_argument, MVK_argument, void*) {}

bool VnxService::matchUsage(std::uint32_t, std::uint32_t) { return false; }

void VnxService::sendReport(VnxBuffers buffers) {
  if (endpoint_) endpoint_->adapter->sendReport(record_, kServiceReports, 0, buffers);
}
