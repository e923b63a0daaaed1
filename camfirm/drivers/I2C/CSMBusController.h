#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/CIOController.h"
#include "camfirm/common/misc/sConnectivity.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The master of one I2C bus. Any task may call it; results are eBusResult.
//
// Read and Write wait for their transfer. Queued writes wait for Trigger, which sends them together or drops them all,
// so that a frame's exposure and gain never land in different frames. Every synchronous transfer also sends whatever is
// queued, without a check of the time. A transaction that fails takes all later ones that were already sent with it.
//
// While a chip holds the clock line low after a time-out, everything fails at once. Setting a camera up takes hundreds
// of transfers, and the host, or another camera on the caller's task, would wait minutes for their time-outs.
class CSMBusController : public CIOController {
 public:
  // Returns the µs that are left for an update of this kind; 0xFFFFFFFF means no limit.
  using VBlankMargin = std::uint32_t (*)(void* context, eDeviceI2CUpdateType kind);

  static constexpr std::size_t kMaxReadLength = 127;
  static constexpr std::size_t kMaxSubAddressLength = 4;

  // With a register base of 0 the controller has no task and no hardware, like one from the second constructor, which
  // is for subclasses that bring their own transport.
  CSMBusController(const char* name, CObject* parent, std::uint64_t registerBase, std::uint32_t interruptLine,
                   int taskPriority);
  CSMBusController(const char* name, CObject* parent) : CIOController(name, parent, 0) {}
  ~CSMBusController() override;

  using CObject::Info;
  int Info() const override;
  static constexpr std::uint64_t kVerboseKey = 0xCA1B;  // With this key, SpecialFn also raises the debug level.
  std::uint64_t SpecialFn(std::uint64_t printOnly, std::uint64_t addresses, std::uint64_t, std::uint64_t key) override;
  int Reset() override;  // 1: the clock line stays low
  int Standby(bool on) override;

  int Read(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength, std::uint8_t* buffer,
           std::size_t length, std::uint32_t timeout) override;
  // Tries up to five times. The forms with a value always use the default time-out.
  int Write(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
            const std::uint8_t* data, std::size_t length, std::uint32_t timeout) override;
  int Write(std::uint16_t address, std::uint16_t reg, std::uint8_t value, std::uint32_t timeout) override;
  int Write(std::uint16_t address, std::uint16_t reg, std::uint16_t value, std::uint32_t timeout) override;
  int Write(std::uint16_t address, std::uint16_t reg, std::uint32_t value, std::uint32_t timeout) override;

  // Reads from a chip whose registers have 16-bit numbers.
  int ReadRegisters(std::uint16_t address, std::uint16_t reg, std::uint8_t* buffer, std::size_t length);

  // Signals the semaphore when the data is in the buffer. A failed transfer signals nobody.
  virtual int ReadAsync(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                        std::uint8_t* buffer, std::size_t length, SemaphoreId done, std::uint32_t timeout);
  virtual int ReadWithPriority(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                               std::uint8_t* buffer, std::size_t length, std::uint32_t priority, std::uint32_t timeout);
  virtual int WriteWithPriority(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                                const std::uint8_t* data, std::size_t length, std::uint32_t priority,
                                std::uint32_t timeout);
  virtual int WriteNoAck(std::uint8_t address, std::uint8_t reg, std::uint8_t value, std::uint32_t timeout);

  // The caller's buffers must stay valid until Trigger. Both fail when 32 writes already wait for it.
  virtual int EnqueueWrite(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                           const std::uint8_t* data, std::size_t length, std::uint32_t timeout);
  // Sub-address and value have up to four bytes each and go out high byte first.
  virtual int EnqueueQuickWrite(std::uint16_t address, std::uint32_t subAddress, std::size_t subAddressLength,
                                std::uint32_t value, std::size_t valueLength, std::uint32_t timeout);
  // `done`, unless 0, is signalled when the last transaction has ended well.
  virtual int Trigger(bool checkTime, eDeviceI2CUpdateType kind, SemaphoreId done);
  int TriggerNow() { return Trigger(false, I2C_UPDATE_UNTIMED, 0); }
  virtual int Wait(int ticks, std::uint32_t timeout);  // until the FIFO has drained

  virtual void RegisterVBlankMargin(VBlankMargin callback, void* context);  // null switches the check off
  virtual bool SmbHwOK() const { return hardwareOk_; }
  virtual int SetSMBRegisters(std::uint64_t channel, bool unused);  // the board's speed and timing
  virtual void SetOutputClockFrequency(std::uint32_t hz);
  virtual bool IsDummy() const { return false; }

  std::uint32_t SubAddrGet(const std::uint8_t* bytes, std::size_t length) const;  // 0xFFFFFFFF: invalid

