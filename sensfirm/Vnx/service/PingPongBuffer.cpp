#include "sensfirm/Vnx/service/PingPongBuffer.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_heap.h"

namespace {

constexpr std::uint64_t kPageBytes = 4096;  // what is mapped

constexpr std::uint64_t roundUp(std::uint64_t size, std::uint64_t unit) { return (size + unit - 1) & ~(unit - 1); }

}  // namespace

VnxStatus PingPongBuffer::create(std::uint64_t hostAddress, std::uint32_t size, std::uint32_t itemSize,
                                 PingPongBuffer** out) {
  void* memory = MVK_malloc(sizeof(PingPongBuffer));
  if (!memory) return VNX_ST_NO_ROOM;
  auto* buffer = new (memory) PingPongBuffer;
  buffer->itemSize_ = itemSize;
  buffer->halfSize_ = roundUp(itemSize + sizeof(ItemHeader), kControlBytes);
  const VnxStatus status = buffer->map(hostAddress, size);
  if (status == VNX_ST_OK)
    *out = buffer;
  else
    buffer->destroy();
  return status;
}

VnxStatus PingPongBuffer::map(std::uint64_t hostAddress, std::uint32_t size) {
  if (size < kControlBytes + 2 * halfSize_) return VNX_ST_BAD_ARGUMENT;
  void* address = nullptr;
  if (MVK_mc_map(hostAddress, roundUp(size, kPageBytes), &address, &cookie_, MVK_MC_CACHED) != MVK_ST_OK) {
    cookie_ = MVK_MC_INVALID_COOKIE;
    return VNX_ST_UNMAPPABLE;
  }
  if (MVK_mc_begin_access(cookie_) != MVK_ST_OK) return VNX_ST_NO_MEMORY;
  memory_ = static_cast<std::uint8_t*>(address);
  return VNX_ST_OK;
}

void PingPongBuffer::destroy() {
  if (memory_) MVK_mc_end_access(cookie_, true);
  if (cookie_ != MVK_MC_INVALID_COOKIE) MVK_mc_release(cookie_);
  MVK_free(this);
}

void PingPongBuffer::publish(VnxClient* client, std::uint64_t stamp, const VnxBuffer& data) {
  if (!client) Vnx_panic_assert("VnxService", 732);
  if (client->buffer) client->buffer->write(stamp, data);
}

void PingPongBuffer::write(std::uint64_t stamp, const VnxBuffer& data) {
  if (cookie_ == MVK_MC_INVALID_COOKIE) return Vnx_log_failure("PingPongBuffer", 64);
  if (!memory_) return Vnx_log_failure("PingPongBuffer", 65);
  const std::uint64_t offset = kControlBytes + (published_++ & 1) * halfSize_;
  const std::uint32_t length = std::min<std::uint64_t>(data.length, halfSize_ - sizeof(ItemHeader));
  const ItemHeader header{.stamp = stamp, .length = length};
  MVK_mc_invalidate(cookie_, offset, halfSize_);
  std::memcpy(memory_ + offset, &header, sizeof header);
  if (length) std::memcpy(memory_ + offset + sizeof header, data.data, length);
  MVK_mc_flush(cookie_, offset, halfSize_);

  const auto control = static_cast<std::uint32_t>(offset);
  MVK_mc_invalidate(cookie_, 0, kControlBytes);
  std::memcpy(memory_, &control, sizeof control);
  MVK_mc_flush(cookie_, 0, kControlBytes);
}
