/*
 * Prepares memory for a cold start from the linker's symbols: the zero-filled areas are cleared
 * first, then the heap gets everything from their end up to CoreDumpBase().
 */
#include "camfirm/ffw64_rtxc/board/StartUp.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// From image.ld and the assembly.
extern "C" {
extern char bss_start[], bss_end[], common_start[], common_end[];
extern char stack_el0[], stack_el1[], relocated_vectors[];
}

// It has a section of its own because cinitialize would otherwise clear the count just before
// raising it.
[[gnu::section("__init_once")]] constinit std::uint32_t bsp_restart_cntr = 0;

void cinitialize() {
  std::memset(bss_start, 0, bss_end - bss_start);
  std::memset(common_start, 0, common_end - common_start);
  ++bsp_restart_cntr;
  const auto heap = reinterpret_cast<std::uintptr_t>(common_end);
  _ffwHeapInit(heap, CoreDumpBase() - heap);
}

void BSP_remap() { ArmSetVectorBase(reinterpret_cast<std::uintptr_t>(relocated_vectors)); }

bool IsOnStartUpStack(std::uintptr_t address) {
  constexpr std::uintptr_t kLast = 0xfff0;  // beyond the stacks, but still memory: it can be read
  // This relies on stack_el1 lying below stack_el0 in the image.
  return address >= reinterpret_cast<std::uintptr_t>(stack_el1) &&
         address <= reinterpret_cast<std::uintptr_t>(stack_el0) + kLast;
}
