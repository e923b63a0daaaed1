#include "camfirm/ffw64_rtxc/board/StartUp.h"

#include <utility>

int ffwFirstCheck() {
  static constinit bool called = false;
  return !std::exchange(called, true);
}
