#include <cstdio>
#include <cstdlib>
#include <utility>

#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "hardware/Hw.h"
#include "hardware/HwInterrupt.h"

#ifdef SANITIZED
#include <sanitizer/common_interface_defs.h>
#endif

// Keeps what a function keeps for its caller, and where that goes on.
asm(R"(
    .local suspendedRegisters
    .comm suspendedRegisters, 64, 8

    .text
    .globl suspend
    .type suspend, @function
suspend:
    lea suspendedRegisters(%rip), %rax
    mov (%rsp), %rdx
    mov %rdx, (%rax)
    lea 8(%rsp), %rdx
    mov %rdx, 8(%rax)
    mov %rbx, 16(%rax)
    mov %rbp, 24(%rax)
    mov %r12, 32(%rax)
    mov %r13, 40(%rax)
    mov %r14, 48(%rax)
    mov %r15, 56(%rax)
    mov $1, %eax
    ret
    .size suspend, . - suspend

    .type resume, @function
resume:
    lea suspendedRegisters(%rip), %rdx
    mov 8(%rdx), %rsp
    mov 16(%rdx), %rbx
    mov 24(%rdx), %rbp
    mov 32(%rdx), %r12
    mov 40(%rdx), %r13
    mov 48(%rdx), %r14
    mov 56(%rdx), %r15
    xor %eax, %eax
    jmp *(%rdx)
    .size resume, . - resume
)");
extern "C" [[noreturn]] void resume();

constinit std::uint64_t suspended = 0;

// Called on the stack where suspend() was: nothing else ran since.
void reset() {
  HwMaskInterrupts();
  constexpr std::uint64_t kHostRegister7 = 0x2'2BAA'411C;
  if (HwRead32(kHostRegister7) == 0 || !std::exchange(suspended, 0)) {
    std::fprintf(stderr, "the firmware can't start from scratch twice in one process\n");
    std::abort();
  }
#ifdef SANITIZED
  __asan_handle_no_return();
#endif
  resume();
}
