// The interrupt handler and the task of the I2C controller.
//
// The block raises one interrupt for each transaction that ends, and says nothing about which it was. The handler
// counts them, and the task matches them to the sent requests in order. So whenever sent requests go in any other way,
// the block is flushed and the counts are made equal before the next request is written.
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/common/util/CMemoryDump.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/I2C/SmbRegisters.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

using namespace smb;

namespace {

constexpr std::size_t kDumpWordCompleted = 5;
constexpr std::size_t kMaxDrainedBytes = 256;

const char* NameIf(std::uint32_t bit, const char* name) { return bit ? name : ""; }

}  // namespace

void CSMBusController::SmbTask() {
  auto& self = *static_cast<CSMBusController*>(KS_inqtask_arg(0));
  {
    CResourceLock lock(self.lock_);
    self.Reset();
    self.interruptHandle_ = CISRManager::instance->Register(static_cast<int>(self.interruptLine_), SmbISR, &self);
    CISRManager::instance->Unmask(static_cast<int>(self.interruptLine_));
  }
  for (;;) {
    const SemaphoreId event = KS_waitm(self.events_);
    CResourceLock queueLock(self.queueLock_);
    if (event == self.events_[EVENT_ENDED])
      self.XenProcess();
    else if (event == self.events_[EVENT_ERROR])
      self.ErrProcess();
    else if (self.LogsErrors())
      FFW_ERROR("%s: I2C bus jammed!", self.Name());
  }
}

int CSMBusController::SmbISR(void* controller) {
  auto& self = *static_cast<CSMBusController*>(controller);
  const std::uint32_t status = self.Register(kStatus);
  self.status_ = status;
  self.transferStatus_ = self.Register(kTransferStatus);
  if (status & kErrors) {
    self.RegisterWrite(kControl, self.divider_ | kRecover);
    ++self.errorCount_;
    self.errorPending_ = true;
    self.errorStatus_ = status;
  }
  self.RegisterWrite(kStatus, status);

  if (status & kJammed) {
    ++self.errorCount_;
    KS_ISRsignal(self.events_[EVENT_JAMMED]);
  }
  if ((status & kEnded) && self.errorPending_) {
    self.errorPending_ = false;
    self.failed_ = true;
    KS_ISRsignal(self.events_[EVENT_ERROR]);
  } else if ((status & kEnded) && !self.failed_) {  // an end after a failure would be matched to the failed request
    self.completed_ = self.completed_ + 1;
    KS_ISRsignal(self.events_[EVENT_ENDED]);
  }
  if (CMemoryDump::instance) CMemoryDump::instance->Words()[kDumpWordCompleted] = self.completed_;
  return 1;
}

CSMBusController::sSMBRequest CSMBusController::SentTake() {
  const sSMBRequest request = RequestAt(0);
  oldest_ = (oldest_ + 1) % kRequests;
  --sent_;
  return request;
}

// Gives up all sent requests, printing each under the label if there is one.
void CSMBusController::SentDiscard(const char* label) {
  {
    CInterruptLock lock;
    RegisterWrite(kControl, divider_ | kRecover);
    RegisterWrite(kStatus, Register(kStatus));
    processed_ = completed_;
    errorPending_ = false;
    failed_ = false;
  }
  while (sent_) {
    const sSMBRequest request = SentTake();
    lostWrites_ += request.IsUnwatchedWrite();
    if (label) CLogger::Print("%s #%d %x - %x\n", label, request.number, request.kind, request.address);
  }
}

void CSMBusController::XenProcess() {
  if (processed_ == completed_) return;
  bool anyRead = false;
  for (; processed_ != completed_; ++processed_) {
    if (!sent_) continue;
    const sSMBRequest request = SentTake();
    anyRead |= request.kind == sSMBRequest::READ;
    OneReqProcess(request);
  }
  // The saved status may still show the bytes of an earlier read that have been taken since.
  const bool stray = !anyRead && (status_ & kReceiveNotEmpty) && !(transferStatus_ & kBusyMask);
  if (stray && (Register(kStatus) & kReceiveNotEmpty) && processed_ == completed_) StrayDataProcess();
}

// The receive FIFO holds bytes although no read has ended. Either interrupts were lost and they belong to the next read
// in the queue, or nobody asked for them.
void CSMBusController::StrayDataProcess() {
  if (LogsWarnings()) FFW_WARNING("Data left in read fifo, #%zu reques %f", std::size_t{sent_}, IspSecondsGet());
  while (sent_) {
    const sSMBRequest request = SentTake();
    OneReqProcess(request);
    if (request.kind != sSMBRequest::READ) continue;
    CLogger::Print("Potential timed out, WR request skipped - #%d %x %x @ %llu\n", request.number, request.address,
                   request.subAddress.value, static_cast<unsigned long long>(IspSecondsGet()));
    ++errDetected_;
    return;
  }
  std::size_t drained = 0;
  for (; drained < kMaxDrainedBytes; ++drained) {
    const std::uint32_t received = Register(kReceive);
    if (received & kReceiveEmpty) break;
    CLogger::Print("%s: drain read fifo, 0x%x \n", Name(), received);
  }
  if (LogsWarnings())
    FFW_WARNING("%s: MRNE (%zu) w/o read request, smsta=%#x, xfsta=%#x", Name(), drained, status_, transferStatus_);
}

void CSMBusController::OneReqProcess(const sSMBRequest& request) {
  bool complete = true;
  for (std::size_t i = 0; request.kind == sSMBRequest::READ && complete && i < request.data.length; ++i) {
    const std::uint32_t received = Register(kReceive);
    complete = !(received & kReceiveEmpty);
    if (complete) request.readBuffer[i] = static_cast<std::uint8_t>(received);
  }
  if (!complete && LogsErrors()) FFW_ERROR("%s: smsta=%#x, xfxta=%#x\n", Name(), status_, transferStatus_);
  if (request.done && complete) KS_signal(request.done);
  if (!request.synchronous) return;
  syncStatus_ = complete ? eSyncStatus::Done : eSyncStatus::Failed;
  KS_signal(syncDone_);
}

void CSMBusController::ErrProcess() {
  if (!failed_) return;  // a time-out or a reset has dealt with it
  XenProcess();
  if (LogsWarnings()) {
    FFW_WARNING("%s: reqs %zu, smsta=%#x, xfsta=%#x, ((%#02x)  0x%x)", Name(), std::size_t{sent_}, status_,
                transferStatus_, 0, 0xBEEF);
    const std::uint32_t error = errorStatus_;
    FFW_WARNING("%s: %s %s %s %s", Name(), NameIf(error & kNack, "NACK"), NameIf(error & kReceiveNotEmpty, "MRNE"),
                NameIf(error & kTimedOut, "MTO"), NameIf(error & kTransmitFull, "MTF"));
  }
  if (!sent_) return SentDiscard(nullptr);

  const bool callerWaits = RequestAt(sent_ - 1).synchronous;
  const sSMBRequest request = SentTake();
  lostWrites_ += request.IsUnwatchedWrite();
  if (!request.synchronous && LogsErrors())
    FFW_ERROR("%s: Async transaction failed ((%#02x) @ %#04x) !", Name(), request.address, request.subAddress.value);
  SentDiscard("Discard");
  syncStatus_ = eSyncStatus::Failed;
  if (callerWaits) KS_signal(syncDone_);
}
