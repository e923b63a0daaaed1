#pragma once

#include <cstdint>

// Cores differ in registers of their own. Kind 0 has none.
std::uint32_t MVK_core_kind();
void MVK_core_configure();  // after every reset

bool MVK_core_sleeps_deeply();  // MVK_cpu_wait is MVK_cpu_deep_wait
void MVK_cpu_deep_wait();
