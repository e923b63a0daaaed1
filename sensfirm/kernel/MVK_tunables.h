#pragma once

#include <cstdint>

// Register settings of this processor, which start-up makes once.
struct mvk_tunable {
  std::uint64_t block;  // physical address
  std::uint64_t block_size;
  std::uint32_t offset;
  std::uint32_t bits;  // of the register: 32 or 64
  std::uint64_t kept;
  std::uint64_t set;
};
void MVK_tunable_apply(const mvk_tunable& tunable);
void MVK_tunables_apply();

void MVK_power_tunables_apply();  // what power domains wake up with
