#pragma once

#include <cstdint>

enum eKTraceEventLog : std::uint16_t {
#define TRACE_EVENT(number, name) name = number,
#include "camfirm/protocol/TraceEvents.inc"
#undef TRACE_EVENT
};

// Null when no event has the number.
const char* GetString_eKTraceEventLog(std::uint64_t event);

// The name without its common beginning, "UNKNOWN_EVENT" when no event has the number.
const char* TraceEventLabel(std::uint64_t event);
