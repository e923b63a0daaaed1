// Where the processor starts, and where it comes back after its power was off.

    .set    hostRegister7, 0x22baa411c
    .set    systemControlAtReset, 0x30d00800    // MMU and caches off
    .set    exceptionLevel3, 3 << 2
    .set    level1Masked, 0x3c5                 // exception level 1 on its own stack, everything masked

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
    cmp     x1, #exceptionLevel3
    b.ne    1f
    mrs     x3, scr_el3
    orr     x3, x3, #(1 << 10)                  // level 1 runs 64-bit code
    msr     scr_el3, x3
    msr     cptr_el3, xzr
    constant x3, systemControlAtReset
    msr     sctlr_el1, x3
    mov     x3, #level1Masked
    msr     spsr_el3, x3
    adr     x3, 1f
    msr     elr_el3, x3
    eret

1:  msr     spsel, #1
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
    ldp     d8, d9, [x0, #8]
    ldp     d10, d11, [x0, #24]
    ldp     d12, d13, [x0, #40]
    ldp     d14, d15, [x0, #56]

    address x0, generalRegisters
    ldp     x2, x3, [x0]
    ldp     x4, x5, [x0, #16]
    ldp     x6, x7, [x0, #32]
    ldp     x8, x9, [x0, #48]
    ldp     x10, x11, [x0, #64]
    ldp     x12, x13, [x0, #80]
    ldp     x14, x15, [x0, #96]
    ldp     x16, x17, [x0, #112]
    ldp     x18, x19, [x0, #128]
    ldp     x20, x21, [x0, #144]
    ldp     x22, x23, [x0, #160]
    ldp     x24, x25, [x0, #176]
    ldp     x26, x27, [x0, #192]
    ldp     x28, x29, [x0, #208]
    ldp     x30, x1, [x0, #224]
    cbz     x30, .                              // nothing was kept
    mov     sp, x1
    mov     x0, #0
    ret

    .text
    .global suspend
suspend:
    address x0, generalRegisters
    stp     x2, x3, [x0]
    stp     x4, x5, [x0, #16]
    stp     x6, x7, [x0, #32]
    stp     x8, x9, [x0, #48]
    stp     x10, x11, [x0, #64]
    stp     x12, x13, [x0, #80]
    stp     x14, x15, [x0, #96]
    stp     x16, x17, [x0, #112]
    stp     x18, x19, [x0, #128]
    stp     x20, x21, [x0, #144]
    stp     x22, x23, [x0, #160]
    stp     x24, x25, [x0, #176]
    stp     x26, x27, [x0, #192]
    stp     x28, x29, [x0, #208]
    mov     x1, sp
    stp     x30, x1, [x0, #224]

    address x0, floatingPointRegisters
    mrs     x1, fpcr
    str     x1, [x0]
    stp     d8, d9, [x0, #8]
    stp     d10, d11, [x0, #24]
    stp     d12, d13, [x0, #40]
    stp     d14, d15, [x0, #56]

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
