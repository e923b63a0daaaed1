#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

class CSpmiController;

enum eKeltorSibPriority : std::uint32_t { SIB_LP = 0, SIB_HP = 1, SIB_INVALID = 0x7FFF'FFFF };

// An I2C channel of the Keltor bridge, which is a slave on an SPMI bus. To the drivers it is a bus controller like the
// ISP's own, but the last argument of the value writes, of ReadAsync, of the two Enqueue operations and of Wait is a
// priority: 0 low, 1 high, and anything else the default.
//
// Each transaction becomes a numbered command in the FIFO of its priority. The bridge interrupts after the commands
// that ask for it and tells the number of the last such one; all before it have then ended. A command that is not
// acknowledged holds its FIFO until the task has had it skipped.
class CSMBusControllerKeltorBridge : public CSMBusController {
 public:
  // The SPMI controller must exist and outlive this one. Construction talks to the bridge, so it needs a task.
  CSMBusControllerKeltorBridge(const char* name, CObject* parent, std::uint8_t smbChannel, std::uint8_t spmiBus,
                               int taskPriority);
  ~CSMBusControllerKeltorBridge() override;

  using CObject::Info;
  int Info() const override;
  std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) override;
  int Reset() override;  // SetSMBRegisters has to follow.
  int SetSMBRegisters(std::uint64_t channel, bool keepsInterrupts) override;
  void SetOutputClockFrequency(std::uint32_t hz) override;

  // These try up to five times after a time-out, but not after a NACK.
  int Read(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength, std::uint8_t* buffer,
           std::size_t length, std::uint32_t timeout) override;
  int Write(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
            const std::uint8_t* data, std::size_t length, std::uint32_t timeout) override;
  int Write(std::uint16_t address, std::uint16_t reg, std::uint8_t value, std::uint32_t priority) override;
  int Write(std::uint16_t address, std::uint16_t reg, std::uint16_t value, std::uint32_t priority) override;
  int Write(std::uint16_t address, std::uint16_t reg, std::uint32_t value, std::uint32_t priority) override;
  int ReadWithPriority(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                       std::uint8_t* buffer, std::size_t length, std::uint32_t priority,
                       std::uint32_t timeout) override;
  int WriteWithPriority(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                        const std::uint8_t* data, std::size_t length, std::uint32_t priority,
                        std::uint32_t timeout) override;

  int ReadAsync(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                std::uint8_t* buffer, std::size_t length, SemaphoreId done, std::uint32_t priority) override;
  int EnqueueWrite(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                   const std::uint8_t* data, std::size_t length, std::uint32_t priority) override;
  int EnqueueQuickWrite(std::uint16_t address, std::uint32_t subAddress, std::size_t subAddressLength,
                        std::uint32_t value, std::size_t valueLength, std::uint32_t priority) override;
  int Trigger(bool checkTime, eDeviceI2CUpdateType kind, SemaphoreId done) override;
  int Wait(int ticks, std::uint32_t priority) override;

 protected:
  // What differs between the chip's revisions.
  struct Revision {
    unsigned idShift;         // in a command's header; the identifier has the bits from there up
    std::uint8_t lengthBias;  // what the length byte lacks. With a bias it has only six bits.
    bool needsPacing;         // The low-priority FIFO must run empty between commands, and its occupancy may misread.
  };
  CSMBusControllerKeltorBridge(const char* name, CObject* parent, std::uint8_t smbChannel, std::uint8_t spmiBus,
                               int taskPriority, Revision revision);

 private:
  static constexpr char kLogSource[] = "drivers/I2C/CSMBusControllerKeltorBridge";
  static constexpr std::size_t kPoolRequests = 128;
  static constexpr std::size_t kLaneRequests = 64;
  static constexpr eKeltorSibPriority kPriorities[] = {SIB_LP, SIB_HP};

  struct sSMBRequest : CSMBusController::sSMBRequest {
    std::uint32_t Size() const;  // of its commands in the FIFO
    const char* KindName() const { return kind == READ ? "READ " : "WRITE"; }

    eKeltorSibPriority priority = SIB_LP;
    bool notify = false;
    std::uint8_t commandId = 0;
  };

  // Requests in order.
  template <std::size_t capacity>
  struct Queue {
    std::span<sSMBRequest> All() { return {requests, count}; }
    std::span<const sSMBRequest> All() const { return {requests, count}; }

    sSMBRequest requests[capacity];
    std::size_t count = 0;
  };

