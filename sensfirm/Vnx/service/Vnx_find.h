#pragma once

#include <cstdint>

struct VnxServiceRow;

// Among the registered services, the first that fits.
bool Vnx_service_find_by_name(const char* name, VnxServiceRow** out);
bool Vnx_service_find_by_id(std::uint32_t id, VnxServiceRow** out);
bool Vnx_service_find(std::uint32_t usagePage, std::uint32_t usage, VnxServiceRow** out);  // no infrastructure
