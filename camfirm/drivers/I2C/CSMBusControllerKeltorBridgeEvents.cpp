// A bridged I2C channel's registers, its set-up and recovery, and the task that serves its interrupts.

#include <algorithm>
#include <utility>

#include "camfirm/drivers/I2C/CSMBusControllerKeltorBridge.h"
#include "camfirm/drivers/I2C/KeltorRegisters.h"
#include "camfirm/drivers/SPMI/CSpmiController.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

using namespace keltor;
using Bridge = CSMBusControllerKeltorBridge;

namespace {

constexpr std::uint32_t kTimeoutMs = CSpmiController::kRegisterTimeoutMs;
constexpr std::uint32_t kWatermarks = 0xBD'3D'7D'7D;
constexpr std::uint32_t kReadFifoBytes = 128;
constexpr std::uint32_t kFlushPolls = 10;

struct Interrupt {
  const char* name;
  std::uint8_t entry;
  SemaphoreId semaphore;
};

eKeltorSibPriority PriorityIn(std::uint8_t info) { return info & kHighPriority ? SIB_HP : SIB_LP; }

}  // namespace

// Registers

std::uint16_t Bridge::AddressOf(unsigned reg) const {
  return static_cast<std::uint16_t>(kFirstPage + kPageBytes * id_ + reg);
}

std::optional<std::uint8_t> Bridge::RegisterRead(std::uint16_t address) const {
  std::uint8_t value = 0;
  if (spmi_->Read(kSlave, BigEndian(address).data(), sizeof address, &value, 1, kTimeoutMs) != BUS_OK)
    return std::nullopt;
  return value;
}

bool Bridge::SibWrite(unsigned reg, std::uint8_t value) const {
  return spmi_->Write(kSlave, AddressOf(reg), value, kTimeoutMs) == BUS_OK;
}

bool Bridge::IdleWait() const {
  std::optional<std::uint8_t> busy;
  for (int poll = 0; poll < kBusyPolls; ++poll) {
    busy = SibRead(REG_BUSY);
    if (busy == 0) return true;
    KS_delay(0, 1);
  }
  if (LogsErrors())
    FFW_ERROR("%s: %s bridge busy %#02x after %u try, can't recover", Name(), __func__, busy.value_or(0xFF),
              kBusyPolls);
  return false;
}

std::uint8_t Bridge::FifoOccupancyGet(eKeltorSibPriority priority) const {
  const auto read = [&] { return SibRead(REG_COMMAND_OCCUPANCY + unsigned{priority}).value_or(kOccupancyUnknown); };
  const std::uint8_t bytes = read();
  return bytes == kOccupancyUnknown && revision_.needsPacing ? read() : bytes;
}

int Bridge::ReadFifoDrain(std::uint8_t* buffer, std::size_t length, eKeltorSibPriority priority) {
  const auto size = static_cast<unsigned>(length);
  if (length > kReadFifoBytes) {
    if (LogsErrors())
      FFW_ERROR("%s: %s %s Size %u B greater than max %u B", Name(), __func__, kLanes[priority].name, size,
                kReadFifoBytes);
    return BUS_FAILED;
  }
  const auto address = BigEndian(AddressOf(REG_READ_FIFO + unsigned{priority}));
  const int result = spmi_->ReadInternal(true, spmi_->SyncSemaphore(), kTimeoutMs, kSlave, address.data(),
                                         address.size(), buffer, length, false);
  if (result != BUS_OK && LogsErrors()) FFW_ERROR("%s: %s SPMI rd %u B fail", Name(), __func__, size);
  return result;
}

void Bridge::ReadFifoFlush(eKeltorSibPriority priority) {
  SibWrite(REG_MAN_FIFO_CTRL, kLanes[priority].flushReads);
  for (std::uint32_t poll = 0; poll < kFlushPolls; ++poll) {
    if (SibRead(REG_READ_OCCUPANCY + unsigned{priority}) == 0) return;
    KS_delay(0, 1);
  }
  if (LogsErrors()) FFW_ERROR("%s: %s Read FIFO flush fail after %u tries\n", Name(), __func__, kFlushPolls);
}

// Set-up and recovery

