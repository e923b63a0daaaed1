#pragma once

#include <cstdint>

// Sizes in bytes. Natively there is no image, and all are 0.
struct sImageSections {
  std::uint64_t text;
  std::uint64_t cstring;
  std::uint64_t constants;
  std::uint64_t data;
  std::uint64_t bss;
  std::uint64_t common;
  std::uint64_t noinit;
  std::uintptr_t dataStart;  // everything that the firmware changes lies behind it
};

sImageSections ImageSections();
