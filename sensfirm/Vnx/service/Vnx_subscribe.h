#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

class HostEndpoint;
struct VnxServiceRow;

// Services publish packets, subscribers get them on the publisher's thread. They must be quick, and must not subscribe
// or unsubscribe anybody.
//
// `data` starts with the packet's header, which `length` counts, except for codes 224, 238, 244 and 247: their data is
// the publisher's own. `flags` is a routing index and VnxReportFlag. Links to other processors deliver what they get
// without any header, which then is null.
using VnxDataCallback = void (*)(void* context, VnxServiceRow* row, const VnxPacketHeader* header,
                                 std::uint32_t headerLength, const void* data, std::uint32_t length,
                                 std::uint32_t flags);

// `identity` tells subscriptions apart. The same one twice is one subscription.
VnxStatus Vnx_service_register_data_callback(VnxServiceRow* row, VnxDataCallback callback, void* context,
                                             void* identity);

// Up to VNX_POSTED_BYTES, or any number for the codes above.
inline constexpr std::uint32_t VNX_POSTED_BYTES = 232;
void Vnx_service_post_data(VnxServiceRow* row, std::uint32_t code, std::uint32_t flags, std::uint64_t time,
                           const void* data, std::uint32_t length);
void Vnx_service_post_wake_hint(VnxServiceRow* row, std::uint32_t flags, std::uint64_t time, const void* data,
                                std::uint32_t length);  // as VNX_REPORT_SERVICE_DATA

// The callback with which an endpoint, as context and identity, gets a service's packets for its host.
void Vnx_endpoint_forward(void* endpoint, VnxServiceRow* row, const VnxPacketHeader* header, std::uint32_t headerLength,
                          const void* data, std::uint32_t length, std::uint32_t flags);
void Vnx_service_remove_endpoint_callback(VnxServiceRow* row, HostEndpoint* endpoint);
