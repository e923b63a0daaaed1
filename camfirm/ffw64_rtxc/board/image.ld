/* The image is linked to run at address 0; the host looks for its entry and its build information at fixed places. */

ENTRY(image_start)
EXTERN(relocated_vectors buildInformation main)
PHDRS { image PT_LOAD FLAGS(7); tls PT_TLS; }

SECTIONS {
  . = 0;
  __text : {
    KEEP(*(.image_start))
    . = 0x4000;
    KEEP(*(.image_entry))
    . = 0x4010;
    KEEP(*(.build_information))
    KEEP(*(.text.reset))
    *(.text .text.*)
  } :image
  __cstring : { *(.rodata.str1.* .rodata.*.str1.*) }
  __const : { *(.rodata .rodata.*) *(.data.rel.ro .data.rel.ro.*) }
  __vectors : ALIGN(2048) { KEEP(*(__vectors)) }
  __init_once : ALIGN(8) { *(__init_once) . = ALIGN(8); }
  __data : ALIGN(64) { *(.data .data.*) *(.got .got.*) }

  /* Thread-local data belongs to the C library. There is one copy, where it is linked; the second part of it is cleared
     with the zero-filled data that follows. */
  . = ALIGN(64);
  .tdata : { *(.tdata .tdata.*) } :image :tls
  .tbss : { *(.tbss .tbss.*) } :image :tls
  thread_pointer = ADDR(.tdata) - 16;
  bss_start = ADDR(.tbss);
  . = bss_start + SIZEOF(.tbss);
  __bss : { *(.bss .bss.*) . = ALIGN(64); bss_end = .; } :image

  __noinit : ALIGN(64) { *(__noinit) }
  __common : { common_start = .; *(__common) *(COMMON) . = ALIGN(64); common_end = .; }

  text_size = SIZEOF(__text);
  cstring_size = SIZEOF(__cstring);
  const_size = SIZEOF(__const);
  data_size = SIZEOF(__data);
  bss_size = SIZEOF(__bss);
  common_size = SIZEOF(__common);
  noinit_size = SIZEOF(__noinit);
  data_start = ADDR(__init_once);

  .init_array : { KEEP(*(.init_array .init_array.* .ctors .ctors.*)) }
  /DISCARD/ : { *(.comment) *(.note .note.*) *(.eh_frame .eh_frame.*) *(.fini_array .fini_array.*) }

  ASSERT(buildInformation == 0x4010 && reset == 0x4114, "the start of the image has moved")
  ASSERT(suspended == common_start && el1_resume_stack_top == common_start, "the start-up's data has moved")
  ASSERT(SIZEOF(.init_array) == 0, "a static object has a constructor, and nothing runs those")
  ASSERT(ALIGNOF(.tdata) <= 16 && ALIGNOF(.tbss) <= 16, "thread-local data is aligned too much")
  ASSERT(common_end < 0xf00000, "the image leaves less than a megabyte to the heap")
}
