#include "camfirm/common/controller/target/TracePoint.h"

#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"

void TracePoint(eKTraceEventLog event) {
  if (CTimeProfiler::instance) CTimeProfiler::instance->Profiling(TraceEventLabel(event));
}
