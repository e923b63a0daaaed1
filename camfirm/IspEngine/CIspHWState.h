#pragma once

#include <cstdint>

#include "camfirm/IspEngine/IspSections.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

// Four characters that name a user of the hardware, the first one highest.
constexpr std::uint32_t UserTag(const char (&text)[5]) {
  return static_cast<std::uint32_t>(text[0] << 24 | text[1] << 16 | text[2] << 8 | text[3]);
}

// Who holds which section, and which sections have power. A section's registers in one bank are held from a job's
// commit until its completion; its processing block is held while the job runs. Every hold takes all sections or none.
class CIspHWState : public CObject {
 public:
  CIspHWState(const char* name, CObject* parent, std::uint32_t banks) : CObject(name, parent), banks_(banks) {}
  using CObject::Info;
  int Info() const override;

  // Takes the sections in the first bank that has all of them free, and gives them power.
  bool BankHold(const SectionList& sections, std::uint32_t user, std::uint32_t& bank);
  void BankRelease(const SectionList& sections, std::uint32_t bank);
  bool ExecutionHold(const SectionList& sections, std::uint32_t user);
  void ExecutionRelease(const SectionList& sections);

  virtual void PowerOnSection(std::uint8_t /*section*/) {}
  // Switches a domain off if it is on and none of its sections is held. Returns the sections that lost their power.
  virtual SectionList PowerOffOneDomain(std::uint8_t /*domain*/) { return {}; }

 protected:
  struct Hold {
    bool held = false;
    std::uint32_t user = UserTag("UNKN");
  };
  struct Section {
    Hold execution;
    Hold banks[kIspBanks];
    bool poweredOff = false;

    bool IsHeld() const { return execution.held || banks[0].held || banks[1].held; }
  };

  CPooledLock lock_;
  Section sections_[kIspSections];

 private:
  const std::uint32_t banks_;
};
