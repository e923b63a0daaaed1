#pragma once

#include <cstdint>

// Cores differ in registers of their own. Kind 0 has none.
std::uint32_t MVK_core_kind();
void MVK_core_configure();  // after every reset
