/*
 * Native start: counts it and makes the heap between kNativeHeapBase and CoreDumpBase(); vectors
 * and start-up stack don't exist here.
 */
#include "camfirm/ffw64_rtxc/board/NativeRam.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

std::uint32_t bsp_restart_cntr = 0;

// The process has cleared its data.
void cinitialize() {
  ++bsp_restart_cntr;
  _ffwHeapInit(kNativeHeapBase, CoreDumpBase() - kNativeHeapBase);
}

void BSP_remap() {}

bool IsOnStartUpStack(std::uintptr_t) { return false; }
