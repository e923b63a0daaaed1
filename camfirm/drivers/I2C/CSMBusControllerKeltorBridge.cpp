// The callers' side of a bridged I2C channel: queueing requests and writing them into the bridge as commands.

#include "camfirm/drivers/I2C/CSMBusControllerKeltorBridge.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/KeltorRegisters.h"
#include "camfirm/drivers/SPMI/CSpmiController.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"

using namespace keltor;
using Bridge = CSMBusControllerKeltorBridge;

namespace {

constexpr std::uint32_t kStackBytes = 4096;
constexpr int kSignalSlots = 5;
constexpr std::uint32_t kDefaultTimeoutMs = 10;
constexpr int kAttempts = 5;
constexpr std::uint32_t kRoomChecks = 5;

// A command is a header, a length, the chip's address, and the bytes that are to be written.
constexpr std::uint32_t kCommandHead = 3;
constexpr std::uint8_t kHeaderNotify = 1 << 0;
constexpr std::uint8_t kHeaderValid = 1 << 1;
constexpr std::size_t kMaxPayload = 64;
constexpr std::size_t kMaxRead = 128;
constexpr std::size_t kSpmiChunk = 8;

constexpr int kNotReady = 4;  // from CmdFifoFill

}  // namespace

Bridge::CSMBusControllerKeltorBridge(const char* name, CObject* parent, std::uint8_t smbChannel, std::uint8_t spmiBus,
                                     int taskPriority)
    : Bridge(name, parent, smbChannel, spmiBus, taskPriority, {.idShift = 4, .lengthBias = 0, .needsPacing = true}) {}

Bridge::CSMBusControllerKeltorBridge(const char* name, CObject* parent, std::uint8_t smbChannel, std::uint8_t spmiBus,
                                     int taskPriority, Revision revision)
    : CSMBusController(name, parent),
      revision_(revision),
      spmi_(CSystemConfigurator::instance->SpmiInstanceGet(spmiBus)) {
  FFW_ASSERT(spmi_);
  id_ = smbChannel;
  lock_ = controllerLock_;
  queueLock_ = requestLock_;
  syncDone_ = transferDone_;
  divider_ = DefaultDivider();
  if (smbChannel >= kChannels) {
    if (LogsErrors())
      FFW_ERROR("%s:%s SMB %u invalid for Keltor on SPMI controller %u", Name(), __func__, smbChannel, spmiBus);
    hardwareOk_ = false;
    return;
  }
  Bridge::Reset();
  for (int i = 0; i < kSignalSlots; ++i) CSignalPool::instance->Acquire();
  task_ = CTaskPool::instance->Spawn(Name(), taskPriority, kStackBytes, SmbTask, this, true);
  FFW_ASSERT(task_);
}

// The task is ended where it waits for an event: anywhere else it may hold the SPMI controller's locks.
Bridge::~CSMBusControllerKeltorBridge() {
  if (!task_) return;
  InterruptsUnregister();
  while (KS_inqsema(refused_) != task_) KS_delay(0, 1);
  CTaskPool::instance->Terminate(task_);
  for (int i = 0; i < kSignalSlots; ++i) CSignalPool::instance->Return();
}

int Bridge::Info() const {
  CDeviceDriver::Info();
  outputter_("  Default priority = %s\n", defaultPriority_ <= SIB_HP ? kLanes[defaultPriority_].name : "INVALID");
  outputter_("  HP requeust queue size = %d\n", static_cast<int>(lanes_[SIB_HP].sent.count));
  outputter_("  LP requeust queue size = %d\n", static_cast<int>(lanes_[SIB_LP].sent.count));
  outputter_("  Request pool avalibility = %d\n", static_cast<int>(PoolAvailable()));
  outputter_("  Trigger queue size = %d\n", static_cast<int>(triggerQueue_.count));
  outputter_("  errDetected = %d\n", errDetected_);
  return 0;
}

