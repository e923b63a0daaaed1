#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::ConfigDenseAFTile(Channel&, std::uint8_t, algoctl::Corners&) {
  // UNBUILT: the dense AF grid
}

void CAlgoControlTq11::MapAFRoi2DenseAFTileGrid(Channel&, std::uint8_t, std::uint32_t, const algoctl::Corners&,
                                                std::uint32_t, std::uint32_t) {
  // UNBUILT: a region of interest on that grid
}
