/*
 * Searches pairs from the front and takes the first that fits, so the table's order decides the
 * result.
 */
#include "sensfirm/Vnx/util/PairTable.h"

#include <algorithm>

namespace {

template <typename Fits>
bool findOrLast(PairTable pairs, TablePair* out, Fits fits) {
  // Looking for at least 15 in keys 10, 20, 40 gives 20; for at least 50 none fits, and the last
  // pair, 40, is copied.
  const auto found = std::ranges::find_if(pairs, fits);
  *out = found == pairs.end() ? pairs.back() : *found;
  return found != pairs.end();
}

}  // namespace

void table_lookup_ceil(PairTable pairs, std::uint32_t wanted, TablePair* out) {
  findOrLast(pairs, out, [&](const TablePair& pair) { return pair.key >= wanted; });
}

bool table_lookup_floor(PairTable pairs, std::uint32_t wanted, TablePair* out) {
  return findOrLast(pairs, out, [&](const TablePair& pair) { return pair.key <= wanted; });
}

bool table_lookup_by_value(PairTable pairs, std::uint32_t wantedCode, TablePair* out) {
  const auto found = std::ranges::find(pairs, wantedCode, &TablePair::code);
  if (found == pairs.end()) return false;
  *out = *found;
  return true;
}
