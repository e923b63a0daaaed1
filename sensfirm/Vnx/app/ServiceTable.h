#pragma once

#include "sensfirm/Vnx/service/VnxServiceRow.h"

std::span<VnxServiceRow> Vnx_service_table();
