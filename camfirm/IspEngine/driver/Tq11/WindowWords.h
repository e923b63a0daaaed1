#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

// The words of a sub-block's register window, by byte offset. Writes mark nothing for the next commit.
class WindowWords {
 public:
  explicit WindowWords(std::uint32_t* window) : window_(window) {}

  std::uint32_t& operator[](std::uint32_t offset) const { return window_[offset / 4]; }
  void Set(std::uint32_t offset, RegisterField field, std::uint32_t value) const {
    (*this)[offset] = field.With((*this)[offset], value);
  }
  sBTRect Region(std::uint32_t start, std::uint32_t end) const {
    const auto [x, y] = BlockRegisters::kXY;
    const std::uint32_t first = (*this)[start], last = (*this)[end];
    return {x.Get(first), y.Get(first), x.Get(last) - x.Get(first), y.Get(last) - y.Get(first)};
  }

 private:
  std::uint32_t* const window_;
};
