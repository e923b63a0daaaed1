// The exception vectors. Interrupts and kernel calls go to the kernel; whatever else happens is a crash.

#include "camfirm/ffw64_rtxc/kernel/Frame.inc"

    .set    kernelCall, 0x15 << 26 | 0x10       // exception class and immediate of `svc #0x10`

    .macro  vector handler
    .balign 128
    stp     x0, x1, [sp, #-16]!
    b       \handler
    .endm

    .section __vectors, "ax"
    .balign 2048
    .global relocated_vectors
relocated_vectors:
    .rept   3                                   // this level on either stack, and 64-bit code below it
    vector  synchronous
    vector  rtxcInterrupt
    vector  fastInterrupt
    vector  systemError
    .endr
    .rept   4                                   // 32-bit code, of which there is none
    vector  compatibility
    .endr

    .text
synchronous:
    mrs     x0, esr_el1
    bic     w0, w0, #(1 << 25)                  // the length of the instruction
    ldr     w1, =kernelCall
    cmp     w0, w1
    b.eq    rtxcCall
    buildFrame
    mov     w2, #0
    b       report

fastInterrupt:
    buildFrame
    mov     w2, #2
    b       report

systemError:
    buildFrame
    mov     w2, #3

report:
    mov     x1, x0
    mov     w0, w2
    bl      CommonCExceptionHandler
    b       .

compatibility:
    brk     #0
