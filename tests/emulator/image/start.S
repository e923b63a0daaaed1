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

    .balign 2048
vectors:
    .rept   5
    .balign 128
    b       .
    .endr
    .balign 128
    b       interrupt

    .set    kFrame, 32 * 8 + 32 * 16
    .macro  each operation
    .irp    n, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 30
    \operation x\n, [sp, #(\n * 8)]
    .endr
    .irp    n, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31
    \operation q\n, [sp, #(256 + \n * 16)]
    .endr
    .endm

interrupt:
    sub     sp, sp, #kFrame
    each    str
    bl      imageInterrupt
    each    ldr
    add     sp, sp, #kFrame
    eret
