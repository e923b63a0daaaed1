#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"

#include <cstddef>
#include <utility>

#include "camfirm/IspEngine/driver/CPIODMA.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRegActionTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

namespace {

constexpr char kLogSource[] = "IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11";

constexpr std::uint32_t kPatchTable = 124;

// Room for a job that writes every register of every port, and the two patch registers.
constexpr std::uint32_t kActionCapacity = [] {
  std::uint32_t registers = 2;
  for (const sIspDmaDesc& dma : kIspDmaMap) registers += dma.bytes / 4;
  return registers;
}();

}  // namespace

CISPLogicalDMAManagerTq11::CISPLogicalDMAManagerTq11(const char* name, CObject* parent) : CObject(name, parent) {
  const std::uint32_t bytes = CPIODMA::GenPIOTableWriteMaximumSize(kPatchTable);
  pPatchDmaSettingSharedMemory =
      CSharedMemory::Malloc(bytes, SharedMemoryTag("PDMA"), this, nullptr, CACHE_MODE_LEGACY, kLogSource, __LINE__);
  FFW_ASSERT(NULL != pPatchDmaSettingSharedMemory);
  actions_ =
      new CISPRegActionTq11(name, this, kActionCapacity, kIspBankBytes, pPatchDmaSettingSharedMemory, bytes, false);
}

CISPLogicalDMAManagerTq11::~CISPLogicalDMAManagerTq11() { CSharedMemory::Free(pPatchDmaSettingSharedMemory); }

CISPLogicalDMATq11* CISPLogicalDMAManagerTq11::GetDma(_eISPHWTq11DMAId id, bool compress) {
  FFW_ASSERT(id < kIspDmas);
  if (!dmas_[id]) dmas_[id] = new CISPLogicalDMATq11(Name(), this, id, compress);
  dmas_[id]->setCompEn(compress);
  return dmas_[id];
}

CISPLogicalFDDMATq11* CISPLogicalDMAManagerTq11::GetFDDma(_eLogicalFDDMATq11 id) {
  FFW_ASSERT(id < kFDDmas);
  if (!fdDmas_[id]) fdDmas_[id] = new CISPLogicalFDDMATq11(Name(), this, id);
  return fdDmas_[id];
}

void CISPLogicalDMAManagerTq11::DmasDelete() {
  for (CISPLogicalDMATq11*& dma : dmas_) delete std::exchange(dma, nullptr);
  for (CISPLogicalFDDMATq11*& dma : fdDmas_) delete std::exchange(dma, nullptr);
}

template <typename Visitor>
void CISPLogicalDMAManagerTq11::ForEachDma(std::uint32_t section, Visitor visit) {
  FFW_ASSERT(section < kIspSections);
  for (std::uint32_t id = 0; id < kIspDmas; ++id)
    if (kIspDmaMap[id].section == section && dmas_[id]) visit(*dmas_[id]);
}

void CISPLogicalDMAManagerTq11::DisableAllDMA() {
  for (CISPLogicalDMATq11* dma : dmas_)
    if (dma) dma->EnableSet(false);
}

void CISPLogicalDMAManagerTq11::DisableAllDMABySection(std::uint32_t section) {
  FFW_ASSERT(section < kIspSections);
  for (std::uint32_t id = 0; id < kIspDmas; ++id)
    if (kIspDmaMap[id].section == section && kIspDmaMap[id].IsPort()) GetDma(_eISPHWTq11DMAId{id})->EnableSet(false);
}

void CISPLogicalDMAManagerTq11::DisableAllDMAByDestination(eDataDestination destination) {
  FFW_ASSERT(Number(destination) < kFirstDestination + kDestinations);
  for (const std::uint8_t section : SectionsOf(destination)) DisableAllDMABySection(section);
}

void CISPLogicalDMAManagerTq11::DisableAllDMABySource(eDataSource source) {
  FFW_ASSERT(Number(source) < kDataSources);
  if (source == eDataSource::VisionPipe0 || source == eDataSource::VisionPipe1) return;
  for (const std::uint8_t section : SectionsOf(source)) DisableAllDMABySection(section);
}

void CISPLogicalDMAManagerTq11::Convert2HWActionForSection(std::uint32_t section) {
  ForEachDma(section, [this](CISPLogicalDMATq11& dma) { dma.Convert2HWAction(actions_); });
}

void CISPLogicalDMAManagerTq11::FDMapsWriteToHW(std::uint32_t bank) {
  for (std::uint32_t id = kFDDmaMap0; id < kFDDmas; ++id)
    if (fdDmas_[id]) fdDmas_[id]->WriteToHW(bank);
}

std::uint32_t CISPLogicalDMAManagerTq11::GetWholeDMASizeBySection(std::uint32_t section) {
  std::uint32_t bytes = 0;
  ForEachDma(section, [&](CISPLogicalDMATq11& dma) { bytes += dma.IsEnabled() ? dma.height * dma.stride : 0; });
  return bytes;
}

void CISPLogicalDMAManagerTq11::DumpAction(CBundle* bundle, std::uint32_t directory) {
  actions_->DumpAction(bundle, directory);
}

void CISPLogicalDMAManagerTq11::DumpDMABySection(std::uint32_t section, CBundle* bundle, std::uint32_t directory) {
  ForEachDma(section, [&](CISPLogicalDMATq11& dma) { dma.Dump(bundle, directory); });
}
