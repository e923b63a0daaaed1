#pragma once

#include <array>
#include <atomic>

#include "sensfirm/Vnx/profile/Profiler.h"

class HostEndpoint;

// What wakes the host, and how often.
class WakeProfiler final : public Profiler {
 public:
  explicit WakeProfiler(ProfileService* service) : Profiler(service, kHostWakes, 1) {}

  void noteHostWake(std::uint32_t index, const HostEndpoint* endpoint);

  VnxStatus command(const void* payload, std::uint32_t size, void* out, std::uint32_t* outSize) override;  // the counts

 private:
  std::array<std::atomic<std::uint32_t>, 34> counts_ = {};
};
