#include "camfirm/ffw64_rtxc/board/Processor.h"

#include "hardware/Hw.h"

void StopCore() {
  ArmDisableInterrupts();
  for (;;) HwWaitForInterrupt();
}

const char* BSP_processorMode() { return ""; }