std::uint64_t Bridge::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) {
  if (a || b || c || d) return CSMBusController::SpecialFn(a, b, c, d);
  CLogger::Print("%s: %s Help [param] [arg1] [arg2] [arg3]\n", Name(), "SpecialFnHelpPrint");
  CLogger::Print("    [0] [0] [0] [0]: Print help\n");
  CLogger::Print("    [0] [0] [-] [-]: Clear I2C dump addresses\n");
  CLogger::Print("    [0] [-] [-] [0xCA1B]: Set dbgLevel to WRN + 10\n");
  CLogger::Print("    [0] [addrs] [-] [-]: Set I2C dump addresses in 8 bits, upto 8 addrs\n");
  CLogger::Print("                         addrs MSB set dump reads MSB unset dumps writes\n");
  CLogger::Print("    [1] [0xdeadbeef] [-] [-]: Dump I2C traffic\n");
  return 0;
}

// The bridge has its own clock.
void Bridge::SetOutputClockFrequency(std::uint32_t hz) {
  CLogger::Print("%s:%s: speed: 0x%x\n", Name(), __func__, hz);
  DividerChoose(hz);
}

// Transfers

int Bridge::Read(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                 std::uint8_t* buffer, std::size_t length, std::uint32_t timeout) {
  return ReadWithPriority(address, subAddress, subAddressLength, buffer, length, SIB_INVALID, timeout);
}

int Bridge::Write(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                  const std::uint8_t* data, std::size_t length, std::uint32_t timeout) {
  return WriteWithPriority(address, subAddress, subAddressLength, data, length, SIB_INVALID, timeout);
}

int Bridge::ReadWithPriority(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                             std::uint8_t* buffer, std::size_t length, std::uint32_t priority, std::uint32_t timeout) {
  return ReadInternal({.kind = sSMBRequest::READ,
                       .address = address,
                       .subAddress = {subAddress, 0, subAddressLength},
                       .data = {nullptr, 0, length},
                       .readBuffer = buffer,
                       .synchronous = true},
                      priority, timeout);
}

int Bridge::WriteWithPriority(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                              const std::uint8_t* data, std::size_t length, std::uint32_t priority,
                              std::uint32_t timeout) {
  return WriteInternal({.address = address,
                        .subAddress = {subAddress, 0, subAddressLength},
                        .data = {data, 0, length},
                        .synchronous = true},
                       priority, timeout);
}

int Bridge::WriteValue(std::uint16_t address, std::uint16_t reg, std::uint32_t value, std::size_t bytes,
                       std::uint32_t priorityClass) {
  return WriteInternal({.address = address,
                        .subAddress = {nullptr, reg, sizeof reg},
                        .data = {nullptr, value, bytes},
                        .synchronous = true},
                       priorityClass, kDefaultTimeoutMs);
}

int Bridge::Write(std::uint16_t address, std::uint16_t reg, std::uint8_t value, std::uint32_t priority) {
  return WriteValue(address, reg, value, sizeof value, priority);
}

int Bridge::Write(std::uint16_t address, std::uint16_t reg, std::uint16_t value, std::uint32_t priority) {
  return WriteValue(address, reg, value, sizeof value, priority);
}

int Bridge::Write(std::uint16_t address, std::uint16_t reg, std::uint32_t value, std::uint32_t priority) {
  return WriteValue(address, reg, value, sizeof value, priority);
}

int Bridge::ReadInternal(const CSMBusController::sSMBRequest& request, std::uint32_t priorityClass,
                         std::uint32_t timeout) {
  if (request.data.length > kMaxRead) return BUS_FAILED;
  const CResourceLock lock(lock_);
  syncStatus_ = eSyncStatus::Pending;
  const int result = TransferRun(request, priorityClass, timeout);
  if (syncStatus_ == eSyncStatus::Failed) ReadFifoFlush(lastPriority_);
  return result;
}

int Bridge::WriteInternal(const CSMBusController::sSMBRequest& request, std::uint32_t priorityClass,
                          std::uint32_t timeout) {
  const CResourceLock lock(lock_);
  return TransferRun(request, priorityClass, timeout);
}

