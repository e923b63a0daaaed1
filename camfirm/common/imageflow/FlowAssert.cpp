/*
 * Logs a failed condition's text with the caller's line, then stops the CPU.
 */
#include "camfirm/common/imageflow/FlowAssert.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

void FlowAssert(bool condition, const char* text, int line) {
  if (condition) return;
  CLogger::Assert("ASSERT: ", "common/imageflow/CImageFlowTq11", line, "%s\n", text);
  CpuStop();
}
