/*
 * Lists ring sizes for endpoints that need their own and finds a row by kind and name together.
 * The pointer leads into the table itself, so what a caller changes there is what later lookups
 * find.
 */
#include "sensfirm/Vnx/endpoint/RingSizes.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/endpoint/HostEndpoint.h"

namespace {

[[gnu::section("_vnx_endpoint"), gnu::used]] VnxEndpointRow rows[] = {
    {"xwq-audio", HostEndpoint::kHost, 0, {}, 0x40000, 0x4000, 0x50000},
    {"qvma", HostEndpoint::kHost, 75, {}, 0x4000, 0x4000, 0x60000},
    {"ttw", HostEndpoint::kHost, 75, {}, 0x4000, 0x4000, 0x10000},
    {"accel", HostEndpoint::kHost, 0, {}, 0, 0, 0},  // start-up takes the history's size from the loader
};

}  // namespace

VnxEndpointRow* Vnx_endpoint_row(std::uint8_t kind, const char* name) {
  auto* row =
      std::ranges::find_if(rows, [&](const VnxEndpointRow& r) { return r.kind == kind && !std::strcmp(r.name, name); });
  return row == std::end(rows) ? nullptr : row;
}
