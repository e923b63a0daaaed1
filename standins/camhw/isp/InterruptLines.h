#pragma once

#include <functional>

namespace camhw {

// Raises or lowers one of the camera processor's interrupt lines.
using InterruptLines = std::function<void(unsigned line, bool raised)>;

}  // namespace camhw
