#include "camfirm/filters/DIDuv/cvsrc/BmMunkres.h"

#include <algorithm>
#include <limits>

// The Hungarian method. Each row and column has a potential, which is subtracted from its costs. The rows join one at a
// time: a search among the zeros looks for a path to a free column, and when it is stuck, the smallest cost that leaves
// the searched part is taken off to make another zero. The assignments along the path then shift by one.
void bmMunkres(const float (*cost)[kBmMunkresMax], std::uint32_t n, std::uint32_t* assignment) {
  constexpr std::uint32_t kSlots = kBmMunkresMax + 1;
  constexpr float kFar = std::numeric_limits<float>::max();
  const std::uint32_t none = n;  // Also the column at which each search starts.
  float rowPotential[kSlots] = {}, columnPotential[kSlots] = {};
  std::uint32_t rowOf[kSlots];
  std::ranges::fill(rowOf, none);

  for (std::uint32_t joining = 0; joining < n; ++joining) {
    float slack[kSlots];
    std::uint32_t cameFrom[kSlots];
    bool searched[kSlots] = {};
    std::ranges::fill(slack, kFar);
    std::ranges::fill(cameFrom, none);
    std::uint32_t column = none;
    rowOf[column] = joining;
    while (rowOf[column] != none) {
      searched[column] = true;
      const std::uint32_t row = rowOf[column];
      std::uint32_t next = none;
      for (std::uint32_t j = 0; j < n; ++j) {
        if (searched[j]) continue;
        if (const float reduced = cost[row][j] - rowPotential[row] - columnPotential[j]; reduced < slack[j]) {
          slack[j] = reduced;
          cameFrom[j] = column;
        }
        if (next == none || slack[j] < slack[next]) next = j;
      }
      const float least = slack[next];
      for (std::uint32_t j = 0; j <= n; ++j) {
        if (searched[j]) {
          rowPotential[rowOf[j]] += least;
          columnPotential[j] -= least;
        } else {
          slack[j] -= least;
        }
      }
      column = next;
    }
    for (; column != none; column = cameFrom[column]) rowOf[column] = rowOf[cameFrom[column]];
  }
  for (std::uint32_t column = 0; column < n; ++column) assignment[rowOf[column]] = column;
}