int Bridge::TransferRun(const CSMBusController::sSMBRequest& request, std::uint32_t priorityClass,
                        std::uint32_t timeout) {
  const char* operation = request.kind == sSMBRequest::READ ? "ReadInternal" : "WriteInternal";
  const std::uint32_t milliseconds = timeout == kBusDefaultTimeout ? kDefaultTimeoutMs : std::max(timeout, 1u);
  const Bytes& sub = request.subAddress;
  const std::uint32_t reg = sub.buffer ? SubAddrGet(sub.buffer, std::min(sub.length, kMaxSubAddressLength)) : sub.value;
  int result = BUS_FAILED;
  for (int attempt = 1; attempt <= kAttempts; ++attempt) {
    const double start = IspSecondsGet();
    KS_pend(syncDone_);
    result = EnqueueOps(request, priorityClass);
    if (result == BUS_OK) result = Trigger(false, I2C_UPDATE_UNTIMED, syncDone_);
    if (result == BUS_OK) {
      if (KS_waitt(syncDone_, Saturate<Ticks>(milliseconds)) == RC_GOOD)
        return syncStatus_ == eSyncStatus::Done ? BUS_OK : BUS_FAILED;
      if (LogsErrors())
        FFW_ERROR("%s:%s TS: %f delta: %.2fms (%#02x, %#04x) %ums TO\n", Name(), operation, IspSecondsGet(),
                  (IspSecondsGet() - start) * 1000, request.address, reg, milliseconds);
      QueueFlush(lastPriority_);
      result = BUS_RETRIES_EXHAUSTED;
    }
    if (result == BUS_RETRIES_EXHAUSTED && LogsErrors())
      FFW_ERROR("%s: TS: %f wr (%#02x, %#04x, %zu B) fail, retry %d\n", Name(), IspSecondsGet(), request.address, reg,
                request.data.length, attempt);
  }
  CLogger::Print("    %s:%s Over RETRYCOUNT\n", Name(), operation);
  return result;
}

int Bridge::ReadAsync(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                      std::uint8_t* buffer, std::size_t length, SemaphoreId done, std::uint32_t priority) {
  if (length > kMaxRead) return BUS_FAILED;
  const CResourceLock lock(lock_);
  const int result = EnqueueOps({.kind = sSMBRequest::READ,
                                 .address = address,
                                 .subAddress = {subAddress, 0, subAddressLength},
                                 .data = {nullptr, 0, length},
                                 .readBuffer = buffer},
                                priority);
  return result != BUS_OK ? result : Trigger(false, I2C_UPDATE_UNTIMED, done);
}

int Bridge::EnqueueWrite(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                         const std::uint8_t* data, std::size_t length, std::uint32_t priority) {
  return EnqueueOps({.address = address, .subAddress = {subAddress, 0, subAddressLength}, .data = {data, 0, length}},
                    priority);
}

int Bridge::EnqueueQuickWrite(std::uint16_t address, std::uint32_t subAddress, std::size_t subAddressLength,
                              std::uint32_t value, std::size_t valueLength, std::uint32_t priority) {
  return EnqueueOps({.address = address,
                     .subAddress = {nullptr, subAddress, subAddressLength},
                     .data = {nullptr, value, valueLength}},
                    priority);
}

int Bridge::Wait(int ticks, std::uint32_t priorityClass) {
  const eKeltorSibPriority priority = PriorityOf(priorityClass);
  const CResourceLock lock(lock_);
  for (; ticks > 0; --ticks) {
    if (SibRead(REG_DONE + unsigned{priority}) == 1) {
      SibWrite(REG_DONE + unsigned{priority}, 0);
      XenProcess(priority);
      return BUS_OK;
    }
    KS_delay(0, 1);
  }
  FifoOccupancyGet(priority);
  return BUS_FAILED;
}

// Batches

std::uint32_t Bridge::sSMBRequest::Size() const {
  const std::size_t written = subAddress.length + (kind == WRITE ? data.length : 0);
  return Saturate<std::uint16_t>(kCommandHead + written + (kind == READ && subAddress.length ? kCommandHead : 0));
}

eKeltorSibPriority Bridge::PriorityOf(std::uint32_t priorityClass) const {
  return priorityClass <= SIB_HP ? static_cast<eKeltorSibPriority>(priorityClass) : defaultPriority_;
}

