#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Where the loader and the host's tools find things in the image. Offsets count from the image's start.
struct __attribute__((packed)) mvk_image_header {
  char magic[4];  // "uuid"
  std::uint32_t version;
  std::uint32_t kernel_version;  // offsets of two texts
  std::uint32_t build;
  std::uint8_t uuid[16];
  std::uint32_t patchbay;
  std::uint32_t patchbay_size;
  std::uint64_t reserved;
  std::uint32_t data;
  std::uint32_t reserved_too;
  std::uint64_t data_base;  // physical, written by the loader; 0: the data lies behind the text, as linked
};
static_assert(sizeof(mvk_image_header) == 64);
static_assert(offsetof(mvk_image_header, data_base) == 0x23c - 0x204);
extern "C" const mvk_image_header _mvk_image_header;

extern "C" const char _mvk_kernel_version[];
extern "C" const char _mvk_build[];

// Parts of the image by their addresses. Natively there is no image, and all are empty.
struct MVK_image_part {
  std::uint64_t start;
  std::uint64_t end;
};
MVK_image_part MVK_image_text();  // with the constants
MVK_image_part MVK_image_data();  // with what starts as zeros
MVK_image_part MVK_image_init();  // code that only start-up needs, in the host's memory

// What is left of a range on either side of something in it. Start-up clears and copies memory, but not its own stack.
std::array<MVK_image_part, 2> _mvk_without(MVK_image_part range, MVK_image_part kept);

// Puts a function into the start-up code.
#define MVK_INIT_CODE [[gnu::section(".text.startup")]]
