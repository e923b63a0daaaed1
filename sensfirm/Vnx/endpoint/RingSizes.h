#pragma once

#include <cstdint>

// A row of the image's table of ring sizes, for endpoints with other than the usual ones. Zero is the default.
struct VnxEndpointRow {
  const char* name;
  std::uint8_t kind;
  std::uint8_t depth;  // percent of the history ring at which the host is told
  std::uint8_t zero[2];
  std::uint32_t reports;
  std::uint32_t requests;
  std::uint32_t history;
};
static_assert(sizeof(VnxEndpointRow) == 24);

VnxEndpointRow* Vnx_endpoint_row(std::uint8_t kind, const char* name);  // null when there is none

struct RingSizes {
  std::uint32_t total() const { return history + requests + reports; }

  std::uint32_t reports;
  std::uint32_t requests;
  std::uint32_t history;  // 0: no such ring
  std::uint32_t depth;    // percent
};
