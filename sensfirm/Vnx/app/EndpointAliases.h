#pragma once

#include <cstdint>

class HostEndpoint;
struct VnxServiceRow;

// Whether the endpoint is the service's way to the host, and under which key. Endpoints serve the service of their own
// name, except for a few that several services share.
bool Vnx_endpoint_serves(const HostEndpoint& endpoint, const VnxServiceRow& row, std::uint32_t* key);