std::size_t Bridge::PoolAvailable() const {
  return kPoolRequests - triggerQueue_.count - lanes_[SIB_LP].sent.count - lanes_[SIB_HP].sent.count;
}

std::uint32_t Bridge::RequestSubAddrGet(const sSMBRequest* request) const {
  return request ? request->subAddress.value : 0xFFFF'FFFF;
}

int Bridge::EnqueueOps(const CSMBusController::sSMBRequest& request, std::uint32_t priorityClass) {
  const eKeltorSibPriority priority = PriorityOf(priorityClass);
  const CResourceLock lock(lock_), queueLock(queueLock_);
  if (const std::size_t sent = lanes_[priority].sent.count; sent == kLaneRequests) {
    if (LogsErrors())
      FFW_ERROR("%s: %s %s SW queue full, flush to recover %zu\n", Name(), __func__, kLanes[priority].name, sent);
    QueueFlush(priority);
  }
  if (!task_ || PoolAvailable() == 0 || request.subAddress.length > kMaxSubAddressLength) return BUS_FAILED;

  sSMBRequest& record = triggerQueue_.requests[triggerQueue_.count++] = {request, priority};
  record.timeCode = IspTimeCodeGet();
  // Messages show the register after the caller's buffer may have gone.
  if (Bytes& sub = record.subAddress; sub.buffer) sub.value = SubAddrGet(sub.buffer, sub.length);
  return BUS_OK;
}

std::uint32_t Bridge::BatchBytes(eKeltorSibPriority priority) const {
  std::uint32_t bytes = 0;
  for (const sSMBRequest& request : triggerQueue_.All())
    if (request.priority == priority) bytes += request.Size();
  return bytes;
}

bool Bridge::HasRoom(eKeltorSibPriority priority) const {
  return lanes_[priority].occupancy + BatchBytes(priority) < kLanes[priority].fifoBytes;
}

// The driver's own count is too high for as long as a completion is not reported, so the bridge is asked before a batch
// is refused. High-priority commands that do not fit take the other FIFO.
int Bridge::RoomMake() {
  for (const eKeltorSibPriority priority : kPriorities)
    if (BatchBytes(priority) > kLanes[priority].fifoBytes) return BUS_FAILED;

  for (std::uint32_t check = 0; check < kRoomChecks && !(HasRoom(SIB_LP) && HasRoom(SIB_HP)); ++check) {
    if (LogsErrors())
      FFW_ERROR("%s: %s FIFO full occu LP %u HP %u, need LP %u HP %u try %u\n", Name(), "Trigger",
                lanes_[SIB_LP].occupancy, lanes_[SIB_HP].occupancy, BatchBytes(SIB_LP), BatchBytes(SIB_HP), check);
    for (const eKeltorSibPriority priority : kPriorities)
      if (BatchBytes(priority) != 0)
        lanes_[priority].occupancy = std::min<std::uint32_t>(lanes_[priority].occupancy, FifoOccupancyGet(priority));
  }
  if (!HasRoom(SIB_HP)) {
    if (LogsErrors())
      FFW_ERROR("%s: %s HP FIFO will overflow, redirect %u to LP\n", Name(), "Trigger", BatchBytes(SIB_HP));
    for (sSMBRequest& request : triggerQueue_.All()) request.priority = SIB_LP;
  }
  return HasRoom(SIB_LP) ? BUS_OK : BUS_NO_ROOM;
}

int Bridge::Trigger(bool checkTime, eDeviceI2CUpdateType kind, SemaphoreId done) {
  const CResourceLock lock(lock_), queueLock(queueLock_);
  const std::span batch = triggerQueue_.All();
  if (batch.empty()) return BUS_OK;
  sSMBRequest& last = batch.back();

  int result = RoomMake();
  if (result == BUS_OK && checkTime) result = TimeCheck(BatchBytes(SIB_LP) + BatchBytes(SIB_HP), kind);
  if (result != BUS_OK) {
    if (LogsErrors())
      FFW_ERROR("%s: %s FIFO full fail need LP %u HP %u, last req %s (%#02x, %#04x)\n", Name(), __func__,
                BatchBytes(SIB_LP), BatchBytes(SIB_HP), last.KindName(), last.address, RequestSubAddrGet(&last));
    lostWrites_ += static_cast<std::uint32_t>(std::exchange(triggerQueue_.count, 0));
    return result;
  }

  // After a failure the caller does not wait, so nothing may reach its buffer or its semaphore.
  for (sSMBRequest& request : batch) {
    if (result != BUS_OK && request.kind == sSMBRequest::READ) continue;
    request.done = &request == &last && result == BUS_OK ? done : 0;
    if (const int sent = OneReqProcess(request)) {
      result = sent;
      ++lostWrites_;
    }
  }
  triggerQueue_.count = 0;
  return result;
}

