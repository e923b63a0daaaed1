#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

enum _ePowerDomainId : std::uint32_t { POWER_DOMAIN_BACK_END = 5, POWER_DOMAIN_DEPTH = 6 };

// Switches the ISP's power domains, which are numbered from 0 to 6. Any task may call it. Until the host has given the
// address of the power management unit, and for the back end until it is enabled, every operation gives false and does
// nothing.
class CPowerControlService : public CObject {
 public:
  CPowerControlService(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }
  ~CPowerControlService() override { instance = nullptr; }

  static constexpr std::uint32_t kPMUBytes = 56;  // of the registers of all power domains
  void SetPMUBaseAddress(std::uint64_t address);  // 0 is ignored; any other switches the depth domain off
  bool IsPMUValid() const { return pmu_ != 0; }
  void PowerServiceEnable(bool enable) { backEndEnabled_ = enable; }

  virtual bool PowerControl(_ePowerDomainId domain, bool on) = 0;  // also false when the domain does not follow
  virtual bool GetPowerStatus(_ePowerDomainId domain) = 0;
  // The domain is on from its first client's arrival until its last client leaves.
  virtual bool RegisterDomainClientPriv(_ePowerDomainId domain, bool add) = 0;
  virtual void Resume() = 0;

  inline static constinit CPowerControlService* instance = nullptr;

 protected:
  bool Controls(_ePowerDomainId domain) const { return pmu_ && (domain != POWER_DOMAIN_BACK_END || backEndEnabled_); }

  std::uint64_t pmu_ = 0;

 private:
  bool backEndEnabled_ = false;
};

class CPowerControlServiceTq11 : public CPowerControlService {
 public:
  CPowerControlServiceTq11(const char* name, CObject* parent);
  ~CPowerControlServiceTq11() override;

  bool PowerControl(_ePowerDomainId domain, bool on) override;
  bool GetPowerStatus(_ePowerDomainId domain) override;
  bool RegisterDomainClientPriv(_ePowerDomainId domain, bool add) override;
  void Resume() override;

 private:
  static constexpr std::uint32_t kDomains = 7;

  std::uint64_t RegisterOf(_ePowerDomainId domain) const;
  bool Switch(_ePowerDomainId domain, bool on) const;
  static void AfterPowerUp(_ePowerDomainId domain);

  ResourceId lock_;
  bool on_[kDomains] = {true, true, true, true, true, true, true};
  std::uint32_t clients_[kDomains] = {};
  std::uint32_t powerUps_ = 0;
  std::uint32_t powerDowns_ = 0;
};
