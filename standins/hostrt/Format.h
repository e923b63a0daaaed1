#pragma once

#include <initializer_list>
#include <string>

#include "standins/hostrt/Value.h"

namespace hostrt {

// Fills a text with values: "%@" takes any value, the conversions of printf take numbers, with flags and widths.
// As in C, an integer conversion without a length ("%d", "%u") shows the low 32 bits.
std::string format(const char* text, std::initializer_list<Value> values);

// C's printf into a string.
[[gnu::format(printf, 1, 2)]] std::string cformat(const char* text, ...);

}  // namespace hostrt
