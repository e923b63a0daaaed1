#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/bus/I2CProgram.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/util/PowerStateLog.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/drivers/MVK_smb.h"

// Runs the programs of many threads on one I2C master, which no sequencer may use. Each program waits in a slot; the
// lowest slot is served first. What follows a transfer happens on the run loop "i2c_worker", which all controllers
// share.
class I2CController {
 public:
  static constexpr std::uint32_t kSlots = 16;
  static constexpr std::uint32_t kAnySlot = 255;
  enum Flag : std::uint32_t { kPanicOnTimeout = 1 };

  explicit I2CController(MVK_smb_device* master) : master_(master) {}
  I2CController(const I2CController&) = delete;
  I2CController& operator=(const I2CController&) = delete;

  void init(std::uint32_t flags);                        // once, after the master was opened
  static I2CController* find(const MVK_device* master);  // among those that were initialised

  VnxStatus allocateSlot(std::uint32_t wanted, std::uint32_t* slot);
  void freeSlot(std::uint32_t slot);

  // Waits for the end. The program is valid, `received` has room for all it reads and changes only on success.
  VnxStatus execute(std::uint32_t slot, std::span<const std::uint32_t> program, std::uint8_t* received);

 private:
  enum class State : std::uint32_t { kFree = 0, kAllocated = 2, kReady = 5, kOnWire = 6 };

  struct Transaction {
    State state = State::kFree;
    std::span<const std::uint32_t> program;
    std::uint8_t* received = nullptr;
    std::uint32_t readBytes = 0;
    std::uint32_t totalBytes = 0;
    std::uint32_t segments = 0;  // that end in a stop
    bool endsWithRead = false;
    bool timedOut = false;
    VnxStatus result = VNX_ST_OK;
    std::uint32_t status = 0;  // registers at the end
    std::uint32_t levels = 0;
  };

  struct Counters {
    std::uint32_t transfers;
    std::uint32_t successes;
    std::uint32_t errors;
    std::uint32_t bytes;
    std::uint32_t interrupts;
    std::uint32_t aborts;
    std::uint32_t noDevice;
    std::uint32_t jammed;
    std::uint32_t timeouts;
    std::uint32_t others;
  };

  std::uint32_t read(std::uint32_t offset) const;
  void write(std::uint32_t offset, std::uint32_t value) const;

  void registerReporters();
  static std::uint64_t reportCounter(void* controller, std::uint32_t channel);

  void loadProgram(std::uint32_t slot, std::span<const std::uint32_t> program, std::uint8_t* received);
  void schedule();
  void send(Transaction* transaction);
  void enableInterrupts(const Transaction& transaction);
  void setAwake(bool awake);

  static void onInterrupt(void* controller);
  bool isDataOver(const Transaction& transaction) const;
  void endTransfer();
  static bool onTimeout(void* controller);

  static bool onCompletion(void* controller);
  void complete(Transaction* transaction);
  VnxStatus judge(const Transaction& transaction);

  MVK_smb_device* master_;
  I2CController* next_ = nullptr;  // that was initialised before
  bool panicOnTimeout_ = false;

  MVK_lock lock_;
  Transaction transactions_[kSlots];
  _mvk_semaphore finished_[kSlots];
  std::atomic<Transaction*> active_ = nullptr;  // what is on the wire
  bool awake_ = false;

  RunLoopEventSource completion_;
  TimerRunLoopEventSource timeout_;

  Counters counters_{};
  PowerStateLog::State powerStates_[2] = {};
  PowerStateLog power_{powerStates_};

  // Of the last transfer, in microseconds, for a debugger.
  std::uint64_t started_ = 0;
  std::uint64_t ended_ = 0;
};
