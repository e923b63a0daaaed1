// Suspends the task that calls it. Where there is none to suspend, as in an interrupt, the processor waits there.

#include "camfirm/ffw64_rtxc/kernel/CpuStop.h"

#include "hardware/Hw.h"
#include "standins/rtxc/Kernel.h"

void CpuStop() {
  if (rtxc::kernel.current && isrcnt == 0) KS_suspend(0);
  HwOpenInterrupts();
  for (;;) HwWaitForInterrupt();
}
