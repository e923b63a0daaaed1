#include "hardware/Reset.inc"

// Where the processor starts, and where it comes back after its power was off. Until the address translation is on, this
// runs wherever the loader has put the image.

    .set    pageBytes, 4096
    .set    stackBytes, 8192
    .set    translationOn, 0x881005             // with both caches; what can be written never runs
    .set    memoryTypes, 0x0000ff004ff400ff     // MAIR, see MVK_mmu.cpp
    .set    contextSaved, 0xcafe4b0b
    .set    endOfFrames, 0x7777777777777700     // where backtraces stop

    .set    powerMarker, 0x358                  // offsets in mvk_power_record
    .set    powerEntry, 0x360
    .set    headerDataBase, 0x23c               // in the image

// Tables. The first level has an entry for each 2 MB of the window from address 0 on; the image lies within one of them,
// and its pages are few enough to leave the end of their table to the first level.
    .set    windowLog2, 25
    .set    firstLevel, pageBytes - 8 * (1 << (windowLog2 - 21))
    .set    table, 0x403
    .set    codePage, 0x483                     // read-only
    .set    dataPage, 0x0060000000000403        // never executable

    .macro  spin
    .balign 128
    mrs     x28, esr_el1
    mrs     x29, far_el1
    mrs     x30, elr_el1
    b       .
    .endm

    .section .image_start, "ax"
    .global _mvk_image, _mvk_image_header
_mvk_image:                                     // the vectors at first
    b       reset
    .rept   3
    spin
    .endr
    .org    0x200
    b       lost
_mvk_image_header:
    .ascii  "uuid"
    .word   4
    .word   _mvk_kernel_version - _mvk_image
    .word   _mvk_build - _mvk_image
    .quad   _mvk_uuid_low, _mvk_uuid_high       // from the build
    .word   _mvk_patchbay - _mvk_image
    .word   _mvk_patchbay_size
    .quad   0
    .word   _mvk_data_start - _mvk_image
    .word   0
    .quad   0                                   // written by the loader
    .rept   11
    spin
    .endr

    .org    0x800
lost:
    spin

reset:
    mrs     x0, CurrentEL
    leaveLevel3 x0, x0
    msr     daifset, #3                         // IRQ and FIQ
    adr     x20, _mvk_image
    msr     vbar_el1, x20
    mov     x0, #(3 << 20)                      // floating point on
    msr     cpacr_el1, x0
    isb
    mrs     x0, sctlr_el1
    tbz     x0, #2, 2f                          // the data cache is off
    bic     x0, x0, #(1 << 2)
    msr     sctlr_el1, x0
    isb
    mov     x0, #3
    bl      _mvk_cache_all
    ic      iallu
2:  ldr     x0, =memoryTypes
    msr     mair_el1, x0
    msr     pan, #0

