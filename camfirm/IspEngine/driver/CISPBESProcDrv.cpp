#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"

#include "camfirm/IspEngine/driver/CISPLogicalDMA.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/driver/CISPBESProcDrv";

}  // namespace

CISPBESProcDrv::CISPBESProcDrv(const char* name, CObject* parent) : CISPDriver(name, parent) {
  suspendFunc = resumeFunc = nullptr;
}

CISPLogicalDMA* CISPBESProcDrv::LogicalDMAGet(std::uint32_t slot) {
  FFW_ASSERT(slot < kDmaSlots);
  return dmas_[slot];
}

void CISPBESProcDrv::DMAInfo() {
  for (const CISPLogicalDMA* dma : dmas_)
    if (dma) dma->Info();
}

void CISPBESProcDrv::HostMetaDataDMAConfigInfoSet(std::uint64_t channel, const HostMetaData& meta) {
  for (CISPLogicalDMA* dma : dmas_)
    if (dma) dma->HostMetaDataDMAConfigInfoSet(channel, meta);
}
