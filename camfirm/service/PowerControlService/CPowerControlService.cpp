#include "camfirm/service/PowerControlService/CPowerControlService.h"

#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "hardware/RegisterField.h"

namespace {

constexpr char kLogSource[] = "service/PowerControlService/CPowerControlService";

constexpr int kVerbose = 30;
constexpr std::uint32_t kRequestUp = 0x3FF;
constexpr std::uint32_t kRequestDown = 0x3F0;
constexpr RegisterField kState = FieldBits(0, 7);
constexpr std::uint64_t kIspClockControl = 0x2'2B80'0008;
constexpr std::uint64_t kDepthClockControl = 0x2'2BA1'E000;

// A domain that is slow gets one more poll every millisecond, up to the limit.
constexpr int kSlowPolls = 1000;
constexpr int kMaxPolls = kSlowPolls + 100;

}  // namespace

void CPowerControlService::SetPMUBaseAddress(std::uint64_t address) {
  static constinit int calls = 0;
  if (!address) return;
  ++calls;
  if (pmu_ && LogsErrors()) FFW_ERROR("PMU address already set %d", calls);
  pmu_ = address;
  CLogger::Print("PowerControlSet: pPMUAddress %p\n", reinterpret_cast<void*>(address));
  KS_delay(0, 1);
  CLogger::Print("PowerControlSet: Delay 1ms\n");
  PowerControl(POWER_DOMAIN_DEPTH, false);
}

CPowerControlServiceTq11::CPowerControlServiceTq11(const char* name, CObject* parent)
    : CPowerControlService(name, parent), lock_(CResourcePool::instance->ObjectAcquire()) {
  KS_defres(lock_, 1);
  DbgLevelSet(kVerbose);
}

CPowerControlServiceTq11::~CPowerControlServiceTq11() { CResourcePool::instance->Return(lock_); }

std::uint64_t CPowerControlServiceTq11::RegisterOf(_ePowerDomainId domain) const {
  FFW_ASSERT(domain < kDomains);
  return pmu_ + 8 * domain;
}

bool CPowerControlServiceTq11::Switch(_ePowerDomainId domain, bool on) const {
  HwWrite32(RegisterOf(domain), on ? kRequestUp : kRequestDown);
  for (int polls = 1; HwFieldRead(RegisterOf(domain), kState) != (on ? kState.Max() : 0); ++polls) {
    if (polls < kSlowPolls) continue;
    CLogger::Print(on ? "PowerControlSet: slow bootup,  Failed with %d ms\n"
                      : "PowerControlSet: slow shutdown,  Failed with %d ms\n",
                   polls);
    if (polls == kMaxPolls) return false;
    KS_delay(0, 1);
  }
  return true;
}

void CPowerControlServiceTq11::AfterPowerUp(_ePowerDomainId domain) {
  if (domain == POWER_DOMAIN_BACK_END) CISPBESProcDrvTq11::LoadWarpM3();
  HwFieldWrite(kIspClockControl, FieldBit(0), 1);
  if (domain == POWER_DOMAIN_DEPTH) HwWrite32(kDepthClockControl, 1);
}

bool CPowerControlServiceTq11::PowerControl(_ePowerDomainId domain, bool on) {
  if (!Controls(domain)) return false;
  CResourceLock lock(lock_);
  HwRead32(RegisterOf(domain));
  if (on_[domain] == on) return true;
  ++(on ? powerUps_ : powerDowns_);
  const bool followed = Switch(domain, on);
  if (on && followed) AfterPowerUp(domain);
  if (!on && domain == POWER_DOMAIN_BACK_END) CISPBESProcDrvTq11::StopWarpM3();
  on_[domain] = on && followed;  // in doubt the next user has to switch it on
  return followed;
}

bool CPowerControlServiceTq11::GetPowerStatus(_ePowerDomainId domain) {
  if (!Controls(domain)) return false;
  CResourceLock lock(lock_);
  HwRead32(RegisterOf(domain));
  return on_[domain];
}

bool CPowerControlServiceTq11::RegisterDomainClientPriv(_ePowerDomainId domain, bool add) {
  if (!Controls(domain)) return false;
  FFW_ASSERT(domain < kDomains);
  CResourceLock lock(lock_);
  if (add) {
    ++clients_[domain];
    if (!on_[domain]) PowerControl(domain, true);
  } else if (clients_[domain] != 0 && --clients_[domain] == 0) {  // a client that came before the address never counted
    PowerControl(domain, false);
  }
  return true;
}

void CPowerControlServiceTq11::Resume() {
  CResourceLock lock(lock_);
  on_[POWER_DOMAIN_DEPTH] = true;
  PowerControl(POWER_DOMAIN_DEPTH, false);
}
