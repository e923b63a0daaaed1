#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControl::StatEnable(std::uint64_t channel, std::uint8_t instance, bool enable) {
  return Execute(eAlgoControlCmd::StatEnable, channel, [&](Channel& ch) {
    if (instance < algoctl::kStatInstances) ch.stat[instance].statEnable = enable;
  });
}

int CAlgoControl::StatConfigGet(std::uint64_t channel, std::uint8_t instance, sCFEStatConfig* config) {
  return Execute(eAlgoControlCmd::StatConfigGet, channel, [&](Channel& ch) {
    if (instance >= algoctl::kStatInstances) return;
    StatHdrBufferFill(ch, instance);
    *config = {.size = ch.stat[instance].statBufferSize};
  });
}

// UNBUILT: the other settings and queries of the statistics
