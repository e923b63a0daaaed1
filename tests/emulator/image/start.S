    .section .text.start, "ax"
    .global _start
_start:
    ldr     x1, =__stack
    mov     sp, x1
    mov     x1, #(3 << 20)      // floating point on
    msr     cpacr_el1, x1
    ldr     x1, =vectors
    msr     vbar_el1, x1
    isb
    ldr     x1, =__bss
    ldr     x2, =__bss_end
1:  cmp     x1, x2
    b.hs    2f
    stp     xzr, xzr, [x1], #16
    b       1b
2:  bl      imageMain

    .macro  vector target
    .balign 128
    stp     x0, x1, [sp, #-16]!
    b       \target
    .endm

    .balign 2048
vectors:
    .rept   4                   // with the other stack pointer, which nothing uses
    vector  .
    .endr
    vector  rtxcCall
    vector  rtxcInterrupt
