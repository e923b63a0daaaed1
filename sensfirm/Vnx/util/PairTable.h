#pragma once

#include <cstdint>
#include <span>

// Tables of drivers, such as {sample interval, register value}, in the order in which they are to be searched. They
// hold at least one pair.
struct TablePair {
  std::uint32_t key;
  std::uint32_t code;
};
using PairTable = std::span<const TablePair>;

// The first key that is at least, or at most, the wanted one. Failing that the last pair, which `floor` tells.
void table_lookup_ceil(PairTable pairs, std::uint32_t wanted, TablePair* out);
bool table_lookup_floor(PairTable pairs, std::uint32_t wanted, TablePair* out);

bool table_lookup_by_value(PairTable pairs, std::uint32_t wantedCode, TablePair* out);  // leaves `out` when false
