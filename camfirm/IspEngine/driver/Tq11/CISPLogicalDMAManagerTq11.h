#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMATq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalFDDMATq11.h"

class CISPRegActionTq11;

// The DMA settings of one job, and the register actions that they turn into. A manager belongs to one job at a time,
// from its set-up until its completion. Its DMAs are made on first use and keep their settings from job to job.
//
// A DMA, section, source or destination that does not exist stops the firmware.
class CISPLogicalDMAManagerTq11 : public CObject {
 public:
  CISPLogicalDMAManagerTq11(const char* name, CObject* parent);
  ~CISPLogicalDMAManagerTq11() override;

  CISPLogicalDMATq11* GetDma(_eISPHWTq11DMAId id, bool compress = false);
  CISPLogicalFDDMATq11* GetFDDma(_eLogicalFDDMATq11 id);

  // Frees the DMAs, so that the next user finds their defaults.
  void DmasDelete();

  void DisableAllDMA();  // those that exist
  void DisableAllDMABySection(std::uint32_t section);
  void DisableAllDMAByDestination(eDataDestination destination);
  void DisableAllDMABySource(eDataSource source);

  void Convert2HWActionForSection(std::uint32_t section);
  CISPRegActionTq11& Actions() { return *actions_; }
  void FDMapsWriteToHW(std::uint32_t bank);

  std::uint32_t GetWholeDMASizeBySection(std::uint32_t section);  // bytes that the enabled DMAs move
  void DumpAction(CBundle* bundle, std::uint32_t directory);
  void DumpDMABySection(std::uint32_t section, CBundle* bundle, std::uint32_t directory);

 private:
  template <typename Visitor>
  void ForEachDma(std::uint32_t section, Visitor visit);

  // All of these are children in the object tree, and go with it.
  CISPLogicalDMATq11* dmas_[kIspDmas] = {};
  CISPLogicalFDDMATq11* fdDmas_[kFDDmas] = {};
  CISPRegActionTq11* actions_ = nullptr;

  void* pPatchDmaSettingSharedMemory = nullptr;
};
