#pragma once

#include "camfirm/common/controller/target/TraceEvents.h"

// Marks the event in the time profile and in the host's trace, as far as they exist.
void TracePoint(eKTraceEventLog event);
