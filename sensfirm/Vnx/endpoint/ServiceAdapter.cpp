/*
 * Links services to one endpoint and wraps what they send into messages. bind fills the table of
 * services and keys, which the calls for subscription and state then walk. Reports and responses
 * get a prefix with a number from the same counter, and go to the endpoint's queue as a list of at
 * most 16 buffers.
 */
#include "sensfirm/Vnx/endpoint/ServiceAdapter.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "sensfirm/Vnx/endpoint/IopRingBuffer.h"
#include "sensfirm/Vnx/profile/Vnx_profile_host_wake.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

using Message = std::array<VnxBuffer, IopRingBuffer::kMaxBuffers>;

}  // namespace

void ServiceAdapter::bind(VnxServiceRow* row, std::uint32_t key) {
  if (count_ == bindings_.size()) Vnx_panic_assert("EndpointAdapter", 33, count_);
  // Row and key must both be unique, since sendReport looks up the key by the row.
  for (const ServiceBinding& binding : bound())
    if (binding.row == row || binding.key == key) MVK_panic("bad endpoint connection");
  bindings_[count_].row = row;
  bindings_[count_].key = key;
  ++count_;
}

void ServiceAdapter::subscribeAll() {
  for (const ServiceBinding& binding : bound())
    Vnx_service_internal_command(binding.row, VNX_COMMAND_SUBSCRIBE_ENDPOINT, endpoint_);
}

void ServiceAdapter::stateChanged(std::uint32_t mode) {
  for (const ServiceBinding& binding : bound())
    Vnx_service_internal_command(binding.row, VNX_COMMAND_ENABLE_ENDPOINT, endpoint_, mode);
}

bool ServiceAdapter::sendReport(VnxServiceRow* row, std::uint32_t index, std::uint32_t flags, VnxBuffers buffers) {
  struct {
    VnxMessagePrefix prefix;
    VnxPacketHeader header;
  } start;
  // The first buffer must hold the whole packet header. At most 15 buffers are taken, since the
  // first may be split in two: header and rest, and 14 more make 16.
  if (buffers.empty() || buffers[0].length < sizeof start.header || buffers.size() >= Message().size()) return false;
  Vnx_request_prefix_init(&start.prefix, counter_++, Vnx_get_current_timestamp());
  // The header is copied, so the flag below can be set without touching the caller's data.
  std::memcpy(&start.header, buffers[0].data, sizeof start.header);
  // Marks the packet that asks for a wake while the endpoint isn't open. Camera firmware is left
  // out.
  if (flags & VNX_FLAG_WAKE && endpoint_->state != HostEndpoint::kOpen &&
      endpoint_->kind != HostEndpoint::kCameraFirmware) {
    Vnx_profile_host_wake(index, endpoint_);
    start.header.flags |= VnxPacketHeader::kWokeHost;
  }

  Message message{{{&start, sizeof start}}};
  auto* end = message.begin() + 1;
  // A packet that is just a header adds no empty buffer.
  if (const std::uint32_t rest = buffers[0].length - sizeof start.header)
    *end++ = {static_cast<const std::uint8_t*>(buffers[0].data) + sizeof start.header, rest};
  end = std::ranges::copy(buffers.subspan(1), end).out;

  const auto sender = std::ranges::find(bound(), row, &ServiceBinding::row);
  const bool known = sender != bound().end();
  // With a single binding its key is used whatever the row. With more, an unknown row gets key 0.
  const std::uint32_t key = count_ == 1 ? bindings_[0].key : known ? sender->key : 0;
  // The index goes along as the wake value, which a report keeps while it is stored.
  return endpoint_->enqueueReport(key, {message.begin(), end}, flags, index);
}

void ServiceAdapter::_sendResponse(std::uint32_t key, std::uint32_t code, std::uint16_t index, VnxStatus status,
                                   VnxBuffers reply) {
  constexpr std::size_t kOwnBuffers = 2;  // in front of the reply
  std::uint32_t length = 0;
  // Counts the reply alone, without prefix and header.
  for (const VnxBuffer& buffer : reply) length += buffer.length;
  VnxMessagePrefix prefix;
  Vnx_request_prefix_init(&prefix, counter_++);
  VnxResponseHeader header;
  Vnx_response_header_init(&header, static_cast<std::uint16_t>(code), index, status, length);

  Message message{{{&prefix, sizeof prefix}, {&header, sizeof header}}};
  // Two of the 16 places are taken, so a reply may have up to 14 buffers.
  const bool fits = reply.size() <= message.size() - kOwnBuffers;
  if (fits) std::ranges::copy(reply, message.begin() + kOwnBuffers);
  // A reply with too many buffers isn't queued and ends in the same log line as a full queue. The
  // caller isn't told.
  if (!fits || !endpoint_->enqueueReport(key, {message.data(), kOwnBuffers + reply.size()}, VNX_FLAG_RESPONSE, 0))
    Vnx_log(1, "EndpointAdapter", 378, "%s: queue is full (%#x)", "_sendResponse", 0);
}