  // Grows with each queued write that may not have reached its chip, for callers that do not wait for theirs.
  std::uint32_t LostWritesGet() const { return lostWrites_; }

 protected:
  // Bytes in the caller's buffer or, without one, the low bytes of a value.
  struct Bytes {
    const std::uint8_t* buffer = nullptr;
    std::uint32_t value = 0;
    std::size_t length = 0;

    std::uint8_t operator[](std::size_t index) const;
  };

  struct sSMBRequest {
    enum eKind : std::uint16_t { READ = 1, WRITE = 2 };

    std::uint64_t timeCode = 0;  // when it was queued
    std::int16_t number = 0;
    eKind kind = WRITE;
    std::uint16_t address = 0;
    Bytes subAddress = {};
    Bytes data = {};  // of a read only the length counts
    std::uint8_t* readBuffer = nullptr;
    SemaphoreId done = 0;
    bool synchronous = false;

    bool IsUnwatchedWrite() const { return kind == WRITE && !synchronous; }
    std::size_t Words() const { return subAddress.length + (kind == READ ? 3 : data.length + 1); }
  };

  enum class eSyncStatus { Pending, Done, Failed };

  static std::uint32_t DefaultDivider();
  void DividerChoose(std::uint32_t hz);
  void BoardSpeedTake(std::uint64_t channel);
  int TimeCheck(std::size_t bytes, eDeviceI2CUpdateType kind) const;  // Do so many still fit into the blanking time?

  ResourceId lock_ = 0;  // held for a whole operation, and taken before the queue lock
  ResourceId queueLock_ = 0;
  eSyncStatus syncStatus_ = eSyncStatus::Pending;
  SemaphoreId syncDone_ = 0;
  std::uint32_t divider_ = 0;
  bool hardwareOk_ = true;
  std::uint16_t errDetected_ = 0;
  std::uint32_t lostWrites_ = 0;

 private:
  static constexpr std::uint32_t kRequests = 32;

  enum eEvent { EVENT_ENDED, EVENT_ERROR, EVENT_JAMMED, kEvents };

  // Callers' side, under the controller lock.
  int EnqueueOps(const sSMBRequest& request);
  int BatchCheck(bool checkTime, eDeviceI2CUpdateType kind) const;
  int SendOps(const sSMBRequest& request);
  void SendWriteOps(const sSMBRequest& request);
  int WriteOnce(const sSMBRequest& request, std::uint32_t timeout);
  template <typename Value>
  int WriteValue(std::uint16_t address, std::uint16_t reg, Value value);
  void ReceiveFifoWait();
  bool IsClockLow() const;
  void ClockCheck(std::uint32_t timeout);

  // The task's side, under the queue lock.
  static void SmbTask();
  static int SmbISR(void* controller);
  void XenProcess();
  void ErrProcess();
  void OneReqProcess(const sSMBRequest& request);
  void StrayDataProcess();
  void SentDiscard(const char* label);

  bool BusCheck();
  void BusRecover();
  void TimingAdjust();
  void DividerWrite();
  std::uint32_t Register(std::uint32_t offset) const;
  void RegisterWrite(std::uint32_t offset, std::uint32_t value);

  // Requests pass through one ring in order. From `oldest_` come the `sent_` that are in the hardware (the request
  // queue), then the `queued_` that wait for Trigger (the trigger queue). The rest is free.
  sSMBRequest& RequestAt(std::uint32_t position) const { return requests_[(oldest_ + position) % kRequests]; }
  sSMBRequest SentTake();

  std::uint32_t interruptLine_ = 0;
  int interruptHandle_ = 0;
  TaskId task_ = 0;
  SemaphoreId events_[kEvents + 1] = {};  // ends with 0

  sSMBRequest* requests_ = nullptr;
  std::uint32_t oldest_ = 0;
  std::uint32_t sent_ = 0;
  std::uint32_t queued_ = 0;
  bool clockHeld_ = false;  // since a transfer timed out

  // Written by the interrupt handler.
  volatile std::uint32_t status_ = 0;
  volatile std::uint32_t transferStatus_ = 0;
  volatile std::uint32_t errorStatus_ = 0;
  volatile std::uint32_t completed_ = 0;
  volatile bool errorPending_ = false;  // the failed transaction has not ended yet
  volatile bool failed_ = false;        // it has, and the task has not seen it yet
  std::uint32_t processed_ = 0;

  std::uint32_t speed_ = 400'000;  // Hz, for the time check
  sSMBSetupRegs setup_ = {};
  std::uint64_t i2cDumpAddrs_ = 0;
  VBlankMargin margin_ = nullptr;
  void* marginContext_ = nullptr;
};
