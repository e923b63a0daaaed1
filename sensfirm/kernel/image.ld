/* The image is linked to run at 16 MB. The loader finds its header behind the first vectors. Code at reset maps the
   image with one table, whose end it needs for itself: see Reset.S. */

ENTRY(_mvk_image)
EXTERN(_mvk_image _mvk_vectors)
PHDRS { init PT_LOAD FLAGS(5); text PT_LOAD FLAGS(5); data PT_LOAD FLAGS(6); tls PT_TLS; }

SECTIONS {
  /* What only start-up needs lies in the host's memory and is mapped by itself. */
  _mvk_init_code 0x1200000 : {
    _mvk_init_code_start = .;
    *(.text.startup .text.startup.*)
    _mvk_init_code_end = .;
  } :init

  . = 0x1000000;
  _mvk_text_start = .;
  __text : {
    KEEP(*(.image_start))
    . = 0x1800;
    KEEP(*(.image_vectors))
    *(.text .text.*)
  } :text
  __const : { *(.rodata .rodata.*) *(.data.rel.ro .data.rel.ro.*) }
  _mvk_mtab : ALIGN(8) { *(_mvk_mtab) }
  . = ALIGN(4096);
  _mvk_text_end = .;

  _mvk_data_start = .;
  _mvk_boot : { _mvk_boot = .; . += 4096; } :data
  _mvk_page_tables : { _mvk_page_tables = .; . += 16 * 4096; _mvk_page_tables_end = .; }
  _mvk_heap : { *(.bss._mvk_heap) }
  _mvk_init_stack : { *(.data._mvk_init_stack) }
  _mvk_irq_stack : { *(.data._mvk_irq_stack) }
  _mvk_ext_stack : { *(.data._mvk_ext_stack) }
  __data : ALIGN(64) { *(.data.mvk_build) *(.data .data.*) *(.got .got.*) }
  _mvk_patchbay : { KEEP(*(.mvk.patchbay)) }
  _mvk_power : { KEEP(*(.mvk.power)) }
  _vnx_service : { KEEP(*(.vnx.service)) }
  _vnx_endpoint : { KEEP(*(_vnx_endpoint)) }
  __qvmevent : { *(__qvmevent) }
  _mvk_threads : ALIGN(8) { KEEP(*(_mvk_threads)) }
  __mod_init_func : ALIGN(8) {
    _mvk_constructors = .;
    KEEP(*(SORT_BY_INIT_PRIORITY(.init_array.*)))
    KEEP(*(.init_array))
    _mvk_constructors_end = .;
  }

  /* Thread-local data belongs to the C library. There is one copy, where it is linked; the second part of it is cleared
     with the zero-filled data that follows. */
  . = ALIGN(64);
  .tdata : { *(.tdata .tdata.*) } :data :tls
  .tbss : { *(.tbss .tbss.*) } :data :tls
  thread_pointer = ADDR(.tdata) - 16;
  _mvk_zero_start = ADDR(.tbss);
  . = _mvk_zero_start + SIZEOF(.tbss);
  __bss : { *(.bss .bss.* COMMON) . = ALIGN(64); } :data
  _mvk_zero_end = .;
  . = ALIGN(4096);
  _mvk_data_end = .;

  /* The formats of the motion library's log are only for the host's tools, and aren't loaded. */
  __QVMA 0 (INFO) : { __start___qvma_log_string = .; *(__qvma_log_string) }

  PROVIDE(_mvk_uuid_low = 0);
  PROVIDE(_mvk_uuid_high = 0);
  _mvk_patchbay_size = SIZEOF(_mvk_patchbay);

  /DISCARD/ : { *(.comment) *(.note .note.*) *(.eh_frame .eh_frame.*) *(.fini_array .fini_array.*) }

  ASSERT(ADDR(__text) == 0x1000000 && _mvk_vectors == 0x1001800, "the vectors have moved")
  ASSERT(_mvk_data_end <= 0x11ef000, "the image is too large for the table at reset")
  ASSERT(ALIGNOF(.tdata) <= 16 && ALIGNOF(.tbss) <= 16, "thread-local data is aligned too much")
}
