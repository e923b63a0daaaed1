#include "sensfirm/Vnx/profile/Vnx_profile_host_wake.h"

void Vnx_profile_host_wake(std::uint32_t, const HostEndpoint*) {}  // there is no profiler yet