// A request that does not reach the bridge gives its number back, since the numbers in a FIFO must have no gaps.
int Bridge::OneReqProcess(sSMBRequest& request) {
  LaneState& lane = lanes_[request.priority];
  const char* laneName = kLanes[request.priority].name;
  const bool reads = request.kind == sSMBRequest::READ;
  request.commandId = (lane.lastId + 1) & IdMask();
  const std::uint32_t distance = (request.commandId - lane.acknowledgedId) & IdMask();
  request.notify = request.done || reads || distance % kLanes[request.priority].notifyPeriod == 0;
  if (lane.sent.count == kLaneRequests) {
    if (LogsErrors())
      FFW_ERROR("%s: %s: Enqueue req cmdId %d %s failed, %s queue full", Name(), "Trigger", request.commandId,
                request.done ? "SYNC" : "ASYNC", laneName);
    return BUS_NO_ROOM;
  }

  syncStatus_ = eSyncStatus::Pending;
  const int result = reads ? SendReadOps(request) : SendWriteOps(request);
  if (result == kNotReady) {
    if (reads && LogsErrors())
      FFW_ERROR("%s: %s Dropping READ from (%#02x) Reg: %#04x\n", Name(), "SendReadOps", request.address,
                RequestSubAddrGet(&request));
    if (!reads && LogsErrors())
      FFW_ERROR("%s: %s Dropping WRITE to (%#02x) Reg: %#04x\n", Name(), "SendWriteOps", request.address,
                RequestSubAddrGet(&request));
    return BUS_NO_ROOM;
  }
  if (result != BUS_OK) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Send%sOps error %x", Name(), "Trigger", reads ? "Read" : "Write", result);
    return result;
  }

  lane.sent.requests[lane.sent.count++] = request;
  lane.lastId = request.commandId;
  lane.occupancy += request.Size();
  lastPriority_ = request.priority;
  return BUS_OK;
}

// Commands

// Writes a command's first three bytes. Returns false if the length byte cannot hold the length.
bool Bridge::CommandStart(const sSMBRequest& request, bool read, std::size_t payload, bool notify,
                          std::uint8_t* bytes) const {
  bytes[0] =
      static_cast<std::uint8_t>(request.commandId << revision_.idShift | kHeaderValid | (notify ? kHeaderNotify : 0));
  bytes[1] = static_cast<std::uint8_t>(payload - revision_.lengthBias);
  bytes[2] = static_cast<std::uint8_t>(request.address << 1 | read);
  if (payload > kMaxPayload && LogsErrors())
    FFW_ERROR("%s: %s Exceed 64 B! SIB hdr %#02x len %u addr %#02x (%#02x)\n", Name(), read ? "R" : "W", bytes[0],
              static_cast<unsigned>(payload), bytes[2], request.address);
  return !revision_.lengthBias || payload - revision_.lengthBias < kMaxPayload;
}

