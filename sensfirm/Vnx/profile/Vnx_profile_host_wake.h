#pragma once

#include <cstdint>

class HostEndpoint;

// Notes that the endpoint wakes its host, for the wake profiler when there is one. `index` is the report's routing
// index.
void Vnx_profile_host_wake(std::uint32_t index, const HostEndpoint* endpoint);