// From here on x21 is how far the text lies from where it is linked, x22 the same for the data.
    ldr     x0, =_mvk_image
    sub     x21, x20, x0
    mov     x22, x21
    ldr     w0, [x20, #headerDataBase]
    ldr     w1, [x20, #(headerDataBase + 4)]
    orr     x0, x0, x1, lsl #32
    cbz     x0, 3f
    ldr     x1, =_mvk_data_start
    sub     x22, x0, x1
3:  ldr     x0, =_mvk_boot
    add     x23, x0, x22                        // the tables
    ldr     x0, =_mvk_power
    add     x0, x0, x22
    ldr     x0, [x0, #powerMarker]
    ldr     x1, =contextSaved
    cmp     x0, x1
    cset    x24, eq                             // a warm start
    b.eq    4f
    bl      fillTables

4:  add     x0, x23, #firstLevel
    msr     ttbr0_el1, x0
    ldr     x0, =(2 << 30 | 1 << 23 | 1 << 8 | (64 - windowLog2))  // nothing at the top; cached tables
    mrs     x1, id_aa64mmfr0_el1
    bfi     x0, x1, #32, #3                     // physical addresses as wide as the processor's
    msr     tcr_el1, x0
    mrs     x0, midr_el1
    ldr     x1, =0x610f00e0                     // for 4 KB pages; other cores: MVK_core_configure
    cmp     x0, x1
    b.ne    5f
    mrs     x0, s3_0_c15_c1_2
    orr     x0, x0, #(1 << 34)
    msr     s3_0_c15_c1_2, x0

5:  ldr     x0, =linkedVectors
    msr     vbar_el1, x0
    dsb     sy
    tlbi    vmalle1
    dsb     sy
    isb
    mrs     x0, sctlr_el1
    ldr     x1, =translationOn
    orr     x0, x0, x1
    bic     x0, x0, #(1 << 1)                   // words needn't be aligned
    msr     sctlr_el1, x0
    isb
    tlbi    alle3                               // undefined here: the exception leads to where the image is linked
    b       .

fillTables:                                     // x0 entry, x1 what it says, x2 linked address, x3 end
    mov     x0, x23
    ldr     x2, =_mvk_image
    add     x1, x2, x21
    add     x1, x1, #codePage
    ldr     x3, =_mvk_data_start
    mov     x4, x30
    bl      fillPages
    add     x1, x2, x22
    ldr     x5, =dataPage
    add     x1, x1, x5
    ldr     x3, =_mvk_data_end
    bl      fillPages
    add     x3, x23, #pageBytes
1:  cmp     x0, x3
    b.hs    2f
    str     xzr, [x0], #8
    b       1b
2:  add     x1, x23, #table
    ldr     x2, =_mvk_image
    lsr     x2, x2, #21
    add     x0, x23, #firstLevel
    str     x1, [x0, x2, lsl #3]
    ret     x4

fillPages:
    cmp     x2, x3
    b.hs    1f
    str     x1, [x0], #8
    add     x1, x1, #pageBytes
    add     x2, x2, #pageBytes
    b       fillPages
1:  ret

enterImage:
    cbnz    x24, 1f
    msr     spsel, #0
    ldr     x0, =_mvk_init_stack + stackBytes
    mov     sp, x0
    ldr     x0, =thread_pointer                 // of the C library's errno
    msr     tpidr_el0, x0
    ldr     x29, =endOfFrames
    mov     x30, xzr
    mov     x0, x22
    mov     x1, x20
    b       MVK_crt_start
1:  ldr     x0, =_mvk_power
    ldr     x0, [x0, #powerEntry]
    cbz     x0, .
    br      x0
    .ltorg

    .org    0x1000
linkedVectors:
    .rept   4
    spin
    .endr
    .balign 128
    b       enterImage
    .rept   11
    spin
    .endr

    .text
// One operation for every line of a cache. x7 and x5 choose its last way and set, x8 and x6 are one of each. All caches
// have a multiple of four sets.
    .macro  everyLine operation
3:  add     x9, x7, x5
4:  .rept   4
    dc      \operation, x9
    sub     x9, x9, x6
    .endr
    cmp     x9, x7
    b.ge    4b
    subs    x7, x7, x8
    b.hs    3b
    .endm

// Every data cache by set and way. x0: 1 cleans, 2 invalidates, 3 does both. Needs no memory.
    .global _mvk_cache_all
_mvk_cache_all:
    dsb     sy
    mrs     x1, clidr_el1
    ubfx    x2, x1, #24, #3                     // levels down to the memory that everybody shares
    mov     x3, xzr
1:  cmp     x3, x2
    b.hs    7f
    add     x4, x3, x3, lsl #1
    lsr     x4, x1, x4
    and     x4, x4, #7
    cmp     x4, #2
    b.lo    6f                                  // no cache for data
    lsl     x4, x3, #1
    mrs     x12, daif
    msr     daifset, #3                         // whoever interrupts this may select another level
    msr     csselr_el1, x4
    isb
    mrs     x5, ccsidr_el1
    msr     daif, x12
    and     x9, x5, #7
    add     x9, x9, #4                          // log2 of the line's bytes
    mov     x10, #1
    lsl     x6, x10, x9
    ubfx    x7, x5, #3, #10                     // the last way
    clz     w8, w7
    lsl     x7, x7, x8
    orr     x7, x7, x4
    lsl     x8, x10, x8
    ubfx    x5, x5, #13, #15                    // the last set
    lsl     x5, x5, x9
    tbz     x0, #1, 2f
    tbz     x0, #0, 5f
    everyLine cisw
    b       6f
2:  everyLine csw
    b       6f
5:  everyLine isw
6:  add     x3, x3, #1
    b       1b
7:  msr     csselr_el1, xzr
    dsb     sy
    isb
    ret
