#pragma once

#include <cstddef>
#include <cstdint>

// What the compiler and the standard library expect of the system. The image exports these under the standard names.
void* MVK_cxx_new(std::size_t size);        // panics when the heap is exhausted
void* MVK_cxx_new_array(std::size_t size);  // likewise
[[noreturn]] void MVK_cxx_pure_virtual();

// One-time initialisation of function-local statics: acquire returns 1 to whoever must initialise and then release.
int MVK_cxa_guard_acquire(std::uint64_t* guard);
void MVK_cxa_guard_release(std::uint64_t* guard);
