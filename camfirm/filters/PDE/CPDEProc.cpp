#include "camfirm/filters/PDE/CPDEProc.h"

#include "camfirm/ffw64_rtxc/ffw/Result.h"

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

// UNBUILT: the host's settings and the calibration
int CPDEProc::PropertyWrite(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }
int CPDEProc::OutputConfig(std::uint64_t, const sPDEOutputConfig*) { return 0; }
int CPDEProc::CalDataGet(std::uint64_t, void*, std::uint32_t) { return kFailed; }
int CPDEProc::CalDataSet(std::uint64_t, void*, std::uint32_t) { return kFailed; }
