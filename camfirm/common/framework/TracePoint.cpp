/*
 * Passes one event to the time profiler and to the trace client, each only if its instance exists,
 * with the calling task as the second argument.
 */
#include "camfirm/common/framework/TracePoint.h"

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"

namespace {

constexpr int kNamedEvent = 8;  // kind and subkind of its trace record

}  // namespace

void TracePoint(eKTraceEventLog event) {
  if (CTimeProfiler::instance) CTimeProfiler::instance->Profiling(TraceEventLabel(event));
  if (!CRPCClient::instance) return;
  const auto task = static_cast<std::uint32_t>(KS_inqtask());
  CRPCClient::instance->TracePost2Host(kNamedEvent, kNamedEvent, event, task, 0, 0);
}
