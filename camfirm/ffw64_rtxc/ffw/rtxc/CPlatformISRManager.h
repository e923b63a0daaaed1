#pragma once

#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"

// Interrupts 0 to 103 are lines of the controller, among them the host's doorbells (4 to 7) and mailbox sources (8 to
// 11); 105 and 106 are the generic timers, 107 to 110 the mailboxes.
class CPlatformISRManager : public CISRManager {
 public:
  CPlatformISRManager(const char* name, CObject* parent);
  ~CPlatformISRManager() override;
  using CObject::Info;
  int Info() const override;
  std::uint32_t PendingInterrupts() override { return 0; }  // the controller tells only by handing them out
  void Mask(int number) override;
  void Unmask(int number) override;
  void SetExtIntSource(int source) override;
  void SetExtIntMode(int number, eExternalInterruptTriggerMode mode) override;
  void ExtIntMask(int number) override;
  void ExtIntUnmask(int number) override;
  void ServiceRoutine() override;

  void SaveIntMask();
  void Init(bool restore);  // everything masked, or as saved

  std::uint32_t timercounts[4] = {};  // events of each mailbox source

 private:
  static constexpr int kMaskWords = 4;

  void MaskAll();
  std::uint32_t* SoftMask(int number);
  void HandleInterruptExternal(std::uint32_t event);
  void HandleInterruptMailbox(std::uint32_t event);
  void Serve(int firstOfGroup, std::uint32_t pending);

  // Doorbells and mailbox sources share masks: the lines of a group are masked only with the last of them.
  std::uint32_t doorbellMask_;
  std::uint32_t mailboxMask_;
  std::uint64_t extIntRegister_;
  std::uint32_t savedMask_[kMaskWords] = {};
};
