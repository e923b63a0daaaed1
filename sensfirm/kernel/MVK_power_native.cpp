#include <cstdio>
#include <cstdlib>

#include "hardware/HwInterrupt.h"
#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_power_record.h"
#include "sensfirm/kernel/MVK_start.h"

#ifdef SANITIZED
#include <sanitizer/common_interface_defs.h>
#endif

// What a function keeps for its caller, and where that goes on.
asm(R"(
    .text
    .globl MVK_power_suspend
    .type MVK_power_suspend, @function
MVK_power_suspend:
    mov _mvk_power@GOTPCREL(%rip), %rax
    mov 0x128(%rax), %rdi
    mov 0x338(%rax), %rsi
    .size MVK_power_suspend, . - MVK_power_suspend

    .globl MVK_power_save_context
    .type MVK_power_save_context, @function
MVK_power_save_context:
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
    jmp _mvk_power_saved@PLT
    .size MVK_power_save_context, . - MVK_power_save_context

    .globl MVK_power_resume
    .type MVK_power_resume, @function
MVK_power_resume:
    and $-16, %rsp
    call _mvk_power_resumed@PLT
    mov %rax, %rdx
    mov 8(%rdx), %rsp
    mov 16(%rdx), %rbx
    mov 24(%rdx), %rbp
    mov 32(%rdx), %r12
    mov 40(%rdx), %r13
    mov 48(%rdx), %r14
    mov 56(%rdx), %r15
    xor %eax, %eax
    jmp *(%rdx)
    .size MVK_power_resume, . - MVK_power_resume
)");

// Called on the stack of the thread that suspended the processor.
void MVK_restart() {
  HwMaskInterrupts();
  if (_mvk_power.marker != MVK_POWER_SAVED) {
    std::fprintf(stderr, "the firmware can't start from scratch twice in one process\n");
    std::abort();
  }
#ifdef SANITIZED
  __asan_handle_no_return();
#endif
  MVK_power_resume();
}
