#include "camfirm/IspEngine/Tq11/CIspHWStateTq11.h"

#include <algorithm>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"

namespace {

using namespace IspSection;

constexpr SectionList kBackEndSections = {Rsm,   Noise, MultiScaleAnalysis, MultiScaleSynthesis,
                                          Color, Bes,   AuxScaler,          FaceDetection};

}  // namespace

std::uint8_t CIspHWStateTq11::DomainOf(std::uint32_t section) {
  if (section >= Rsm && section <= FaceDetection) return kBackEndDomain;
  return (section >= RawInput0 && section <= RawMerge) || section == Bayer ? kRawDomain : kAlwaysOnDomain;
}

CIspHWStateTq11::~CIspHWStateTq11() { ClientSet(false); }

// The service refuses clients until the host has enabled the domain's switch.
void CIspHWStateTq11::ClientSet(bool isClient) {
  CPowerControlService* power = CPowerControlService::instance;
  if (isClient == isClient_ || !power) return;
  const bool accepted = power->RegisterDomainClientPriv(POWER_DOMAIN_BACK_END, isClient);
  isClient_ = isClient && accepted;
}

void CIspHWStateTq11::PowerOnSection(std::uint8_t section) {
  if (DomainOf(section) != kBackEndDomain) return;
  const CResourceLock locked(lock_);
  ClientSet(true);
  if (!sections_[section].poweredOff) return;
  poweredOnAt_ = IspTimeCodeGet();
  for (const std::uint8_t each : kBackEndSections) sections_[each].poweredOff = false;
}

SectionList CIspHWStateTq11::PowerOffOneDomain(std::uint8_t domain) {
  const CResourceLock locked(lock_);
  if (domain != kBackEndDomain || sections_[kBackEndSections[0]].poweredOff) return {};
  if (std::ranges::any_of(kBackEndSections, [this](std::uint8_t i) { return sections_[i].IsHeld(); })) return {};
  ClientSet(true);  // the domain starts powered without a client, and only a client's leaving switches it off
  if (!isClient_) return {};
  ClientSet(false);
  poweredOffAt_ = IspTimeCodeGet();
  for (const std::uint8_t each : kBackEndSections) sections_[each].poweredOff = true;
  return kBackEndSections;
}
