// What the static builds of LAPACK and LZ4 expect of an operating system.

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {
constexpr char kLogSource[] = "drivers/PDE/LibrarySupport";
}

extern "C" {

std::uintptr_t __stack_chk_guard = 0x5d3a'91c7'e26b'4800;

[[noreturn]] void __stack_chk_fail() {
  CLogger::Assert("ASSERT: ", kLogSource, __LINE__, "stack overrun in a library\n");
  for (;;) CpuStop();
}

// LAPACK's own handler prints through the Fortran run time. The routine also reports the fault in its `info`.
void xerbla_(const char* routine, const int* argument, std::size_t length) {
  FFW_ERROR("%.*s: bad argument %d", static_cast<int>(length), routine, *argument);
}
}
