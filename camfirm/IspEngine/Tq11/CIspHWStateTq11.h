#pragma once

#include "camfirm/IspEngine/CIspHWState.h"

// Of the three power domains only the back end's is ever switched. The engine shares it with other clients of the power
// service, and is one itself from the first hold of a back-end section until the domain is idle again.
class CIspHWStateTq11 : public CIspHWState {
 public:
  static constexpr std::uint8_t kAlwaysOnDomain = 0;
  static constexpr std::uint8_t kBackEndDomain = 1;
  static constexpr std::uint8_t kRawDomain = 2;

  static std::uint8_t DomainOf(std::uint32_t section);

  using CIspHWState::CIspHWState;
  ~CIspHWStateTq11() override;

  void PowerOnSection(std::uint8_t section) override;
  SectionList PowerOffOneDomain(std::uint8_t domain) override;

 private:
  void ClientSet(bool isClient);

  bool isClient_ = false;
  std::uint64_t poweredOnAt_ = 0;  // ISP time codes, for a debugger
  std::uint64_t poweredOffAt_ = 0;
};
