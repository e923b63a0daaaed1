#include "hardware/Registers.inc"

// Keeps the processor's state in memory and brings it back. An area's words: the return address and state, X8 to X30 of
// the caller, both stack pointers, the thread's frame, then the system registers. The other area has the floating-point
// control and status, and Q0 to Q31.

    .set    powerAreas, 0x128                   // offsets in mvk_power_record
    .set    powerFloatArea, 0x338
    .set    powerSavedFloat, 0x348
    .set    deepSleeper, 0x610f00e0             // MIDR

    .text
    .global MVK_power_suspend, MVK_power_save_context, MVK_power_resume
MVK_power_suspend:
    ldr     x2, =_mvk_power
    ldr     x0, [x2, #powerAreas]
    ldr     x1, [x2, #powerFloatArea]

MVK_power_save_context:                         // for threads
    mrs     x2, daif
    orr     x2, x2, #4                          // exception level 1, on the thread's stack
    stp     x30, x2, [x0]
    moveGeneral stp, x0, 16
    mov     x2, sp
    msr     spsel, #1
    mov     x3, sp
    msr     spsel, #0
    stp     x30, x2, [x0, #192]
    mrs     x2, tpidrro_el0
    stp     x3, x2, [x0, #208]
    mrs     x2, sctlr_el1
    mrs     x3, actlr_el1
    stp     w2, w3, [x0, #224]
    mrs     x2, cpacr_el1
    mrs     x3, tcr_el1
    stp     x2, x3, [x0, #232]
    mrs     x2, mair_el1
    mrs     x3, ttbr0_el1
    stp     x2, x3, [x0, #248]
    mrs     x2, ttbr1_el1
    mrs     x3, vbar_el1
    stp     x2, x3, [x0, #264]
    cbz     x1, 1f
    mrs     x2, fpcr
    mrs     x3, fpsr
    stp     w2, w3, [x1], #8
    moveFloat stp, x1, 0
    sub     x1, x1, #8
1:  b       _mvk_power_saved

// Comes from the code at reset, with the tables that it uses.
MVK_power_resume:
    ldr     x0, =_mvk_irq_stack_top             // as it was
    mov     sp, x0
    bl      _mvk_power_resumed
    ldp     x2, x3, [x0, #264]
    msr     ttbr1_el1, x2
    msr     vbar_el1, x3
    ldp     x2, x3, [x0, #248]
    msr     mair_el1, x2
    msr     ttbr0_el1, x3
    ldp     x2, x3, [x0, #232]
    msr     cpacr_el1, x2
    msr     tcr_el1, x3
    ldp     w2, w3, [x0, #224]
    msr     actlr_el1, x3
    isb
    tlbi    vmalle1
    dsb     sy
    isb
    msr     sctlr_el1, x2
    isb

    ldr     x1, =_mvk_power
    ldr     x1, [x1, #powerSavedFloat]
    cbz     x1, 1f
    ldp     w2, w3, [x1], #8
    msr     fpcr, x2
    msr     fpsr, x3
    moveFloat ldp, x1, 0
1:  ldr     x2, =thread_pointer                 // of the C library's errno
    msr     tpidr_el0, x2
    ldp     x3, x2, [x0, #208]
    msr     tpidrro_el0, x2
    mov     sp, x3
    ldp     x30, x2, [x0, #192]
    msr     sp_el0, x2
    ldp     x2, x3, [x0]
    msr     elr_el1, x2
    msr     spsr_el1, x3
    moveGeneral ldp, x0, 16
    mov     x0, xzr
    eret

// One core sleeps deeply when its power bit is pulsed before the wait. These use X1 and X2.
    .macro  unlessDeepSleeper target
    mrs     x1, midr_el1
    ldr     x2, =deepSleeper
    cmp     x1, x2
    b.ne    \target
    .endm

    .macro  pulsePowerBit
    mrs     x1, ttbr0_el1
    msr     ttbr0_el1, x1
    isb
    mrs     x1, s3_0_c15_c10_0
    orr     x2, x1, #(1 << 37)
    msr     s3_0_c15_c10_0, x2
    msr     s3_0_c15_c10_0, x1
    isb
    .endm

    .global MVK_cpu_wait, MVK_cpu_deep_wait, MVK_cpu_retention_wait
MVK_cpu_wait:
    unlessDeepSleeper 1f
MVK_cpu_deep_wait:
    pulsePowerBit
1:  dsb     sy
    wfi
    ret

    .macro  moveRetained op
    \op     x19, x20, [x1]
    \op     x21, x22, [x1, #16]
    \op     x23, x24, [x1, #32]
    \op     x25, x26, [x1, #48]
    \op     x27, x28, [x1, #64]
    \op     x29, x30, [x1, #80]
    \op     x2, x3, [x1, #96]                   // the stack pointer and FPCR
    moveKeptFloat \op, x1, 112
    .endm

// Waits for an interrupt while the processor may lose its registers, but not its memory. Returns 1 when it did: it then
// goes on behind the wait, with zeros.
    .set    retainedBytes, 176
MVK_cpu_retention_wait:
    sub     x1, sp, #retainedBytes
    mov     x2, sp
    mrs     x3, fpcr
    moveRetained stp
    msr     s3_1_c15_c0_1, x1
    unlessDeepSleeper 1f
    pulsePowerBit
1:  mov     x0, #1
    dsb     sy
    wfi
    cbz     x0, 2f
    mov     x0, xzr
    ret

2:  mrs     x1, s3_1_c15_c0_1
    moveRetained ldp
    mov     sp, x2
    msr     fpcr, x3
    mrs     x2, s3_0_c15_c6_0
    msr     s3_0_c15_c6_0, x2
    isb
    mov     x0, #1
    ret
