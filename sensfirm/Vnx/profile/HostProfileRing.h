#pragma once

#include <cstdint>
#include <span>

#include "sensfirm/Vnx/profile/ProfileRecord.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/util/HostBuffer.h"

// A ring in the host's memory, from which the host reads the records. It has laid the ring out, and may change it at
// any time.
class HostProfileRing {
 public:
  VnxStatus attach(std::uint64_t address, std::uint32_t size);
  void detach();

  bool isAttached() const { return memory_.data(); }
  std::uint32_t areaBytes() const { return areaBytes_; }

  std::size_t write(std::span<const ProfileRecord> records);  // how many found room

 private:
  static constexpr std::uint32_t kCacheLine = 64;
  struct Header {  // a line for each side
    alignas(kCacheLine) volatile std::uint32_t readOffset;
    alignas(kCacheLine) volatile std::uint32_t writeOffset;
    alignas(kCacheLine) volatile std::uint32_t areaBytes;
  };
  static_assert(sizeof(Header) == 192);

  Header* header() const { return reinterpret_cast<Header*>(memory_.data()); }
  bool isRecord(std::uint32_t offset) const { return offset < areaBytes_ && offset % sizeof(ProfileRecord) == 0; }

  HostBuffer memory_;
  std::uint32_t areaBytes_ = 0;
};
