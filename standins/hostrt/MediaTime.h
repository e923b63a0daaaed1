#pragma once

#include <cstdint>

namespace hostrt {

// A rational time as the capture stack stamps frames.
struct MediaTime {
  std::int64_t value = 0;
  std::int32_t timescale = 1;  // units in a second
  std::uint32_t flags = 0;
  std::int64_t epoch = 0;

  double seconds() const { return timescale ? static_cast<double>(value) / timescale : 0; }
};

}  // namespace hostrt
