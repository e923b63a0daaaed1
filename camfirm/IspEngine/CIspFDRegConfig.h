#pragma once

#include <cstdint>

#include "camfirm/IspEngine/SectionCopy.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The registers of the face-detection block: a small shadow image that travels with a job, or one of the two hardware
// banks. On a chip without the block every operation does nothing.
class CIspFDRegConfig : public CObject {
 public:
  // Section 0 is the configuration that both banks share. Section 1 is what a job brings. The others are empty.
  static constexpr std::uint32_t kSharedSection = 0;
  static constexpr std::uint32_t kJobSection = 1;
  static constexpr std::uint32_t kSections = 4;

  static bool IsSupported();

  CIspFDRegConfig(const char* name, CObject* parent, std::uint32_t bankId, bool isBank)
      : CObject(name, parent), isBank_(isBank), bankId_(bankId) {}

  // The control registers exist once for both banks. Into a bank, the job section is the part for that bank or, with
  // kCopyControl, the control registers and the selection of that bank. The other eSectionCopy bits change nothing.
  virtual void CopySectionFrom(CIspFDRegConfig* source, std::uint32_t section, std::uint32_t how) = 0;
  virtual void ResetSection(std::uint32_t section) = 0;
  virtual void WritePipeSelToHW(std::uint32_t section, std::uint32_t bank) = 0;
  virtual void DumpSectionRegister(std::uint32_t section) = 0;
  virtual bool CmpSectionFrom(CIspFDRegConfig* other, std::uint32_t section, bool withResultTables) = 0;

  // These exist while the engine does.
  inline static constinit CIspFDRegConfig* pHWBank[kIspBanks] = {};
  inline static constinit CIspFDRegConfig* pDefaultHWRegValue = nullptr;

 protected:
  const bool isBank_;
  const std::uint32_t bankId_;
};
