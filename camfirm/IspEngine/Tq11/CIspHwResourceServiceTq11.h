#pragma once

#include <cstdint>

#include "camfirm/IspEngine/CIspHwResourceService.h"
#include "camfirm/IspEngine/Tq11/CIspHWStateTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CIndexPool.h"
#include "camfirm/ffw64_rtxc/ffw/CInterruptBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"

// What a hold does when a section is taken.
enum class eHoldMode {
  Try,     // fails
  Notify,  // fails, and the user's notification semaphore is signalled at the next release
  Block,   // waits
};

// Keeps the holds, and forwards each source-done interrupt to the user that started the source. Operations for a user
// that is not registered fail or do nothing.
class CIspHwResourceServiceTq11 : public CIspHwResourceService {
 public:
  struct _sUserRegInfo {
    std::uint32_t tag = 0;
    SemaphoreId notificationSemaphore = 0;
    SemaphoreId eventSemaphore = 0;      // signalled with every event
    CInterruptBuffer* events = nullptr;  // receives one event for each source that is done
  };

  static constexpr std::uint32_t kNoUser = 0xFFFF'FFFF;

  CIspHwResourceServiceTq11(const char* name, CObject* parent, int priority, bool twoBanks);
  ~CIspHwResourceServiceTq11() override;

  std::uint32_t RegisterOneUser(const _sUserRegInfo& info);  // kNoUser when there are 16 already
  void UnRegisterOneUser(std::uint32_t user);

  bool BankHold(const SectionList& sections, std::uint32_t& bank, std::uint32_t user, eHoldMode mode);
  void BankRelease(const SectionList& sections, std::uint32_t bank, std::uint32_t user);
  bool ExecutionHold(const SectionList& sections, std::uint32_t user, eHoldMode mode);
  void ExecutionRelease(const SectionList& sections, std::uint32_t user);
  SectionList PowerOffOneDomain(std::uint8_t domain) { return state_.PowerOffOneDomain(domain); }

  // The configuration driver's operations for the sources 14 to 42. The user becomes the source's owner.
  void SourceGo(std::uint32_t user, eDataSource source, eRegisterBank bank);
  void DataDestinationConfig(std::uint32_t user, eDataSource source, eDataDestination destination, eRegisterBank bank);

  static int SourceDoneISR2(void* service, std::uint32_t bits, eAispInterruptSource source);
  int SignalProcessor(SemaphoreId trigger) override;

 private:
  static constexpr std::uint32_t kUsers = 16;

  struct User {
    bool active = false;
    bool waiting = false;
    bool notifyOnRelease = false;
    _sUserRegInfo info;
    CPooledSemaphore released;  // what a blocking hold waits for
  };

  User* Find(std::uint32_t user) { return user < kUsers && users_[user].active ? &users_[user] : nullptr; }
  bool OwnerSet(eDataSource source, std::uint32_t user);
  template <typename Attempt>
  bool Hold(std::uint32_t user, eHoldMode mode, Attempt attempt);
  void ReleaseAnnounce();
  void Forward(const CInterruptBuffer::Record& event);

  CIspHWStateTq11 state_;
  CIndexPool userIndices_;
  User users_[kUsers];
  std::uint32_t owners_[kEngineSources];
  CInterruptBuffer events_;
  SemaphoreId eventSemaphore_;
  int interruptHandle_;
  CPipe pipe_;
};
