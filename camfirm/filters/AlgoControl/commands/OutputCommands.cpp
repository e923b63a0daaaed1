#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControl::FDEnable(std::uint64_t channel, bool enable) {
  return Execute(eAlgoControlCmd::FDEnable, channel, [&](Channel& ch) {
    const CSystemConfigurator* system = CSystemConfigurator::instance;
    ch.faces.fdEnable = enable && system && system->IsHWBlockSupported(ISP_HW_BLOCK_FACE_DETECTION);
  });
}

// UNBUILT: the other settings and queries of the outputs
int CAlgoControl::OutputStreamEnable(std::uint64_t, eBackEndOutput, bool, std::uint32_t) { return 0; }
int CAlgoControl::AuxSclPyrConfig(std::uint64_t, bool, bool, std::uint32_t) { return 0; }
int CAlgoControl::BESOutputValidRectGet(std::uint64_t, const sAlgoCtrlBESOutputValidRectGetConfig&, sCIspRect&) {
  return 0;
}
