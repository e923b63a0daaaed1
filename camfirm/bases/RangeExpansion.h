#pragma once

#include <cstdint>

// Fills a curve of `count` points, spread evenly over the 16-bit range, with (x - offset) * gain. The values are
// limited to 0 to 65535. A count of 0 or less writes nothing.
void GenerateRangeExpansionCurve(std::uint32_t* curve, int count, std::uint32_t offset, float gain);
