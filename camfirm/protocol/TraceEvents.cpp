/*
 * Finds trace event names by binary search in a table built from the list that also makes the
 * enum.
 */
#include "camfirm/protocol/TraceEvents.h"

#include <string_view>

#include "camfirm/protocol/CodeName.h"

namespace {

constexpr std::string_view kPrefix = "KTRACE_EVENT_";

constexpr CodeName kEvents[] = {
#define TRACE_EVENT(number, name) {number, #name},
#include "camfirm/protocol/TraceEvents.inc"
#undef TRACE_EVENT
};
static_assert(Ascending(kEvents));

}  // namespace

const char* GetString_eKTraceEventLog(std::uint64_t event) { return FindName(kEvents, event); }

const char* TraceEventLabel(std::uint64_t event) {
  const char* name = GetString_eKTraceEventLog(event);
  // Skips 13 characters without comparing them, so each listed name must begin with kPrefix.
  return name ? name + kPrefix.size() : "UNKNOWN_EVENT";
}
