// A transfer from its first command word to its result. The interrupt only tells that it is over; what came of it is
// judged on the run loop.

#include "sensfirm/Vnx/bus/I2CController.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_register.h"

namespace {

constexpr char kFile[] = "I2CController";

constexpr VnxStatus kWrongCount{0xe00002c9};
constexpr VnxStatus kBusJammed{0xe00002ca};

enum Register : std::uint32_t {
  kCommands = 0x00,
  kReceived = 0x04,
  kLevels = 0x08,  // bits 0-7 commands, 8-15 received bytes
  kStatus = 0x14,  // cleared by writing 1
  kInterrupts = 0x18,
  kControl = 0x1c,
  kThresholds = 0x2c,  // the first timing word; bits 8-15 of received bytes
};

enum Status : std::uint32_t {
  kNoAcknowledge = 0x200000,
  kJammed = 0x7000000,
  // Contains kNoAcknowledge and kJammed too, so judge has to test for those before it counts an
  // error among the others.
  kErrors = 0x7a00040,
  kErrorInterrupts = 0xa00040,
  kCommandLevel = 0x10000,
  kReceivedLevel = 0x100000,
  kComplete = 0x8000000,
  kIsRunning = 0x10000000,
};
constexpr std::uint32_t kFlush = 0x600;  // of the control register

// Levels of 0x0302 mean 2 commands unsent and 3 bytes received.
constexpr std::uint32_t unsentCommands(std::uint32_t levels) { return levels & 0xff; }
constexpr std::uint32_t receivedBytes(std::uint32_t levels) { return levels >> 8 & 0xff; }

}  // namespace

std::uint32_t I2CController::read(std::uint32_t offset) const { return MVK_read32(master_, offset); }
void I2CController::write(std::uint32_t offset, std::uint32_t value) const { MVK_write32(master_, offset, value); }

// Needs lock_ held and nothing on the wire. The timer and a pending completion of the previous
// transfer are cleared first, since they would otherwise end this one.
void I2CController::send(Transaction* transaction) {
  setAwake(true);
  timeout_.cancel();
  completion_.clearPending();
  transaction->state = State::kOnWire;
  started_ = Vnx_get_current_timestamp();

  // Keeps the handler out until the words are written, the interrupts chosen and the timeout
  // armed.
  const MVK_interrupt_guard masked;
  active_ = transaction;
  // A completion left over from before would look like the end of this transfer.
  write(kStatus, kComplete);
  for (const std::uint32_t word : transaction->program) write(kCommands, word);
  enableInterrupts(*transaction);
  timeout_.arm();
}

// Completion is reported for each segment, so it doesn't tell the end of several.
void I2CController::enableInterrupts(const Transaction& transaction) {
  if (transaction.segments == 1) {
    write(kInterrupts, kComplete);
  } else {
    const bool isRead = transaction.endsWithRead;
    const std::uint32_t thresholds = master_->config.timing[0];
    // The register also holds timing, so only one byte of it is replaced. From 0x1234, a program
    // that ends with a read and reads 6 bytes gets 0x0634, to be told when 6 have arrived; one
    // that ends with a write gets 0x1200, to be told when the commands have run out.
    write(kThresholds, isRead ? (thresholds & ~0xff00u) | transaction.readBytes << 8 : thresholds & ~0xffu);
    write(kInterrupts, kErrorInterrupts | (isRead ? kReceivedLevel : kCommandLevel));
    // Clears what the previous thresholds may have set, now that the new ones are in place.
    write(kStatus, kReceivedLevel | kCommandLevel);
  }
  MVK_interrupt_enable(master_->config.irq);
}

void I2CController::onInterrupt(void* context) {
  auto* self = static_cast<I2CController*>(context);
  ++self->counters_.interrupts;
  Transaction* transaction = self->active_;
  if (!transaction) {
    // Nothing would handle the cause, so the interrupt is turned off rather than left to repeat.
    MVK_interrupt_disable(self->master_->config.irq);
    return Vnx_log_failure(kFile, 617);
  }
  if (transaction->state != State::kOnWire) Vnx_panic_assert(kFile, 623);

  const std::uint32_t status = self->read(kStatus);
  // Error bits stay set, so that the second read of the status below still finds them for judge.
  if (!(status & kErrors)) self->write(kStatus, status);
  transaction->levels = self->read(kLevels);
  // Read after the levels, so that kIsRunning is no older than the levels that show the data to be
  // over.
  transaction->status = self->read(kStatus);
  const bool isDataOver = self->isDataOver(*transaction);
  // The bytes are through but the bus is still busy, with the stop for instance. From here on only
  // the completion is waited for.
  if (isDataOver && transaction->status & kIsRunning) return self->write(kInterrupts, kComplete);
  if (isDataOver || transaction->status & kErrors) return self->endTransfer();
  // Neither over nor failed: the timeout is armed anew, to limit the silence after an interrupt
  // and not the whole transfer.
  self->timeout_.arm();
}

