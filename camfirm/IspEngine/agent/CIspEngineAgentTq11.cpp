#include "camfirm/IspEngine/agent/CIspEngineAgentTq11.h"

namespace {

constexpr std::uint64_t kStackBytes = 16384;

}  // namespace

CIspEngineAgentTq11::CIspEngineAgentTq11(const char* name, CObject* parent, int priority, std::uint32_t,
                                         std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, kEngineAgentInputs, kEngineAgentOutputs, 1) {
  Spawn(kStackBytes, 0, nullptr, true);
}

// UNBUILT: the two operations below send no command yet.

int CIspEngineAgentTq11::StripProcessingFrameCntGet(std::uint32_t* count) {
  *count = 0;
  return 0;
}

int CIspEngineAgentTq11::StripProcessingCompressConfigSet(const sCIspCmdChGeneralProcessCompressConfig*) { return 0; }
