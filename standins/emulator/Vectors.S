// Every exception from the image saves x0 to x30, hands them to the monitor and returns to the image.
    .macro each operation
    .irp n, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30
    \operation x\n, [sp, #(\n * 8)]
    .endr
    .endm

    .section .text.start, "ax"
    .global _start
_start:
    ldr     x0, =__stack - 256
    mov     sp, x0
    ldr     x1, =vectors
    msr     vbar_el2, x1
    bl      monitorStart
    b       enterImage

trap:
    each    str
    mov     x0, sp
    bl      monitorTrap
enterImage:
    each    ldr
    add     sp, sp, #256
    eret

    .balign 2048
vectors:
    .rept 16
    .balign 128
    sub     sp, sp, #256
    b       trap
    .endr