  // What the driver knows of one priority's FIFO.
  struct LaneState {
    Queue<kLaneRequests> sent;
    std::uint8_t lastId = 0;
    std::uint8_t acknowledgedId = 0;
    std::uint32_t occupancy = 0;  // bytes, never fewer than the FIFO holds
    std::uint32_t flushes = 0;
    CPooledSemaphore completed;
  };

  // The callers' side: CSMBusControllerKeltorBridge.cpp.
  eKeltorSibPriority PriorityOf(std::uint32_t priorityClass) const;
  std::uint8_t IdMask() const { return 0xFF >> revision_.idShift; }
  std::size_t PoolAvailable() const;
  int EnqueueOps(const CSMBusController::sSMBRequest& request, std::uint32_t priorityClass);
  int TransferRun(const CSMBusController::sSMBRequest& request, std::uint32_t priorityClass, std::uint32_t timeout);
  int ReadInternal(const CSMBusController::sSMBRequest& request, std::uint32_t priorityClass, std::uint32_t timeout);
  int WriteInternal(const CSMBusController::sSMBRequest& request, std::uint32_t priorityClass, std::uint32_t timeout);
  int WriteValue(std::uint16_t address, std::uint16_t reg, std::uint32_t value, std::size_t bytes,
                 std::uint32_t priorityClass);
  std::uint32_t BatchBytes(eKeltorSibPriority priority) const;
  bool HasRoom(eKeltorSibPriority priority) const;
  int RoomMake();
  int OneReqProcess(sSMBRequest& request);
  bool CommandStart(const sSMBRequest& request, bool read, std::size_t payload, bool notify, std::uint8_t* bytes) const;
  int SendWriteOps(const sSMBRequest& request);
  int SendReadOps(const sSMBRequest& request);
  int CmdFifoFill(std::span<const std::uint8_t> bytes, eKeltorSibPriority priority, bool check);
  bool LpCmdFifoReady();
  std::uint32_t RequestSubAddrGet(const sSMBRequest* request) const;

  // The bridge's registers, its events and the task: CSMBusControllerKeltorBridgeEvents.cpp.
  std::uint16_t AddressOf(unsigned reg) const;
  std::optional<std::uint8_t> RegisterRead(std::uint16_t address) const;
  std::optional<std::uint8_t> SibRead(unsigned reg) const { return RegisterRead(AddressOf(reg)); }
  bool SibWrite(unsigned reg, std::uint8_t value) const;
  bool IdleWait() const;
  std::uint8_t FifoOccupancyGet(eKeltorSibPriority priority) const;
  int ReadFifoDrain(std::uint8_t* buffer, std::size_t length, eKeltorSibPriority priority);
  void ReadFifoFlush(eKeltorSibPriority priority);
  void QueueFlush(eKeltorSibPriority priority);
  template <typename Visit>
  bool ForEachInterrupt(Visit visit);
  bool InterruptsRegister();
  void InterruptsUnregister();
  static void SmbTask();
  void XenProcess(eKeltorSibPriority priority);
  void RequestFinish(sSMBRequest& request, bool succeeded);
  int NackProcess();
  void ErrNackSignal(std::uint8_t commandId, eKeltorSibPriority priority);
  void ErrProcess();
  void WarnProcess();

  const Revision revision_;
  CSpmiController* spmi_ = nullptr;
  TaskId task_ = 0;
  CPooledLock controllerLock_;
  CPooledLock requestLock_;
  CPooledSemaphore transferDone_;
  CPooledSemaphore failed_;
  CPooledSemaphore warned_;
  CPooledSemaphore refused_;

  eKeltorSibPriority defaultPriority_ = SIB_LP;
  eKeltorSibPriority lastPriority_ = SIB_LP;  // of the last command, which may have been redirected
  Queue<kPoolRequests> triggerQueue_;
  LaneState lanes_[2];
};

// The later revision has identifiers of six bits, and commands of 1 to 64 bytes. A longer transfer fails.
class CSMBusControllerKeltorBridgeB0 final : public CSMBusControllerKeltorBridge {
 public:
  CSMBusControllerKeltorBridgeB0(const char* name, CObject* parent, std::uint8_t smbChannel, std::uint8_t spmiBus,
                                 int taskPriority)
      : CSMBusControllerKeltorBridge(name, parent, smbChannel, spmiBus, taskPriority,
                                     {.idShift = 2, .lengthBias = 1, .needsPacing = false}) {}
};
