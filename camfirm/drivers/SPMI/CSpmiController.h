#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "camfirm/bases/CIOController.h"
#include "camfirm/drivers/SPMI/SpmiMessages.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

// A register's address or value as it goes over the bus.
template <typename Value>
constexpr std::array<std::uint8_t, sizeof(Value)> BigEndian(Value value) {
  std::array<std::uint8_t, sizeof(Value)> bytes;
  for (std::size_t i = 0; i < bytes.size(); ++i)
    bytes[i] = static_cast<std::uint8_t>(value >> 8 * (bytes.size() - 1 - i));
  return bytes;
}

// The master of an SPMI bus, apart from its registers. Any task may call it. Register addresses have one or two bytes,
// the high one first. Transfers return BUS_OK, BUS_FAILED, or BUS_RETRIES_EXHAUSTED for a time-out.
//
// A transfer is split into requests, which stay pending until the task has matched their responses, by command, slave
// and size and in order. A bus fault does not fail a request: its caller times out.
//
// The locks are taken in this order: controller, hardware, pending list. The task never takes the first, which a caller
// holds while it waits.
class CSpmiController : public CIOController {
 public:
  static constexpr std::uint32_t kNoVector = 288;
  static constexpr std::uint32_t kRegisterTimeoutMs = 10;

  // Without both blocks the controller has no task.
  CSpmiController(const char* name, CObject* parent, std::uint64_t configBase, std::uint64_t busBase,
                  std::uint32_t interruptLine, int taskPriority);
  ~CSpmiController() override;

