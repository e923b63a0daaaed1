#include "standins/camhost/LogBufferReader.h"

#include <cstring>

#include "interproc/HostHandshake.h"

namespace camhost {

void LogBufferReader::watch(std::uint32_t buffer, std::uint32_t size, std::uint32_t slot) {
  // The header takes the first slot.
  const bool usable = slot >= sizeof(sLogBufferHeader) && size / 2 >= slot && window_.at<sLogBufferHeader>(buffer) &&
                      window_.at(buffer, size);
  const bool watching = buffer_;
  buffer_ = usable ? buffer : 0;
  size_ = usable ? size - size % slot : 0;
  slot_ = slot;
  if (buffer_ && !watching) look();
}

void LogBufferReader::look() {
  if (!buffer_) return;
  auto& header = *window_.at<sLogBufferHeader>(buffer_);
  for (std::uint32_t lines = size_ / slot_; lines && header.readOffset != header.writeOffset; --lines) {
    const auto* line = reinterpret_cast<const char*>(window_.at(buffer_ + std::uint64_t{header.readOffset}, slot_));
    if (!line) break;
    log_.add({line, strnlen(line, slot_)});
    header.readOffset += slot_;
    if (header.readOffset >= size_) header.readOffset = slot_;
  }
  machine_.clock.after(kInterval, [this] { look(); });
}

}  // namespace camhost