bool I2CController::isDataOver(const Transaction& transaction) const {
  const std::uint32_t received = receivedBytes(transaction.levels);
  const bool isSent = !unsentCommands(transaction.levels);
  if (isSent && received == transaction.readBytes) return true;
  // With several segments the kind of the last one decides, matching the threshold that
  // enableInterrupts chose. A single segment needs both counts to be right.
  if (transaction.segments == 1) return false;
  return transaction.endsWithRead ? received >= transaction.readBytes : isSent;
}

void I2CController::endTransfer() {
  write(kInterrupts, 0);
  MVK_interrupt_disable(master_->config.irq);
  // The rest needs lock_, which an interrupt can't wait for. active_ stays set, as onCompletion
  // finds the transaction by it.
  completion_.signal();
}

// Records the registers in place of the interrupt and leaves the verdict to onCompletion. A
// transfer that moved all its bytes without reporting it therefore still succeeds.
bool I2CController::onTimeout(void* context) {
  auto* self = static_cast<I2CController*>(context);
  const MVK_lock_guard guard(&self->lock_);
  Transaction* transaction = self->active_;
  if (!transaction) return false;
  MVK_interrupt_disable(self->master_->config.irq);
  transaction->timedOut = true;
  transaction->status = self->read(kStatus);
  self->write(kStatus, transaction->status);
  transaction->levels = self->read(kLevels);
  self->completion_.signal();
  return false;
}

bool I2CController::onCompletion(void* context) {
  auto* self = static_cast<I2CController*>(context);
  const MVK_lock_guard guard(&self->lock_);
  Transaction* transaction = self->active_;
  // Interrupt and timeout may both have signalled; whichever comes second finds nothing to do.
  if (!transaction) return false;
  if (transaction->state != State::kOnWire) Vnx_panic_assert(kFile, 704);
  self->timeout_.cancel();
  self->ended_ = Vnx_get_current_timestamp();
  self->complete(transaction);
  // Has to come before schedule, which does nothing while a transfer is active.
  self->active_ = nullptr;
  self->schedule();
  return false;
}

void I2CController::complete(Transaction* transaction) {
  transaction->result = judge(*transaction);
  ++counters_.transfers;
  if (transaction->result == VNX_ST_OK) {
    ++counters_.successes;
    counters_.bytes += transaction->totalBytes;
    // The bytes are fetched only now, so a failed transfer leaves the caller's buffer unchanged.
    for (std::uint32_t i = 0; i < transaction->readBytes; ++i)
      transaction->received[i] = static_cast<std::uint8_t>(read(kReceived));
  } else {
    ++counters_.errors;
    // Drops commands and bytes that were left behind, which the next transfer would otherwise send
    // or take for its own.
    write(kControl, read(kControl) | kFlush);
    write(kStatus, read(kStatus));
  }
  // The slot still belongs to its caller, who may run another program in it or free it.
  transaction->state = State::kAllocated;
  MVK_semaphore_signal(&finished_[transaction - transactions_]);
}

VnxStatus I2CController::judge(const Transaction& transaction) {
  if (transaction.status & kNoAcknowledge) {
    ++counters_.noDevice;
    return VNX_ST_NO_DEVICE;
  }
  if (transaction.status & kJammed) {
    ++counters_.jammed;
    return kBusJammed;
  }
  if (transaction.status & kErrors) {
    ++counters_.others;
    return VNX_ST_IO_ERROR;
  }
  if (unsentCommands(transaction.levels) || receivedBytes(transaction.levels) != transaction.readBytes)
    return kWrongCount;
  // Reached only when the counts are right, so this is a late success: it is counted, and it is
  // fatal if init was told so.
  if (transaction.timedOut) {
    ++counters_.timeouts;
    if (panicOnTimeout_) MVK_panic("unexpected i2c timeout");
  }
  return VNX_ST_OK;
}
