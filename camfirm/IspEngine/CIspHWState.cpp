#include "camfirm/IspEngine/CIspHWState.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

int CIspHWState::Info() const {
  CObject::Info();
  for (std::uint32_t i = 0; i < kIspSections; ++i)
    outputter_("sectionState[%d] = %d\n", i, sections_[i].execution.held);
  for (std::uint32_t i = 0; i < kIspSections; ++i)
    outputter_("sectionPowerState[%d] = %d\n", i, sections_[i].poweredOff);
  for (std::uint32_t i = 0; i < kIspSections; ++i)
    for (std::uint32_t bank = 0; bank < banks_; ++bank)
      outputter_("bankState[%d][%d] = %d\n", i, bank, sections_[i].banks[bank].held);
  return 0;
}

bool CIspHWState::BankHold(const SectionList& sections, std::uint32_t user, std::uint32_t& bank) {
  const CResourceLock locked(lock_);
  for (std::uint32_t candidate = 0; candidate < banks_; ++candidate) {
    if (std::ranges::any_of(sections, [&](std::uint8_t i) { return sections_[i].banks[candidate].held; })) continue;
    for (const std::uint8_t section : sections) {
      PowerOnSection(section);
      sections_[section].banks[candidate] = {true, user};
    }
    bank = candidate;
    return true;
  }
  return false;
}

void CIspHWState::BankRelease(const SectionList& sections, std::uint32_t bank) {
  const CResourceLock locked(lock_);
  for (const std::uint8_t section : sections) sections_[section].banks[bank] = {};
}

bool CIspHWState::ExecutionHold(const SectionList& sections, std::uint32_t user) {
  const CResourceLock locked(lock_);
  if (std::ranges::any_of(sections, [&](std::uint8_t i) { return sections_[i].execution.held; })) return false;
  for (const std::uint8_t section : sections) sections_[section].execution = {true, user};
  return true;
}

void CIspHWState::ExecutionRelease(const SectionList& sections) {
  const CResourceLock locked(lock_);
  for (const std::uint8_t section : sections) sections_[section].execution = {};
}
