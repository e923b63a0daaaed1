#include "hardware/HwSuspend_native.h"

#include <cstdio>
#include <cstdlib>

#ifdef SANITIZED
#include <sanitizer/common_interface_defs.h>
#endif

asm(R"(
    .text
    .globl HwSuspend
    .type HwSuspend, @function
HwSuspend:
    mov (%rsp), %rdx
    mov %rdx, (%rdi)
    lea 8(%rsp), %rdx
    mov %rdx, 8(%rdi)
    mov %rbx, 16(%rdi)
    mov %rbp, 24(%rdi)
    mov %r12, 32(%rdi)
    mov %r13, 40(%rdi)
    mov %r14, 48(%rdi)
    mov %r15, 56(%rdi)
    mov $1, %eax
    ret
    .size HwSuspend, . - HwSuspend

    .type restoreRegisters, @function
restoreRegisters:
    mov 8(%rdi), %rsp
    mov 16(%rdi), %rbx
    mov 24(%rdi), %rbp
    mov 32(%rdi), %r12
    mov 40(%rdi), %r13
    mov 48(%rdi), %r14
    mov 56(%rdi), %r15
    xor %eax, %eax
    jmp *(%rdi)
    .size restoreRegisters, . - restoreRegisters
)");
extern "C" [[noreturn]] void restoreRegisters(const void* suspended);

void HwResume(const void* suspended) {
  if (!suspended) {
    std::fprintf(stderr, "the firmware can't start from scratch twice in one process\n");
    std::abort();
  }
#ifdef SANITIZED
  __asan_handle_no_return();
#endif
  restoreRegisters(suspended);
}
