#pragma once

#include <cstdint>

#include "camfirm/drivers/SPMI/CSpmiController.h"

// The registers of generation 11's SPMI master. A reset, and so also standby and suspension, drops the pending requests
// and the slaves' interrupts.
class CSpmiControllerTq11 : public CSpmiController {
 public:
  CSpmiControllerTq11(const char* name, CObject* parent, std::uint64_t configBase, std::uint64_t busBase,
                      std::uint32_t interruptLine, int taskPriority);
  ~CSpmiControllerTq11() override;

  int ConfigAndBaseAddressSet(std::uint64_t configBase, std::uint64_t busBase) override;  // 1 if either is 0
  int Reset() override;
  int Standby(bool on) override;
  int Suspend() override { return Reset(); }
  int PollWait(int tries) override;
  void ShowQueueStatus() override;
  void SetClockPause(std::uint8_t index, std::uint8_t value) override;

  std::uint32_t IRQGetVector() override;
  bool IRQEnableVector(std::uint32_t vector, bool on) override;
  void IRQClearVector(std::uint32_t vector) override;

  // An interrupt that is not `single` belongs to a group of four, which stays enabled while it has users.
  void ExternalInterruptEnable(std::uint8_t bit, bool single) override;
  void ExternalInterruptDisable(std::uint8_t bit, bool single) override;
  int ExternalInterruptSemaRegister(std::uint8_t tag, std::uint8_t entry, SemaphoreId semaphore) override;
  int ExternalInterruptSemaUnregister(std::uint8_t entry, SemaphoreId semaphore) override;

 private:
  int RequestEnqueue(CSpmiRequest& request) override;
  bool IsResponseWaiting() override;
  int ResponseDequeue(CSpmiResponse& response) override;
  int FaultDequeue(CSpmiFault& fault) override;
  int DrainFaultQueue(bool log) override;

  bool IsMapped(const char* operation, std::uint64_t block, std::uint64_t offset, std::uint32_t value) const;
  void RegWrite(std::uint64_t block, std::uint64_t offset, std::uint32_t value);
  std::uint32_t RegRead(std::uint64_t block, std::uint64_t offset);
  void BitsChange(std::uint64_t offset, std::uint32_t bits, bool on);
  std::uint64_t Own(std::uint64_t offset) const;  // in this master's page of the bus block
  static std::uint32_t VectorOf(std::uint8_t entry) { return entry < kResponseVector ? entry : entry + kOwnVectors; }

  const std::uint8_t busIndex_;
  std::uint8_t groupUsers_ = 0;
};
