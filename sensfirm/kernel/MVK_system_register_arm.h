#pragma once

#include <cstdint>

#define MVK_READ_SYSTEM(name)                      \
  ({                                               \
    std::uint64_t value_;                          \
    asm volatile("mrs %0, " #name : "=r"(value_)); \
    value_;                                        \
  })
#define MVK_WRITE_SYSTEM(name, value) \
  asm volatile("msr " #name ", %0\n\tisb" : : "r"(static_cast<std::uint64_t>(value)) : "memory")
