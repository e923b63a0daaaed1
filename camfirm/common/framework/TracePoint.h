#pragma once

#include "camfirm/protocol/TraceEvents.h"

// Marks the event in the time profile and in the host's trace, as far as they exist.
void TracePoint(eKTraceEventLog event);
