#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "CAlgoControlTq11";

// The request's bit in requestsOut, or 0 for an index that names none.
constexpr std::uint64_t RequestBit(std::uint32_t index) { return index < 64 ? std::uint64_t{1} << index : 0; }

}  // namespace

CAlgoControlTq11::CAlgoControlTq11(const char* name, CObject* parent, int priority, std::uint64_t queueDepth,
                                   std::uint64_t channelCount)
    : CAlgoControl(name, parent, priority, queueDepth, channelCount),
      regConfigs_(static_cast<RegConfigs*>(_ffwCalloc(channelCount, sizeof(RegConfigs)))) {
  FFW_ASSERT(regConfigs_ != nullptr);
  for (Channel& ch : Channels()) GenerationDefaultsSet(ch);
}

CAlgoControlTq11::~CAlgoControlTq11() {
  if (CDistMultiDrv::ms_distMultiDrv == &lenses_) CDistMultiDrv::ms_distMultiDrv = nullptr;
  for (Channel& ch : Channels()) DriversDelete(ch);
  _ffwFree(regConfigs_);
}

CAlgoControlTq11::RegConfigs& CAlgoControlTq11::RegConfigsOf(const Channel& ch) const {
  return regConfigs_[ch.channel];
}

void CAlgoControlTq11::GenerationDefaultsSet(Channel& ch) {
  ch.ltm.ltmStillGridAdjust = true;
  ch.noise.ctfPixFmt = 3;
  ch.noise.tfConfigFlag2 = false;
  ch.raw.hrdParam = 128;
  ch.raw.demosaicParam = 0;
  ch.raw.rnfRadialGainsActive.fill(kUnityQ12);
}

void CAlgoControlTq11::ParamReset(Channel& ch) {
  CAlgoControl::ParamReset(ch);
  GenerationDefaultsSet(ch);
}

void CAlgoControlTq11::GetResource(Channel& ch) {
  const std::uint32_t index = CIspEngineClientTq11::RequestAcquire();
  const bool granted = index < CIspEngineClientTq11::nbrOfReq;
  ch.mpInfo.engineRequest = granted ? CIspEngineClientTq11::ppReqList[index] : nullptr;
  ch.mpInfo.requestIndex = granted ? index : kNoRequest;
  ch.requestsOut |= RequestBit(ch.mpInfo.requestIndex);
}

void CAlgoControlTq11::ReturnIspClientReq(Channel& ch, std::uint32_t index) {
  if (!(ch.requestsOut & RequestBit(index))) return;
  ch.requestsOut &= ~RequestBit(index);
  CIspEngineClientTq11::RequestRelease(index);
}