// The data stays in the caller's buffer, but for what fills the first SPMI requests.
int Bridge::SendWriteOps(const sSMBRequest& request) {
  const Bytes &sub = request.subAddress, &data = request.data;
  std::uint8_t head[2 * kSpmiChunk];
  if (!CommandStart(request, false, sub.length + data.length, request.notify, head)) return BUS_FAILED;
  std::size_t size = kCommandHead, taken = 0;
  for (std::size_t i = 0; i < sub.length; ++i) head[size++] = sub[i];
  while (taken < data.length && size < (data.buffer ? kSpmiChunk : sizeof head)) head[size++] = data[taken++];
  if (taken < data.length && !data.buffer) return BUS_FAILED;

  if (const int result = CmdFifoFill({head, size}, request.priority, true)) {
    if (result != kNotReady && LogsErrors())
      FFW_ERROR("%s: %s fail to write %u B header to cmd FIFO\n", Name(), __func__, static_cast<unsigned>(size));
    return result;
  }
  if (taken == data.length) return BUS_OK;
  const int result = CmdFifoFill({data.buffer + taken, data.length - taken}, request.priority, false);
  if (result == BUS_OK) return result;
  if (LogsErrors())
    FFW_ERROR("%s: %s fail to write %u B data to cmd FIFO\n", Name(), __func__,
              static_cast<unsigned>(data.length - taken));
  QueueFlush(request.priority);  // The next command would be taken for the rest of this one.
  return result;
}

int Bridge::SendReadOps(const sSMBRequest& request) {
  const Bytes& sub = request.subAddress;
  std::uint8_t bytes[2 * kCommandHead + kMaxSubAddressLength];
  std::size_t size = 0;
  if (sub.length) {
    CommandStart(request, false, sub.length, false, bytes);
    size = kCommandHead;
    for (std::size_t i = 0; i < sub.length; ++i) bytes[size++] = sub[i];
  }
  if (!CommandStart(request, true, request.data.length, request.notify, bytes + size)) return BUS_FAILED;
  size += kCommandHead;

  const int result = CmdFifoFill({bytes, size}, request.priority, true);
  if (result != BUS_OK && result != kNotReady && LogsErrors())
    FFW_ERROR("%s: %s fail to write %u B header to cmd FIFO\n", Name(), __func__, static_cast<unsigned>(size));
  return result;
}

int Bridge::CmdFifoFill(std::span<const std::uint8_t> bytes, eKeltorSibPriority priority, bool check) {
  const auto size = static_cast<std::uint32_t>(bytes.size());
  if (const Lane& lane = kLanes[priority]; size >= lane.fifoBytes) {
    if (LogsErrors())
      FFW_ERROR("%s: %s Size %u B greater than %s max %u B", Name(), __func__, size, lane.name, lane.fifoBytes - 1);
    return BUS_FAILED;
  }
  if (priority == SIB_LP && check && !LpCmdFifoReady()) {
    if (LogsErrors()) FFW_ERROR("%s: %s last LP CMD dropped! Increae retries?\n", Name(), __func__);
    return kNotReady;
  }
  const auto address = BigEndian(AddressOf(REG_COMMAND_FIFO + unsigned{priority}));
  const int result = spmi_->WriteInternal(false, 0, CSpmiController::kRegisterTimeoutMs, kSlave, address.data(),
                                          address.size(), bytes.data(), size, false);
  if (result != BUS_OK && LogsErrors()) FFW_ERROR("%s: %s SPMI wr %u B fail", Name(), __func__, size);
  return result;
}

// The first revision must not get a command while it works on one of the last three before it.
bool Bridge::LpCmdFifoReady() {
  constexpr std::uint8_t kSafeDistance = 2;
  if (!revision_.needsPacing) return true;
  const std::optional<std::uint8_t> info = SibRead(REG_LAST_COMMAND_INFO);
  if (!info) {
    if (LogsErrors()) FFW_ERROR("%s: %s LAST_COMMAND_INFO read failed", Name(), __func__);
    return false;
  }
  const std::uint8_t issued = lanes_[SIB_LP].lastId, current = *info & IdMask();
  const auto distance =
      static_cast<std::uint8_t>(issued < current ? IdMask() - current + issued : issued - current - 1);
  if (distance > kSafeDistance) return true;

  for (int poll = 0; poll < kBusyPolls; ++poll)
    if (SibRead(REG_BUSY) == 0 && FifoOccupancyGet(SIB_LP) == 0) return true;
  if (LogsErrors())
    FFW_ERROR("%s: %s timeout ID FIFO top %u, bottom %u\n", Name(), __func__, (current + 1) & IdMask(), issued);
  return false;
}
