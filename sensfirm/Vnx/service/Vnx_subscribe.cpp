#include "sensfirm/Vnx/service/Vnx_subscribe.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/service/Subscribers.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint32_t kReportCodes = 0xc0;  // bits of the codes from 192 on

constexpr bool isPassedByReference(std::uint32_t code) {
  return code == 224 || code == VNX_REPORT_AUDIO || code == VNX_REPORT_INTERNAL || code == 247;
}

constexpr bool staysInFirmware(std::uint32_t code) {
  return code == VNX_REPORT_UNFILTERED_ACCEL || code == VNX_REPORT_INTERNAL;
}

}  // namespace

VnxStatus Vnx_service_register_data_callback(VnxServiceRow* row, VnxDataCallback callback, void* context,
                                             void* identity) {
  constexpr int kFirstLine = 771;
  const bool given[] = {row != nullptr, callback != nullptr, context != nullptr, identity != nullptr};
  const auto* missing = std::ranges::find(given, false);
  if (missing != std::end(given)) {
    Vnx_log_failure("vnx", kFirstLine + static_cast<int>(missing - given));
    return VNX_ST_BAD_ARGUMENT;
  }
  Subscribers::add(row, {.identity = identity, .callback = callback, .context = context});
  return VNX_ST_OK;
}

void Vnx_service_remove_endpoint_callback(VnxServiceRow* row, HostEndpoint* endpoint) {
  if (!row) return Vnx_log_failure("vnx", 795);
  if (!endpoint) return Vnx_log_failure("vnx", 796);
  Subscribers::remove(row, {.identity = endpoint, .callback = Vnx_endpoint_forward, .context = endpoint});
}

void Vnx_service_post_data(VnxServiceRow* row, std::uint32_t code, std::uint32_t flags, std::uint64_t time,
                           const void* data, std::uint32_t length) {
  if (!row) return;
  struct [[gnu::packed]] {
    VnxPacketHeader header;
    std::uint8_t payload[VNX_POSTED_BYTES];
  } packet;
  Vnx_packet_header_init(&packet.header, static_cast<std::uint16_t>(code), length, VNX_KIND_REPORT, 0);
  packet.header.time = time;
  if ((code & kReportCodes) == kReportCodes) flags |= VNX_FLAG_REPORT_CODE;
  if (isPassedByReference(code)) return Subscribers::deliver(row, &packet.header, data, length, flags);

  if (length > sizeof packet.payload) Vnx_panic_assert("vnx", 247, length);
  if (length) std::memcpy(packet.payload, data, length);
  Subscribers::deliver(row, &packet.header, &packet, sizeof packet.header + length, flags);
}

void Vnx_service_post_wake_hint(VnxServiceRow* row, std::uint32_t flags, std::uint64_t time, const void* data,
                                std::uint32_t length) {
  Vnx_service_post_data(row, VNX_REPORT_SERVICE_DATA, flags, time, data, length);
}

void Vnx_endpoint_forward(void* endpoint, VnxServiceRow* row, const VnxPacketHeader* header, std::uint32_t headerLength,
                          const void* data, std::uint32_t length, std::uint32_t flags) {
  if (staysInFirmware(header->code)) return;
  const VnxBuffer buffers[] = {{header, headerLength}, {data, length}};
  const bool contiguous = data == header;
  static_cast<HostEndpoint*>(endpoint)->adapter->sendReport(row, Vnx_routing_index(flags), flags,
                                                            VnxBuffers(buffers).subspan(contiguous ? 1 : 0));
}