// The numbers start again, so neither a completion nor the data of the old commands may be left.
void Bridge::QueueFlush(eKeltorSibPriority priority) {
  const CResourceLock lock(lock_), queueLock(queueLock_);
  LaneState& lane = lanes_[priority];
  bool reads = false;
  for (const sSMBRequest& request : lane.sent.All()) {
    CLogger::Log("%s: %s %s %s ID %2u (%#02x, %#04x, %2zu B) %s\n", Name(), __func__, kLanes[priority].name,
                 request.KindName(), request.commandId, request.address, RequestSubAddrGet(&request),
                 request.data.length, request.done ? "SYNC" : "ASYNC");
    reads |= request.kind == sSMBRequest::READ;
    lostWrites_ += request.IsUnwatchedWrite();
  }
  lane.sent.count = lane.occupancy = lane.lastId = lane.acknowledgedId = 0;

  if (!SibWrite(REG_CONTROL, kPause) && LogsErrors()) FFW_ERROR("%s: %s: SIB pause failed", Name(), __func__);
  IdleWait();
  if (!SibWrite(REG_MAN_FIFO_CTRL, kLanes[priority].skipCommand) && LogsErrors())
    FFW_ERROR("%s: MAN_FIFO_CTRL write failed", Name());
  if (reads) ReadFifoFlush(priority);
  KS_pend(lane.completed);
  ++lane.flushes;
  if (!SibWrite(REG_CONTROL, kEnable) && LogsErrors()) FFW_ERROR("%s: %s: SIB unpause failed", Name(), __func__);
}

int Bridge::Reset() {
  if (id_ >= kChannels) return BUS_FAILED;
  const CResourceLock lock(lock_);
  InterruptsUnregister();
  for (const eKeltorSibPriority priority : kPriorities) QueueFlush(priority);
  state_ = DEVICE_RESET;
  errDetected_ = 0;
  hardwareOk_ = true;
  return BUS_OK;
}

template <typename Visit>
bool Bridge::ForEachInterrupt(Visit visit) {
  const auto entry = [this](std::uint8_t first) { return static_cast<std::uint8_t>(first + id_); };
  const Interrupt interrupts[] = {{"IRQ_LP_CMD", entry(kLanes[SIB_LP].firstVector), lanes_[SIB_LP].completed},
                                  {"IRQ_HP_CMD", entry(kLanes[SIB_HP].firstVector), lanes_[SIB_HP].completed},
                                  {"IRQ_SIB_ERR", entry(kFirstErrorVector), failed_},
                                  {"IRQ_SIB_NACK", kNackVector, refused_}};
  return std::ranges::all_of(interrupts, visit);
}

bool Bridge::InterruptsRegister() {
  return ForEachInterrupt([this](const Interrupt& interrupt) {
    if (spmi_->ExternalInterruptSemaRegister(kSlave, interrupt.entry, interrupt.semaphore) == 0) return true;
    if (LogsErrors()) FFW_ERROR("%s: %s: Spmi %s register failed", Name(), "SetSMBRegisters", interrupt.name);
    return false;
  });
}

void Bridge::InterruptsUnregister() {
  ForEachInterrupt([this](const Interrupt& interrupt) {
    spmi_->ExternalInterruptSemaUnregister(interrupt.entry, interrupt.semaphore);
    return true;
  });
}

int Bridge::SetSMBRegisters(std::uint64_t channel, bool keepsInterrupts) {
  if (!task_) return BUS_FAILED;
  const CResourceLock lock(lock_);
  const auto step = [this](bool succeeded, const char* what) {
    if (!succeeded && LogsErrors()) FFW_ERROR("%s: %s: %s failed", Name(), "SetSMBRegisters", what);
    return succeeded;
  };
  if (!step(SibWrite(REG_MAN_FIFO_CTRL, kFlushAll), "SIB fifo flush") ||
      !step(SibWrite(REG_ID_CHECK, kIdCheckOff), "SIB CMD ID check disable") ||
      !(keepsInterrupts || InterruptsRegister()) ||
      !step(spmi_->Write(kSlave, AddressOf(REG_FIFO_WATERMARK), kWatermarks, kTimeoutMs) == BUS_OK,
            "FIFO_WATERMARK set") ||
      !step(SibWrite(REG_CONTROL, kEnable), "SIB enable")) {
    InterruptsUnregister();
    return BUS_FAILED;
  }
  BoardSpeedTake(channel);
  return BUS_OK;
}

// The task

void Bridge::SmbTask() {
  auto& self = *static_cast<Bridge*>(KS_inqtask_arg(0));
  const SemaphoreId events[] = {
      self.lanes_[SIB_LP].completed, self.lanes_[SIB_HP].completed, self.failed_, self.warned_, self.refused_, 0};
  for (;;) {
    const SemaphoreId event = KS_waitm(events);
    if (event == self.warned_) {
      self.WarnProcess();
    } else if (event == self.refused_) {
      self.errDetected_ = 0;
      self.NackProcess();
    } else if (event == self.failed_) {
      if (self.LogsErrors()) FFW_ERROR("%s: %s Recieved error IRQ\n", self.Name(), __func__);
      self.errDetected_ = 0;
      self.ErrProcess();
    } else {
      const eKeltorSibPriority priority = event == events[SIB_LP] ? SIB_LP : SIB_HP;
      const std::uint32_t flushes = self.lanes_[priority].flushes;
      const CResourceLock lock(self.queueLock_);
      if (flushes == self.lanes_[priority].flushes) self.XenProcess(priority);  // Otherwise it is an old command's.
    }
  }
}

