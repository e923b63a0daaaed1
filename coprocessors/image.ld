/* The memory map of both co-processors. The stack comes down from the end of the data memory. */
ENTRY(Reset)
SECTIONS {
  .text 0 : {
    KEEP(*(.vectors))
    *(.text.Reset)
    *(.text .text.*)
    *(.rodata .rodata.*)
    . = ALIGN(4);
  }
  .bss 0x10000000 (NOLOAD) : {
    dataStart = .;
    *(.bss .bss.*)
    dataEnd = .;
  }
  /DISCARD/ : { *(.ARM.exidx*) }
}
ASSERT(Reset == 0x125, "the reset handler must follow the vector table")
ASSERT(SIZEOF(.text) <= codeBytes, "the program does not fit the code memory")
