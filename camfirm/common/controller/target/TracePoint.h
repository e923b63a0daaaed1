#pragma once

#include "camfirm/common/controller/target/TraceEvents.h"

// Marks the event in the time profile.
void TracePoint(eKTraceEventLog event);
