#include "hardware/Registers.inc"

// Exceptions of threads save into the thread's frame, which TPIDRRO_EL0 names, and return into the frame that it names
// then: that is how threads are switched. Boot code without a frame, and exceptions within handlers, save on the stack.

    .set    frameBytes, 832                     // mvk_exception_frame, rounded up to what a stack pointer needs
    .set    frameStack, 0xf8                    // offsets in it
    .set    frameReturn, 0x100
    .set    frameAccess, 0x110
    .set    frameFloatControl, 0x120
    .set    frameFloat, 0x128

    .macro  moveRegisters op                    // all but X0 to X3 and X30
    \op     x4, x5, [x0, #32]
    \op     x6, x7, [x0, #48]
    moveGeneral \op, x0, 64
    add     x2, x0, #frameFloat
    moveFloat \op, x2, 0
    .endm

// Into the frame at X0, where X0 to X3 and the stack pointer are saved already. Then calls the function at X1 with it.
    .macro  saveAndCall
    moveRegisters stp
    str     x30, [x0, #240]
    mrs     x2, cpacr_el1
    mrs     x3, fpsr
    stp     x2, x3, [x0, #frameAccess]
    mrs     x2, fpcr
    str     x2, [x0, #frameFloatControl]
    mrs     x2, elr_el1
    mrs     x3, spsr_el1
    stp     x2, x3, [x0, #frameReturn]
    stp     x29, x2, [sp, #-16]!                // backtraces cross the exception
    mov     x29, sp
    blr     x1
    add     sp, sp, #16
    .endm

// All but X0, X1 and the stack pointer, from the frame at X0.
    .macro  restore
    moveRegisters ldp
    ldr     x2, [x0, #frameFloatControl]
    msr     fpcr, x2
    ldp     x2, x3, [x0, #frameAccess]
    msr     cpacr_el1, x2
    msr     fpsr, x3
    ldp     x2, x3, [x0, #frameReturn]
    msr     elr_el1, x2
    msr     spsr_el1, x3
    ldr     x30, [x0, #240]
    ldp     x2, x3, [x0, #16]
    .endm

    .macro  spin
    mrs     x28, esr_el1
    mrs     x29, far_el1
    mrs     x30, elr_el1
    b       .
    .endm

    .macro  unexpected
    .balign 128
    spin
    .endm

// Nothing may be written to a stack that is none.
    .macro  checkStack
    msr     tpidr_el1, x0
    ldr     x0, =_mvk_irq_stack
    cmp     sp, x0
    b.ls    stackLost
    ldr     x0, =_mvk_irq_stack_top
    cmp     sp, x0
    b.hi    stackLost
    mrs     x0, tpidr_el1
    .endm

    .macro  enter from, handler
    sub     sp, sp, #frameBytes
    stp     x0, x1, [sp]
    ldr     x1, =\handler
    b       \from
    .endm

    .section .image_vectors, "ax"
    .global _mvk_vectors
_mvk_vectors:
    enter   fromThread, _mvk_synchronous
    .balign 128
    enter   fromThread, _mvk_interrupt
    .balign 128
    enter   fromThread, _mvk_fast_interrupt
    .balign 128
    checkStack
    enter   fromThread, _mvk_fault
    .balign 128
    checkStack
    enter   fromHandler, _mvk_fault
    unexpected
    unexpected
    .balign 128
    checkStack
    enter   fromHandler, _mvk_fault
    .rept   8                                   // nothing runs below this exception level
    unexpected
    .endr
    .ltorg

    .text
fromThread:
    mrs     x0, tpidrro_el0
    cbz     x0, fromBootCode
    stp     x2, x3, [x0, #16]
    ldp     x2, x3, [sp], #16
    stp     x2, x3, [x0]
    add     sp, sp, #(frameBytes - 16)
    mrs     x2, sp_el0
    str     x2, [x0, #frameStack]
    saveAndCall
    mrs     x0, tpidrro_el0
    ldr     x2, [x0, #frameStack]
    msr     sp_el0, x2
    restore
    ldp     x0, x1, [x0]
    eret

fromBootCode:
    mov     x0, sp
    stp     x2, x3, [x0, #16]
    mrs     x2, sp_el0
    b       onStack

fromHandler:
    mov     x0, sp
    stp     x2, x3, [x0, #16]
    add     x2, sp, #frameBytes
onStack:
    str     x2, [x0, #frameStack]
    saveAndCall
    mov     x0, sp
    restore
    ldp     x0, x1, [sp]
    add     sp, sp, #frameBytes
    eret

stackLost:
    mrs     x0, tpidr_el1
    spin

// The stacks of boot code and of exceptions, painted as threads' are.
    .set    initStackBytes, 8192
    .set    irqStackBytes, 4096

    .macro  stack name, bytes
    .section .data.\name, "aw"
    .balign 16
    .global \name
\name:
    .rept   \bytes / 8
    .ascii  "MVKSTACK"
    .endr
    .endm

    stack   _mvk_init_stack, initStackBytes
    stack   _mvk_irq_stack, irqStackBytes
    .global _mvk_irq_stack_top
_mvk_irq_stack_top:
