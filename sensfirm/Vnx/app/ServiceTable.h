#pragma once

#include "sensfirm/Vnx/service/VnxServiceRow.h"

inline constexpr std::size_t VNX_SERVICES = 33;
extern VnxServiceRow _vnx_service[VNX_SERVICES];
