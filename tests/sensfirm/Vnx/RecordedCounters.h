#pragma once

#include <functional>
#include <map>
#include <string>

#include "sensfirm/kernel/MVK_quarnreport.h"

// In place of the kernel's counters, which need a host.

// The counters that were registered, by name.
inline std::map<std::string, std::function<std::uint64_t()>> counters;

[[gnu::weak]] MVK_status MVK_quarnreport_add_simple(MVK_quarnreporter* reporter, MVK_quarnreport_simple read,
                                                    void* context) {
  counters[reporter->subgroup] = [=] { return read(context); };
  return MVK_ST_OK;
}
[[gnu::weak]] MVK_status MVK_quarnreport_add_state(MVK_quarnreporter*, MVK_quarnreport_state, void*) {
  return MVK_ST_OK;
}
[[gnu::weak]] MVK_status MVK_quarnreport_set_channel_names(std::uint64_t, std::uint32_t, const char* const*) {
  return MVK_ST_OK;
}
[[gnu::weak]] MVK_status MVK_quarnreport_add_array(MVK_quarnreporter*, MVK_quarnreport_array, void*) {
  return MVK_ST_OK;
}