// An asynchronous request that fails signals nobody.
void Bridge::RequestFinish(sSMBRequest& request, bool succeeded) {
  const SemaphoreId done = std::exchange(request.done, 0);
  request.readBuffer = nullptr;
  if (done && request.synchronous) syncStatus_ = succeeded ? eSyncStatus::Done : eSyncStatus::Failed;
  if (done && (succeeded || request.synchronous)) KS_signal(done);
}

// With as many requests as there are numbers, equal numbers are a whole round apart.
void Bridge::XenProcess(eKeltorSibPriority priority) {
  const CResourceLock lock(queueLock_);
  LaneState& lane = lanes_[priority];
  const std::optional<std::uint8_t> last = SibRead(REG_LAST_INT_CMD_ID + unsigned{priority});
  if (!last) {
    if (LogsErrors()) FFW_ERROR("%s: %s %s LAST_INT_CMD_ID read failed", Name(), __func__, kLanes[priority].name);
    return;
  }
  std::size_t ended = (*last - lane.acknowledgedId) & IdMask();
  if (ended > lane.sent.count) return;
  while (lane.sent.count - ended > IdMask()) ended += IdMask() + 1u;

  for (sSMBRequest& request : lane.sent.All().first(ended)) {
    lane.acknowledgedId = (lane.acknowledgedId + 1) & IdMask();
    if (request.commandId != lane.acknowledgedId && LogsErrors())
      FFW_ERROR("%s: %s %s CMD ID mismatch! ID req %u cnt %u\n", Name(), __func__, kLanes[priority].name,
                request.commandId, lane.acknowledgedId);
    const bool drained =
        !request.readBuffer || ReadFifoDrain(request.readBuffer, request.data.length, priority) == BUS_OK;
    RequestFinish(request, drained);
  }
  std::ranges::copy(lane.sent.All().subspan(ended), lane.sent.requests);
  lane.sent.count -= ended;

  std::uint32_t remaining = 0;
  for (const sSMBRequest& request : lane.sent.All()) remaining += request.Size();
  lane.occupancy = std::min(lane.occupancy, remaining);
}

// The event is cleared while the FIFO still stands: the next command may be refused as soon as this one is skipped.
int Bridge::NackProcess() {
  const auto read = [this](unsigned reg, const char* name) {
    const std::optional<std::uint8_t> value = SibRead(reg);
    if (!value && LogsErrors()) FFW_ERROR("%s: %s read failed", Name(), name);
    return value;
  };
  const std::optional<std::uint8_t> event = RegisterRead(kEvent);
  if (!event && LogsErrors()) FFW_ERROR("%s: %s EVENT read failed", Name(), __func__);
  const auto ownBit = static_cast<std::uint8_t>(1 << id_);
  if (!event || !(*event & ownBit)) return !event;
  if (spmi_->Write(kSlave, kEvent, ownBit, kTimeoutMs) != BUS_OK && LogsErrors())
    FFW_ERROR("%s: %s SIB_%zu EVENT clear failed", Name(), __func__, id_);

  const std::optional<std::uint8_t> validity = read(REG_NACK_INFO0, "NACK_INFO0");
  if (!validity) return BUS_FAILED;
  if (!(*validity & kNackValid)) {
    if (LogsErrors()) FFW_ERROR("%s: %s EVENT %#02x, INFO %#02x, Invalid NACK!", Name(), __func__, *event, *validity);
    return BUS_FAILED;
  }
  ErrorCountAdd(1);
  const std::optional<std::uint8_t> info = read(REG_NACK_INFO1, "NACK_INFO1");
  if (!info || !IdleWait()) return BUS_FAILED;

  const eKeltorSibPriority priority = PriorityIn(*info);
  if (!SibWrite(REG_MAN_FIFO_CTRL, kLanes[priority].skipCommand) && LogsErrors())
    FFW_ERROR("%s: %s FIFO ctrl skip cmd failed, %#02x", Name(), __func__, kLanes[priority].skipCommand);
  ErrNackSignal(*info & IdMask(), priority);
  return BUS_OK;
}

