#include "sensfirm/Vnx/profile/Vnx_profile_host_wake.h"

#include "sensfirm/Vnx/profile/ProfileService.h"
#include "sensfirm/Vnx/profile/WakeProfiler.h"

void Vnx_profile_host_wake(std::uint32_t index, const HostEndpoint* endpoint) {
  auto* profiler = static_cast<WakeProfiler*>(ProfileService::profiler(Profiler::kHostWakes));
  if (profiler) profiler->noteHostWake(index, endpoint);
}
