#include "sensfirm/Vnx/endpoint/RingSizes.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/endpoint/HostEndpoint.h"

namespace {

constexpr std::uint32_t kDefaultBytes = 0x4000;
constexpr std::uint32_t kDefaultDepth = 50;
constexpr std::uint32_t kUnit = 64;  // in which the host is told of sizes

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

RingSizes RingSizes::of(const HostEndpoint& endpoint) {
  const auto valueOr = [](std::uint32_t value, std::uint32_t fallback) { return value ? value : fallback; };
  const VnxEndpointRow* row = Vnx_endpoint_row(endpoint.kind, endpoint.name);
  if (!row) return {kDefaultBytes, kDefaultBytes, 0, kDefaultDepth};
  return {valueOr(row->reports, kDefaultBytes), valueOr(row->requests, kDefaultBytes),
          (row->history + kUnit - 1) & ~(kUnit - 1), valueOr(row->depth, kDefaultDepth)};
}
