#include "camfirm/filters/PDE/CPDEProc.h"

namespace {

constexpr std::uint64_t kStackBytes = 20480;

}  // namespace

CPDEProc::CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t)
    : CMultiFilter(name, parent, priority, kChannels, kChannels, 1, 1, kPDEProcInputs, kPDEProcOutputs, kPDEProcPools) {
  Spawn(kStackBytes, 0, nullptr, true);
}

// UNBUILT: the data files
int CPDEProc::TolvinSetRef(const sCIspCmdChDataFileLoad*) { return 0; }
int CPDEProc::TolvinSetCalib(const sCIspCmdChDataFileLoad*) { return 0; }
int CPDEProc::TolvinSetSpotDB(const sCIspCmdChDataFileLoad*) { return 0; }