  using CObject::Info;
  int Info() const override;
  int DbgLevelSet(int level) override;
  std::uint64_t SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) override;
  int Standby(bool on) override;

  int Read(std::uint16_t slave, const std::uint8_t* address, std::size_t addressLength, std::uint8_t* buffer,
           std::size_t length, std::uint32_t milliseconds) override;
  int Write(std::uint16_t slave, const std::uint8_t* address, std::size_t addressLength, const std::uint8_t* data,
            std::size_t length, std::uint32_t milliseconds) override;
  int Write(std::uint16_t slave, std::uint16_t reg, std::uint8_t value, std::uint32_t) override;
  int Write(std::uint16_t slave, std::uint16_t reg, std::uint16_t value, std::uint32_t) override;
  int Write(std::uint16_t slave, std::uint16_t reg, std::uint32_t value, std::uint32_t) override;

  // These wait only if the semaphore is SyncSemaphore(); any other is signalled at the end, and a write needs none.
  // Without `increment` all requests go to the same register, as for a FIFO.
  int ReadInternal(bool response, SemaphoreId semaphore, std::uint32_t milliseconds, std::uint16_t slave,
                   const std::uint8_t* address, std::size_t addressLength, std::uint8_t* buffer, std::size_t length,
                   bool increment);
  int WriteInternal(bool response, SemaphoreId semaphore, std::uint32_t milliseconds, std::uint16_t slave,
                    const std::uint8_t* address, std::size_t addressLength, const std::uint8_t* data,
                    std::size_t length, bool increment);
  SemaphoreId SyncSemaphore() const { return syncDone_; }

  virtual int ConfigAndBaseAddressSet(std::uint64_t configBase, std::uint64_t busBase) = 0;
  virtual int Suspend() { return 0; }
  virtual bool SpmiHwOK() const { return hardwareOk_; }
  virtual std::uint64_t LastInterruptTimeGet() const { return lastInterruptUs_; }
  virtual int PollWait(int tries) = 0;  // serves one response without the interrupt
  virtual void ShowQueueStatus() = 0;
  virtual void SetClockPause(std::uint8_t index, std::uint8_t value) = 0;

  virtual std::uint32_t IRQGetVector() = 0;  // the lowest that is pending and enabled, or kNoVector
  virtual bool IRQEnableVector(std::uint32_t vector, bool on) = 0;
  virtual void IRQClearVector(std::uint32_t vector) = 0;

  // The slaves' interrupts. A reset forgets all of this.
  virtual void ExternalInterruptEnable(std::uint8_t bit, bool single) = 0;
  virtual void ExternalInterruptDisable(std::uint8_t bit, bool single) = 0;
  virtual int ExternalInterruptSemaRegister(std::uint8_t tag, std::uint8_t entry, SemaphoreId semaphore) = 0;
  virtual int ExternalInterruptSemaUnregister(std::uint8_t entry, SemaphoreId semaphore) = 0;

 protected:
  static constexpr std::uint32_t kResponseVector = 192;
  static constexpr std::uint32_t kFirstFaultVector = 196;
  static constexpr std::uint32_t kOwnVectors = 32;  // from kResponseVector on; the table of entries skips them

  struct VectorEntry {
    std::uint8_t tag = 0;
    SemaphoreId semaphores[4] = {};  // Empty slots are 0, and come last.
  };

  // The queues, under the hardware lock. They return non-zero if the queue is full or empty.
  virtual int RequestEnqueue(CSpmiRequest& request) = 0;
  virtual bool IsResponseWaiting() = 0;
  virtual int ResponseDequeue(CSpmiResponse& response) = 0;
  virtual int FaultDequeue(CSpmiFault& fault) = 0;
  virtual int DrainFaultQueue(bool log) = 0;

  int PendingAppend(CSpmiRequest& request);
  void PendingClear();
  int ResponseProcess(CSpmiResponse& response);
  int FaultProcess(const CSpmiFault& fault) const;
  void TaskEnd();  // for the destructor of the derived class, whose operations the task and the handler call

  std::uint16_t master_ = 0;
  volatile bool mapped_ = false;
  std::uint64_t configBase_;
  const std::uint32_t interruptLine_;
  bool hardwareOk_ = true;
  volatile std::uint32_t m_faultCount = 0;
  VectorEntry vectors_[kNoVector - kOwnVectors];
  CSpmiResponse response_;
  CSpmiFault fault_;
  CPooledLock lock_;
  CPooledLock hardwareLock_;

 private:
  static constexpr std::size_t kRequests = 64;

  // One call's worth of requests. Exactly one of the two buffers is given.
  struct Transfer {
    const char* operation;
    eSpmiCommand command;
    bool response;
    SemaphoreId semaphore;
    std::uint16_t slave;
    std::uint16_t address;
    bool increment;
    std::uint8_t* readBuffer;
    const std::uint8_t* writeData;
    std::size_t length;
  };

  // Requests in order, by their places in `requests_`.
  struct RequestList {
    std::span<const std::uint8_t> All() const { return {cells, count}; }
    void Append(std::uint8_t cell) { cells[count++] = cell; }
    std::uint8_t Take(std::size_t position);

    std::uint8_t cells[kRequests];
    std::size_t count = 0;
  };

  bool ArgumentsCheck(const char* operation, std::uint16_t slave, const void* address, std::size_t addressLength,
                      const void* buffer, std::size_t length) const;
  template <typename Value>
  int WriteValue(std::uint16_t slave, std::uint16_t reg, Value value);
  int TransferRun(const Transfer& transfer, std::uint32_t milliseconds);
  bool CellsTake(std::size_t count, RequestList& list);
  void CellsReturn(std::span<const std::uint8_t> cells);
  int RequestsBuild(const Transfer& transfer, const RequestList& list);
  int RequestProcess(const RequestList& list, std::uint32_t milliseconds);
  void RequestsAbandon(std::span<const std::uint8_t> cells);
  bool RequestResponseHeaderCompare(const CSpmiRequest& request, const CSpmiResponse& response) const;

  static int SpmiISR(void* controller);
  static void SpmiTask();

  CPooledLock pendingLock_;
  CPooledSemaphore syncDone_;
  CPooledSemaphore responded_;
  CPooledSemaphore faulted_;
  TaskId task_ = 0;
  int interruptHandle_ = 0;

  CSpmiRequest requests_[kRequests];
  RequestList free_;
  RequestList pending_;

  // Written by the interrupt handler.
  volatile bool responseLost_ = false;  // A fault has come since the pending list was last empty.
  volatile std::uint64_t lastInterruptUs_ = 0;

  std::uint64_t spmiDumpAddrs_ = 0;
};
