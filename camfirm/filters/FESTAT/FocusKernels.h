#pragma once

#include <cstdint>

// The default 3 x 3 focus filters, horizontal and vertical; 16384 is 1.
namespace festat {

using FocusKernels = std::int16_t[2][9];

inline constexpr FocusKernels kGradientKernels = {{-4916, 0, 4916, -16384, 0, 16384, -4916, 0, 4916},
                                                  {-4916, -16384, -4916, 0, 0, 0, 4916, 16384, 4916}};
inline constexpr FocusKernels kDifferenceKernels = {{-16384, 16384, 0, -16384, 16384, 0, 0, 0, 0},
                                                    {-16384, -16384, 0, 16384, 16384, 0, 0, 0, 0}};

}  // namespace festat
