#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "standins/machine/Memory.h"

namespace senshost {

// What the loader does to the sensor firmware before it starts: it fills the parameter block in.
class Loader {
 public:
  explicit Loader(std::span<std::uint8_t> parameters);  // fills in what no start does without
  explicit Loader(const machine::Memory& memory);       // finds the block of an image

  void set(std::string_view tag, std::uint64_t value);  // "XWQt"; throws std::runtime_error for an unknown one

 private:
  std::span<std::uint8_t> valueOf(std::string_view tag);

  std::span<std::uint8_t> parameters_;
};

}  // namespace senshost
