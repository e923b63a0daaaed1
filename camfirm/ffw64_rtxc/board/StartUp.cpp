/*
 * Skips exception registration while `suspended` is set; ffwFirstCheck answers from a flag that it
 * sets itself.
 */
#include "camfirm/ffw64_rtxc/board/StartUp.h"

#include <utility>

#include "camfirm/ffw64_rtxc/board/Exceptions.h"

void low_level_init() {
  if (!suspended) BSP_exception_register(nullptr);
}

void BSP_init() { BSP_remap(); }

int ffwFirstCheck() {
  static constinit bool called = false;
  return !std::exchange(called, true);
}