// The request stays in its queue, and goes with the next completion.
void Bridge::ErrNackSignal(std::uint8_t commandId, eKeltorSibPriority priority) {
  const CResourceLock lock(queueLock_);
  const std::span sent = lanes_[priority].sent.All();
  const auto request = std::ranges::find(sent, commandId, &sSMBRequest::commandId);
  if (request == sent.end()) {
    if (LogsErrors()) FFW_ERROR("%s: %s no matching nack CMD_ID (%u), possible flush?\n", Name(), __func__, commandId);
    return;
  }
  lostWrites_ += request->IsUnwatchedWrite();
  if (!request->synchronous && LogsErrors())
    FFW_ERROR("%s: %s Async transaction ID %u failed ((%#02x) @ %#04x)!\n", Name(), __func__, commandId,
              request->address, RequestSubAddrGet(&*request));
  RequestFinish(*request, false);
}

// No request ends here: whoever waits for one times out and tries again. Nobody waits for a queued write.
void Bridge::ErrProcess() {
  ErrorCountAdd(1);
  const std::uint8_t error0 = SibRead(REG_EVENT_ERROR_0).value_or(0), error1 = SibRead(REG_EVENT_ERROR_1).value_or(0);
  const std::uint8_t info = SibRead(REG_LAST_COMMAND_INFO).value_or(0);
  if (LogsErrors())
    FFW_ERROR("%s: %s LAST_COMMAND_INFO ID %u PRIO %s", Name(), __func__, info & IdMask(),
              kLanes[PriorityIn(info)].name);
  if (error0) {
    if (!SibWrite(REG_EVENT_ERROR_0, 0) && LogsErrors())
      FFW_ERROR("%s: %s SIB_EVENT_ERROR_0 clear failed\n", Name(), __func__);
    if (LogsErrors()) FFW_ERROR("%s: %s Got an ERROR_0 event %#02x", Name(), __func__, error0);
  }
  if (!error1) return;

  ++lostWrites_;
  IdleWait();
  std::uint8_t occupancy[2], flush = 0;
  for (const eKeltorSibPriority priority : kPriorities) {
    const Lane& lane = kLanes[priority];
    occupancy[priority] = FifoOccupancyGet(priority);
    const std::uint8_t skip = occupancy[priority] ? lane.skipCommandWithMore : lane.skipCommand;
    if ((error1 & lane.commandError) && !SibWrite(REG_MAN_FIFO_CTRL, skip) && LogsErrors())
      FFW_ERROR("%s: %s Cmd FIFO ctrl skip cmd failed, %#02x", Name(), __func__, skip);
    if (error1 & lane.readError) flush |= lane.flushReads;
  }
  if (flush && !SibWrite(REG_MAN_FIFO_CTRL, flush) && LogsErrors())
    FFW_ERROR("%s: %s Read FIFO ctrl flush cmd failed, %#02x", Name(), __func__, flush);
  if (!SibWrite(REG_EVENT_ERROR_1, 0) && LogsErrors())
    FFW_ERROR("%s: %s SIB_EVENT_ERROR_1 clear failed\n", Name(), __func__);
  if (LogsErrors())
    FFW_ERROR("%s: %s Got an ERROR_1 event %#02x, occ LP %u HP %u", Name(), __func__, error1, occupancy[SIB_LP],
              occupancy[SIB_HP]);
}

void Bridge::WarnProcess() {
  constexpr const char* kFifoNames[] = {"HPW", "LPW", "HPR", "LPR"};
  const std::uint8_t lowWrites = FifoOccupancyGet(SIB_LP), highWrites = SibRead(REG_COMMAND_OCCUPANCY + 1).value_or(0);
  const std::uint8_t lowReads = SibRead(REG_READ_OCCUPANCY).value_or(0),
                     highReads = SibRead(REG_READ_OCCUPANCY + 1).value_or(0);
  CLogger::Log("%s: %s Occupancy: LPW %u HPW %u LPR %u HPR %u\n", Name(), __func__, lowWrites, highWrites, lowReads,
               highReads);

  const std::uint16_t address = AddressOf(REG_EVENT_OFLOW_WARN);
  std::uint8_t warnings[std::size(kFifoNames)] = {};
  spmi_->Read(kSlave, BigEndian(address).data(), sizeof address, warnings, sizeof warnings, kTimeoutMs);
  for (std::size_t i = 0; i < sizeof warnings; ++i)
    if (warnings[i]) CLogger::Log("%s: %s %s overflow warning, watermark reached!\n", Name(), __func__, kFifoNames[i]);
  spmi_->Write(kSlave, address, std::uint32_t{0}, kTimeoutMs);
}
