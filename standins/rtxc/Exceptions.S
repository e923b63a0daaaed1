#include "camfirm/ffw64_rtxc/kernel/Frame.inc"

// The vectors branch here with X0 and X1 pushed: to rtxcInterrupt for IRQ, to rtxcCall for `svc #0x10`.

    .set    interruptStackBytes, 16384

    .section .bss.interruptStack, "aw", %nobits
    .balign 16
    .space  interruptStackBytes
interruptStackTop:

    .macro  countNesting change             // leaves the count in W2
    adrp    x1, isrcnt
    ldrb    w2, [x1, :lo12:isrcnt]
    add     w2, w2, #\change
    strb    w2, [x1, :lo12:isrcnt]
    .endm

    .text
    .global rtxcInterrupt
rtxcInterrupt:
    buildFrame
    countNesting 1
    cmp     w2, #1
    b.ne    1f                              // nested: already on the interrupt stack
    ldr     x1, =interruptStackTop
    mov     sp, x1
1:  bl      irqc
    b       rtxcResume

    .global rtxcCall
rtxcCall:
    buildFrame
    countNesting 1
    bl      RTXCHandler

// Goes on with the frame in X0, whosever it is.
    .global rtxcResume
rtxcResume:
    countNesting -1
    ldr     x1, [x0, #24]
    mov     sp, x1
    ldp     x2, x3, [sp, #32]
    msr     esr_el1, x2
    msr     far_el1, x3
    ldp     x2, x3, [sp, #48]
    msr     elr_el1, x2
    msr     spsr_el1, x3
    ldp     x2, x3, [sp, #304]
    msr     fpsr, x2
    msr     fpcr, x3
    ldr     x30, [sp, #16]
    moveRegisters ldp
    add     sp, sp, #frameBytes
    eret
