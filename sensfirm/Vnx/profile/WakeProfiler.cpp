#include "sensfirm/Vnx/profile/WakeProfiler.h"

#include <algorithm>

#include "sensfirm/Vnx/profile/ProfileService.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

enum Code : std::uint32_t { kCount = 0, kRecord = 1 };

VnxStatus refuse(int line) {
  Vnx_log_failure("WakeProfiler", line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}

}  // namespace

void WakeProfiler::noteHostWake(std::uint32_t index, const HostEndpoint* endpoint) {
  if (isEnabled(0, kCount) && index < counts_.size()) ++counts_[index];
  if (!isEnabled(0, kRecord)) return;
  const struct [[gnu::packed]] {
    std::uint32_t index;
    std::uint64_t endpoint;
  } wake{index, reinterpret_cast<std::uintptr_t>(endpoint)};
  ProfileRecord record =
      ProfileService::newRecord(ProfileRecord::word(kHostWakes, 0, kRecord, ProfileRecord::kHostWake));
  record.set(wake);
  append(record);
}

VnxStatus WakeProfiler::command(const void* payload, std::uint32_t size, void* out, std::uint32_t* outSize) {
  std::uint32_t words[2];  // the profiler, 0
  if (!Vnx_read(payload, size, &words)) return refuse(60);
  if (words[1]) return refuse(61);
  const std::size_t fitting = std::min<std::size_t>(*outSize / sizeof(std::uint32_t), counts_.size());
  auto* next = static_cast<std::uint8_t*>(out);
  for (std::size_t i = 0; i < fitting; ++i, next += sizeof(std::uint32_t)) {
    const std::uint32_t count = counts_[i];
    std::memcpy(next, &count, sizeof count);
  }
  *outSize = static_cast<std::uint32_t>(fitting * sizeof(std::uint32_t));
  return VNX_ST_OK;
}
