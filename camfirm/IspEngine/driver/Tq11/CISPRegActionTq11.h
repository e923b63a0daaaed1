#pragma once

#include <array>

#include "camfirm/IspEngine/IspRegMap.h"
#include "camfirm/IspEngine/driver/CISPRegAction.h"

// Adds the control words of companding DMAs, whose bit 1 alternates from job to job. Which value is due is known only
// when the job is committed.
class CISPRegActionTq11 : public CISPRegAction {
 public:
  static constexpr std::uint32_t kToggles = std::size(kCriticalRegisters);

  using CISPRegAction::CISPRegAction;

  void AddCmpnAction(std::uint32_t offset, std::uint32_t value);  // dropped when there are twelve already
  // Writes those control words. `states` lists the twelve critical registers, each with the value that is due.
  void TakeCmpnAction(CIspHWRegConfig* bank, _sRegActionPair* states);
  void Discard();  // everything, for a job that will not be committed

 private:
  BoundedList<_sRegActionPair, kToggles> toggles_;
};
