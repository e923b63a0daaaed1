#include "camfirm/filters/AlgoControl/BlockSizes.h"

namespace algoctl {

void BlockSizesProgram(const Frame&, Size16) {
  // UNBUILT: needs the interfaces of the block drivers
}

void ToneRegionsProgram(const sAlgoControlChDescr&, std::uint16_t) {
  // UNBUILT: needs the interface of the colour driver
}

}  // namespace algoctl
