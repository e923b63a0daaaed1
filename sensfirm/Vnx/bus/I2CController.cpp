/*
 * Brings the programs of calling threads onto the wire, one at a time. A caller takes a slot,
 * execute loads the program into it, schedule starts the lowest ready slot if the wire is idle,
 * and the caller sleeps on the semaphore of its slot. The completion on the worker wakes it and
 * calls schedule again. The lock guards the slot states and the choice of the next transfer. The
 * master is resumed for a transfer and suspended once no slot is ready.
 */
#include "sensfirm/Vnx/bus/I2CController.h"

#include <iterator>

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_once.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_quarnreport.h"
#include "sensfirm/kernel/MVK_tag.h"

namespace {

constexpr VnxStatus kNotFree{0xe00002c9};
constexpr VnxStatus kNoSlot{0xe00002da};

RunLoop* worker;  // of all controllers
I2CController* controllers;

void createWorker() {
  worker = RunLoop::create("i2c_worker", nullptr, 0x800, 21);
  if (!worker) Vnx_panic_assert("I2CController", 328);
}

}  // namespace

void I2CController::init(std::uint32_t flags) {
  static MVK_once once;
  // The first controller creates the worker; later ones find it there.
  MVK_thread_once(&once, createWorker);
  panicOnTimeout_ = flags & kPanicOnTimeout;
  for (_mvk_semaphore& semaphore : finished_) MVK_semaphore_init(&semaphore);
  completion_.init(onCompletion, this);
  timeout_.init(onTimeout, this);
  timeout_.interval = 10'000;  // microseconds
  worker->addEventSource(&completion_);
  worker->addEventSource(&timeout_);
  // This only sets the handler; enableInterrupts turns the interrupt on for a transfer.
  MVK_interrupt_set_handler(master_->config.irq, onInterrupt, this);
  registerReporters();
  // Linked in last, when sources, handler and reporters are in place. The list and the callbacks
  // hold this address, so the object has to stay alive.
  next_ = controllers;
  controllers = this;
}

I2CController* I2CController::find(const MVK_device* master) {
  I2CController* found = controllers;
  while (found && found->master_ != master) found = found->next_;
  return found;
}

void I2CController::registerReporters() {
  static constexpr const char* kCounters[] = {"transCnt", "success", "errorCnt", "bytesCnt", "intrCnt",
                                              "eAbort",   "eNoDev",  "eJammed",  "eTimeout", "eOther"};
  static constexpr const char* kStates[] = {"OFF", "ON"};
  constexpr std::uint32_t kKind = 2;
  constexpr std::uint64_t kUnit = MVK_QUARNREPORT_MICROSECONDS;  // also of the counts
  // reportCounter indexes Counters as an array, so the names must keep the order of its fields:
  // channel 3 is bytes, "bytesCnt". The assertion notices a changed number of fields, not a
  // changed order.
  static_assert(sizeof(Counters) == std::size(kCounters) * sizeof(std::uint32_t));

  const std::uint32_t number = master_->config.power_domain;  // tells the controllers apart
  MVK_quarnreporter traffic{
      MVK_long_tag("I2CTrf") + number, "I2C", "I2C traffic", kKind, kUnit, std::size(kCounters), 0};
  MVK_quarnreport_add_array(&traffic, reportCounter, this);
  MVK_quarnreport_set_channel_names(traffic.id, std::size(kCounters), kCounters);

  power_.reset();
  MVK_quarnreporter power{MVK_long_tag("I2CPwr") + number, "I2C", "I2C Power", kKind, kUnit, std::size(kStates), 0};
  MVK_quarnreport_add_state(&power, PowerStateLog::report, &power_);
  MVK_quarnreport_set_channel_names(power.id, std::size(kStates), kStates);
}

std::uint64_t I2CController::reportCounter(void* controller, std::uint32_t channel) {
  return reinterpret_cast<const std::uint32_t*>(&static_cast<I2CController*>(controller)->counters_)[channel];
}

VnxStatus I2CController::allocateSlot(std::uint32_t wanted, std::uint32_t* slot) {
  const MVK_lock_guard guard(&lock_);
  // The search goes from slot 15 down and so leaves the low slots, which are served first, for as
  // long as it can. If none is free, wanted wraps below zero and fails the range check that
  // follows.
  if (wanted == kAnySlot)
    for (wanted = kSlots; wanted-- > 0;)
      if (transactions_[wanted].state == State::kFree) break;
  if (wanted >= kSlots) return kNoSlot;
  if (transactions_[wanted].state != State::kFree) return kNotFree;
  transactions_[wanted].state = State::kAllocated;
  *slot = wanted;
  return VNX_ST_OK;
}

void I2CController::freeSlot(std::uint32_t slot) {
  const MVK_lock_guard guard(&lock_);
  // A slot whose program is ready or on the wire stays as it is.
  if (transactions_[slot].state == State::kAllocated) transactions_[slot].state = State::kFree;
}

VnxStatus I2CController::execute(std::uint32_t slot, std::span<const std::uint32_t> program, std::uint8_t* received) {
  {
    const MVK_lock_guard guard(&lock_);
    // The slot must have been allocated and be idle; a second program for a busy slot is refused.
    if (transactions_[slot].state != State::kAllocated) return VNX_ST_ERROR;
    loadProgram(slot, program, received);
    schedule();
  }
  // Outside the lock, because onCompletion has to take it before it can signal.
  MVK_semaphore_wait(&finished_[slot]);
  return transactions_[slot].result;
}

void I2CController::loadProgram(std::uint32_t slot, std::span<const std::uint32_t> program, std::uint8_t* received) {
  Transaction& transaction = transactions_[slot];
  // Clears the counts, the result and the timeout mark of the slot's previous program. The lock is
  // held, so nobody sees the slot as free in between.
  transaction = {};
  transaction.state = State::kReady;
  // Only a view is kept, so the words must last until execute returns.
  transaction.program = program;
  transaction.received = received;
  for (const std::uint32_t word : program) {
    const bool isRead = word & I2CProgram::kRead;
    // A read word counts as the bytes it asks for, another word as one. The words 0x166, 0x10,
    // 0x167, 0x602 give 5 bytes in total, 2 of them read, in one segment that ends with a read.
    const std::uint32_t bytes = isRead ? word & I2CProgram::kByte : 1;
    transaction.totalBytes += bytes;
    if (isRead) transaction.readBytes += bytes;
    if (!(word & I2CProgram::kStop)) continue;
    ++transaction.segments;
    transaction.endsWithRead = isRead;
  }
}

void I2CController::schedule() {
  // The end of the active transfer calls this again, so a ready slot isn't forgotten.
  if (active_) return;
  for (Transaction& transaction : transactions_)
    if (transaction.state == State::kReady) return send(&transaction);
  setAwake(false);
}

void I2CController::setAwake(bool awake) {
  // Transfers that follow each other directly don't switch the power.
  if (awake == awake_) return;
  awake_ = awake;
  // The system is kept awake before the master resumes and let go only after it was suspended, so
  // that it doesn't sleep while the master is in use.
  if (awake) MVK_power_keep_awake(true);
  power_.enterState(awake);
  MVK_dev_control(master_, awake ? MVK_DEV_RESUME : MVK_DEV_SUSPEND);
  if (!awake) MVK_power_keep_awake(false);
}
