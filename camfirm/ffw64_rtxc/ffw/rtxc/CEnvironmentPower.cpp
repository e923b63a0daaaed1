// Without a platform there is no power to switch, so the processor only idles.

#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "hardware/Hw.h"

void CEnvironment::Idle() {
  for (;;) HwWaitForInterrupt();
}

void CEnvironment::Shutdown() { Idle(); }
void CEnvironment::Suspend() { Idle(); }
