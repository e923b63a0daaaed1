// What Reset.S does in the image: suspends the processor, and lets a start go on there or begin anew.

#include <utility>

#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "hardware/Hw.h"
#include "hardware/HwInterrupt.h"
#include "hardware/HwSuspend_native.h"

extern "C" {
std::uint64_t suspendedRegisters[kHwSuspendedBytes / sizeof(std::uint64_t)];
}

asm(R"(
    .text
    .globl suspend
    .type suspend, @function
suspend:
    lea suspendedRegisters(%rip), %rdi
    jmp HwSuspend@PLT
    .size suspend, . - suspend
)");

constinit std::uint64_t suspended = 0;

void reset() {
  HwMaskInterrupts();
  constexpr std::uint64_t kHostRegister7 = 0x2'2BAA'411C;
  const bool goesOn = HwRead32(kHostRegister7) != 0 && std::exchange(suspended, 0);
  HwResume(goesOn ? suspendedRegisters : nullptr);
}
