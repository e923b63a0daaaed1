#include "sensfirm/Audio/graph/VorteXWQAudioLocalCircularBuffer.h"

#include <algorithm>

#include "sensfirm/Audio/graph/AudioLog.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioLocalCircularBuffer");

VnxStatus check(const VorteXWQAudioLocalCircularBuffer::Storage& storage) {
  if (!storage.bytes) return kLog.null("buf", VNX_ST_BAD_ARGUMENT, "init");
  if (!storage.elementSize) return kLog.condition("!(0 == elemSize)", VNX_ST_BAD_ARGUMENT, "init");
  return storage.elementCount ? VNX_ST_OK : kLog.condition("!(0 == num_elems)", VNX_ST_BAD_ARGUMENT, "init");
}

}  // namespace

void VorteXWQAudioLocalCircularBuffer::init() {
  constexpr std::uint8_t kNeverWritten = 0xa0;
  if (check(given_) != VNX_ST_OK) return;
  const std::uint32_t size = given_.elementSize * given_.elementCount;
  std::fill_n(given_.bytes, size, kNeverWritten);
  storage_ = {given_.bytes, size & ~1u};
  position_ = 0;
  hasWrapped_ = false;
}

void VorteXWQAudioLocalCircularBuffer::append(std::span<const std::uint8_t> frames, Block block) {
  if (storage_.empty()) return;
  lastBlock_ = block;
  while (frames.size() >= std::max(channels_.sourceFrameBytes(), 1u)) {
    const ChannelMap::Moved moved = channels_.extract(frames, storage_.subspan(position_));
    if (!moved.read || !moved.written) Vnx_panic_assert(kLog.file, __LINE__);
    frames = frames.subspan(moved.read);
    position_ = (position_ + moved.written) % storage_.size();
    hasWrapped_ |= position_ == 0;
  }
}

std::array<VnxBuffer, 2> VorteXWQAudioLocalCircularBuffer::regions() const {
  const VnxBuffer newer{storage_.data(), position_};
  if (!hasWrapped_) return {newer, {}};
  return {VnxBuffer{storage_.data() + position_, static_cast<std::uint32_t>(storage_.size() - position_)}, newer};
}
