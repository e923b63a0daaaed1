/*
 * Saves and restores the processor's context through the hardware layer, with the bookkeeping left
 * to the power record.
 */
#include "hardware/HwInterrupt.h"
#include "hardware/HwSuspend_native.h"
#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_power_record.h"
#include "sensfirm/kernel/MVK_start.h"

static_assert(kHwSuspendedBytes <= sizeof _mvk_power.cpu_area);

// MVK_power_suspend has no return: it loads the addresses of the record's two areas as arguments
// and falls through into MVK_power_save_context, which must stay right behind it. The final jump
// lets HwSuspend return straight to the caller.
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
    push %rdi
    call _mvk_power_saved@PLT
    pop %rdi
    jmp HwSuspend@PLT
    .size MVK_power_save_context, . - MVK_power_save_context
)");

void MVK_power_resume() { HwResume(_mvk_power.marker == MVK_POWER_SAVED ? _mvk_power_resumed() : nullptr); }

void MVK_restart() {
  HwMaskInterrupts();
  MVK_power_resume();
}
