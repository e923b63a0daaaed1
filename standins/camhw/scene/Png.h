#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace camhw {

struct RgbPicture {
  unsigned width = 0;
  unsigned height = 0;
  std::vector<std::uint8_t> samples;  // sRGB, row by row
};

// Both throw std::runtime_error with the library's reason.
RgbPicture readPng(const std::string& file);
void writePng(const std::string& file, const RgbPicture& picture);

}  // namespace camhw
