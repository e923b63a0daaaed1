#include "camfirm/ffw64_rtxc/board/Processor.h"

#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"

// A pending interrupt ends each wait at once; time passes for the others with the register.
void StopCore() {
  ArmDisableInterrupts();
  for (;; HwRead64(GenericTimer::kCounter)) HwWaitForInterrupt();
}

const char* BSP_processorMode() { return ""; }
