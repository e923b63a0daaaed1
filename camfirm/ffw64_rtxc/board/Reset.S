#include "hardware/Registers.inc"
#include "hardware/Reset.inc"

// Where the processor starts, and where it comes back after its power was off.

    .set    hostRegister7, 0x22baa411c

    .set    stackBytes, 8192
    .set    noinitBytes, 32768

// Without literal pools, whose alignment would move the code from its place.
    .macro  constant register, value
    movz    \register, #((\value) & 0xffff)
    movk    \register, #((\value) >> 16 & 0xffff), lsl #16
    movk    \register, #((\value) >> 32 & 0xffff), lsl #32
    .endm

    .macro  address register, symbol
    adrp    \register, \symbol
    add     \register, \register, :lo12:\symbol
    .endm

    .macro  moveRegisters op                    // X2 to X29
    \op     x2, x3, [x0]
    \op     x4, x5, [x0, #16]
    \op     x6, x7, [x0, #32]
    moveGeneral \op, x0, 48
    .endm

    .section __noinit, "aw", %nobits
    .balign 16
generalRegisters:                               // X2 to X30, then the stack pointer
    .space  256
systemRegisters:                                // SCTLR, ACTLR, CPACR, 0; from 16 on: TCR, MAIR, TTBR0, TTBR1, VBAR
    .space  56
floatingPointRegisters:                         // FPCR, D8 to D15: those that a function keeps for its caller
    .space  72
    .global stack_el0, el0_stack_top, stack_el1, el1_stack_top, el1_resume_stack_top
    .balign 16
stack_el0:
    .space  stackBytes
el0_stack_top:
stack_el1:
    .space  stackBytes
el1_stack_top:
    .org    noinitBytes
el1_resume_stack_top:

    .section __common, "aw", %nobits
    .global suspended
    .balign 64
suspended:
    .space  8

    .section .image_start, "ax"
    .global image_start
image_start:
    b       image_entry

    .section .image_entry, "ax"
image_entry:
    mrs     x0, esr_el1
    mrs     x1, CurrentEL
    mrs     x2, far_el1
    b       reset

    .section .text.reset, "ax"
    .global reset
reset:
    leaveLevel3 x1, x3
    msr     spsel, #1
    msr     daifset, #3                         // IRQ and FIQ
    mrs     x3, sctlr_el1
    bic     x3, x3, #(1 << 2)                   // data cache
    msr     sctlr_el1, x3
    ic      iallu
    mov     x3, #(3 << 20)                      // floating point on
    msr     cpacr_el1, x3
    constant x3, 0xf0f404ff
    msr     mair_el1, x3
    constant x3, 0x804327
    mrs     x4, id_aa64mmfr0_el1
    bfi     x3, x4, #32, #3                     // physical addresses as wide as the processor's
    msr     tcr_el1, x3
    address x3, thread_pointer                  // of the C library's errno
    msr     tpidr_el0, x3
    address x3, el0_stack_top
    msr     sp_el0, x3
    dsb     sy
    isb

    constant x3, hostRegister7
    ldr     w3, [x3]
    address x4, suspended
    ldr     x4, [x4]
    cbz     x3, 2f
    cbnz    x4, resume

2:  address x3, el1_stack_top
    mov     sp, x3
    mov     x29, xzr
    address x30, cstartup
    b       low_level_init

resume:
    address x3, el1_resume_stack_top
    mov     sp, x3
    bl      low_level_init
    address x0, suspended                       // or a later cold start would come here
    str     xzr, [x0]

    address x0, systemRegisters
    ldp     w2, w3, [x0]
    ldr     w4, [x0, #8]
    ldp     x5, x6, [x0, #16]
    ldp     x7, x8, [x0, #32]
    ldr     x9, [x0, #48]
    msr     vbar_el1, x9
    msr     ttbr0_el1, x7
    msr     ttbr1_el1, x8
    msr     tcr_el1, x5
    msr     mair_el1, x6
    msr     cpacr_el1, x4
    msr     actlr_el1, x3
    dsb     sy
    tlbi    vmalle1
    dsb     sy
    isb
    msr     sctlr_el1, x2
    isb

    address x0, floatingPointRegisters
    ldr     x1, [x0]
    msr     fpcr, x1
    moveKeptFloat ldp, x0, 8

    address x0, generalRegisters
    moveRegisters ldp
    ldp     x30, x1, [x0, #224]
    cbz     x30, .                              // nothing was kept
    mov     sp, x1
    mov     x0, #0
    ret

    .text
    .global suspend
suspend:
    address x0, generalRegisters
    moveRegisters stp
    mov     x1, sp
    stp     x30, x1, [x0, #224]

    address x0, floatingPointRegisters
    mrs     x1, fpcr
    str     x1, [x0]
    moveKeptFloat stp, x0, 8

    address x0, systemRegisters
    mrs     x1, sctlr_el1
    mrs     x2, actlr_el1
    stp     w1, w2, [x0]
    mrs     x1, cpacr_el1
    stp     w1, wzr, [x0, #8]
    mrs     x1, tcr_el1
    mrs     x2, mair_el1
    stp     x1, x2, [x0, #16]
    mrs     x1, ttbr0_el1
    mrs     x2, ttbr1_el1
    stp     x1, x2, [x0, #32]
    mrs     x1, vbar_el1
    str     x1, [x0, #48]
    mov     x0, #1
    ret
