ENTRY(_start)
PHDRS { all PT_LOAD; }
SECTIONS {
  . = 0xC0001000;  /* behind the page of Exchange.h */
  .text : { *(.text.start) *(.text .text.*) } :all
  .rodata : { *(.rodata .rodata.*) }
  .data : { *(.data .data.*) }
  .bss : { *(.bss .bss.*) }
  __stack = 0xC0100000;
  ASSERT(. < __stack - 0x1000, "the monitor is too large")
  /DISCARD/ : { *(.note .note.*) *(.comment) *(.eh_frame) }
}
