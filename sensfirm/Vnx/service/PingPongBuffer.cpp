#include "sensfirm/Vnx/service/PingPongBuffer.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_heap.h"

namespace {
constexpr std::uint64_t kCacheLine = 64;  // the halves share none
}

VnxStatus PingPongBuffer::create(std::uint64_t hostAddress, std::uint32_t size, std::uint32_t itemSize,
                                 PingPongBuffer** out) {
  void* memory = MVK_malloc(sizeof(PingPongBuffer));
  if (!memory) return VNX_ST_NO_ROOM;
  auto* buffer = new (memory) PingPongBuffer;
  buffer->halfSize_ = (itemSize + sizeof(ItemHeader) + kCacheLine - 1) & ~(kCacheLine - 1);
  const VnxStatus status = buffer->map(hostAddress, size);
  if (status == VNX_ST_OK)
    *out = buffer;
  else
    buffer->destroy();
  return status;
}

VnxStatus PingPongBuffer::map(std::uint64_t hostAddress, std::uint32_t size) {
  return size < kControlBytes + 2 * halfSize_ ? VNX_ST_BAD_ARGUMENT : memory_.map(hostAddress, size);
}

void PingPongBuffer::destroy() {
  memory_.release(true);
  MVK_free(this);
}

void PingPongBuffer::publish(VnxClient* client, std::uint64_t stamp, const VnxBuffer& data) {
  if (!client) Vnx_panic_assert("VnxService", 732);
  if (client->buffer) client->buffer->write(stamp, data);
}

void PingPongBuffer::write(std::uint64_t stamp, const VnxBuffer& data) {
  const MVK_mc_cookie cookie = memory_.cookie();
  if (cookie == MVK_MC_INVALID_COOKIE) return Vnx_log_failure("PingPongBuffer", 64);
  if (!memory_.data()) return Vnx_log_failure("PingPongBuffer", 65);
  const std::uint64_t offset = kControlBytes + (published_++ & 1) * halfSize_;
  const std::uint32_t length = std::min<std::uint64_t>(data.length, halfSize_ - sizeof(ItemHeader));
  const ItemHeader header{.stamp = stamp, .length = length};
  MVK_mc_invalidate(cookie, offset, halfSize_);
  std::memcpy(memory_.data() + offset, &header, sizeof header);
  if (length) std::memcpy(memory_.data() + offset + sizeof header, data.data, length);
  MVK_mc_flush(cookie, offset, halfSize_);

  const auto control = static_cast<std::uint32_t>(offset);
  MVK_mc_invalidate(cookie, 0, kControlBytes);
  std::memcpy(memory_.data(), &control, sizeof control);
  MVK_mc_flush(cookie, 0, kControlBytes);
}
