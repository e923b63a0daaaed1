#pragma once

#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/scene/RawGrid.h"

namespace camhw {

// The luma that local tone mapping and its statistics work with: a weighted sum of a cell's colours, the largest of its
// weighted colours, or the mean of the two.
class ToneLuma {
 public:
  ToneLuma() = default;  // plain BT.709 luma
  explicit ToneLuma(TableMemory& bank);

  float average(const Grid<float>::Cell& cell) const;
  float largest(const Grid<float>::Cell& cell) const;
  float mixed(const Grid<float>::Cell& cell) const { return (average(cell) + largest(cell)) / 2; }

 private:
  Grid<float>::Cell averageWeights_ = {0.213f, 0.715f, 0.072f}, maximumWeights_ = {1, 1, 1};
};

// Applies the colour block's local tone curves and the global curve after them, if the bank has them on. Each cell's
// luma is looked up in the curves of the four nearest blocks, and its colours are scaled alike. They first pass through
// the blocks' colour matrices, if there are any.
void mapLocalTones(machine::Machine& machine, unsigned bankIndex, TableMemory& bank, Grid<float>& rgb);

}  // namespace camhw
