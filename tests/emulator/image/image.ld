ENTRY(_start)
PHDRS { all PT_LOAD; }
SECTIONS {
  . = 0;
  .text : { *(.text.start) *(.text .text.*) } :all
  .rodata : { *(.rodata .rodata.*) }
  .data : { *(.data .data.*) }
  .bss : { __bss = .; *(.bss .bss.* COMMON) . = ALIGN(16); __bss_end = .; }
  __stack = ALIGN(., 16) + 0x10000;
  /DISCARD/ : { *(.note .note.*) *(.comment) *(.eh_frame) }
}
