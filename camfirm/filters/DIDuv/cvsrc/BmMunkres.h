#pragma once

#include <cstdint>

inline constexpr std::uint32_t kBmMunkresMax = 10;

// Assigns a column to each row of an n x n matrix of finite costs, so that their sum is least. n is at most
// kBmMunkresMax.
void bmMunkres(const float (*cost)[kBmMunkresMax], std::uint32_t n, std::uint32_t* assignment);
