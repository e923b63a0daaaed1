// The callers' side of the I2C controller: queueing requests and writing them into the command FIFO.
#include <algorithm>
#include <initializer_list>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/I2C/SmbRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

using namespace smb;

namespace {

constexpr Ticks kDefaultTimeoutTicks = 100;
constexpr int kWriteAttempts = 5;
constexpr std::uint32_t kMicrosecondsPerByteAt1Hz = 8'000'000;

Ticks TicksOf(std::uint32_t timeout) { return timeout == kBusDefaultTimeout ? kDefaultTimeoutTicks : timeout; }

// For messages, which show a fixed number of bytes.
unsigned ByteOrFF(const std::uint8_t* bytes, std::size_t length, std::size_t index) {
  return bytes && index < length ? bytes[index] : 0xFF;
}

}  // namespace

std::uint8_t CSMBusController::Bytes::operator[](std::size_t index) const {
  if (buffer) return buffer[index];
  return static_cast<std::uint8_t>(ShiftRight(value, static_cast<std::uint32_t>(8 * (length - 1 - index))));
}

int CSMBusController::EnqueueOps(const sSMBRequest& request) {
  CResourceLock queueLock(queueLock_);
  if (sent_ + queued_ == kRequests) {
    if (LogsErrors()) {
      FFW_ERROR("%s: FIFO almost full, flush the queue to recover", Name());
      FFW_ERROR("%s: requestQueue (%zu), triggerQueue (%zu)", Name(), std::size_t{sent_}, std::size_t{queued_});
    }
    if (!sent_) return BUS_FAILED;
    SentDiscard(nullptr);
  }
  sSMBRequest& record = RequestAt(sent_ + queued_++);
  record = request;
  record.timeCode = IspTimeCodeGet();
  // Messages show the register after the caller's buffer may have gone.
  Bytes& sub = record.subAddress;
  if (sub.buffer) sub.value = SubAddrGet(sub.buffer, std::min(sub.length, kMaxSubAddressLength));
  return BUS_OK;
}

int CSMBusController::EnqueueWrite(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                                   const std::uint8_t* data, std::size_t length, std::uint32_t) {
  CResourceLock lock(lock_);
  return EnqueueOps({.address = address, .subAddress = {subAddress, 0, subAddressLength}, .data = {data, 0, length}});
}

int CSMBusController::EnqueueQuickWrite(std::uint16_t address, std::uint32_t subAddress, std::size_t subAddressLength,
                                        std::uint32_t value, std::size_t valueLength, std::uint32_t) {
  CResourceLock lock(lock_);
  return EnqueueOps({.address = address,
                     .subAddress = {nullptr, subAddress, subAddressLength},
                     .data = {nullptr, value, valueLength}});
}

// The whole batch must fit into the FIFO and, with half of its time to spare, into what is left of the blanking.
int CSMBusController::BatchCheck(bool checkTime, eDeviceI2CUpdateType kind) const {
  std::size_t words = 0;
  for (std::uint32_t i = 0; i < queued_; ++i) words += RequestAt(sent_ + i).Words();
  if (words + (Register(kLevels) >> kFillShift) > kCommandWords) {
    if (LogsErrors()) FFW_ERROR("%s: (Trigger) FIFO full.", Name());
    return BUS_NO_ROOM;
  }
  return checkTime ? TimeCheck(words, kind) : BUS_OK;
}

int CSMBusController::TimeCheck(std::size_t bytes, eDeviceI2CUpdateType kind) const {
  if (!margin_) return BUS_OK;
  const std::uint32_t microseconds = Quotient(static_cast<std::uint32_t>(bytes) * kMicrosecondsPerByteAt1Hz, speed_);
  const std::uint32_t needed = microseconds + microseconds / 2;
  const std::uint32_t limit = margin_(marginContext_, kind);
  if (needed <= limit) return BUS_OK;
  CLogger::Print("%s: (Trigger) Not enough time:", Name());
  CLogger::Print("\t\t timeLimit %u < txTimeUs %u\n", limit, needed);
  return BUS_NO_TIME;
}

int CSMBusController::Trigger(bool checkTime, eDeviceI2CUpdateType kind, SemaphoreId done) {
  CResourceLock lock(lock_);
  CResourceLock queueLock(queueLock_);
  if (!queued_) return BUS_OK;
  clockHeld_ = clockHeld_ && IsClockLow();
  int result = clockHeld_ ? BUS_FAILED : BatchCheck(checkTime, kind);
  RequestAt(sent_ + queued_ - 1).done = done;
  for (; queued_ && result == BUS_OK; --queued_) {
    syncStatus_ = eSyncStatus::Pending;
    result = SendOps(RequestAt(sent_));
    if (result == BUS_OK) ++sent_;
  }
  lostWrites_ += std::exchange(queued_, 0);
  return result;
}

int CSMBusController::SendOps(const sSMBRequest& request) {
  if (request.Words() + (Register(kLevels) >> kFillShift) > kCommandWords) return BUS_NO_ROOM;
  if (request.kind == sSMBRequest::WRITE) {
    SendWriteOps(request);
    return BUS_OK;
  }
  const std::uint32_t start = kStart | static_cast<std::uint8_t>(request.address << 1);
  RegisterWrite(kCommand, start);
  for (std::size_t i = 0; i < request.subAddress.length; ++i) RegisterWrite(kCommand, request.subAddress[i]);
  RegisterWrite(kCommand, start | kAddressRead);
  RegisterWrite(kCommand, kReceiveCount | kStop | static_cast<std::uint8_t>(request.data.length));
  return BUS_OK;
}

// Each word is held back until the next is known, so that the last carries the stop even in a write without data.
void CSMBusController::SendWriteOps(const sSMBRequest& request) {
  std::uint32_t word = kStart | static_cast<std::uint8_t>(request.address << 1);
  for (const Bytes* bytes : {&request.subAddress, &request.data}) {
    for (std::size_t i = 0; i < bytes->length; ++i) {
      RegisterWrite(kCommand, word);
      word = (*bytes)[i];
    }
  }
  RegisterWrite(kCommand, word | kStop);
}

int CSMBusController::Read(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                           std::uint8_t* buffer, std::size_t length, std::uint32_t timeout) {
  if (length > kMaxReadLength) return BUS_FAILED;
  const std::uint64_t called = IspTimeCodeGet();
  CResourceLock lock(lock_);
  int result = EnqueueOps({.kind = sSMBRequest::READ,
                           .address = address,
                           .subAddress = {subAddress, 0, subAddressLength},
                           .data = {.length = length},
                           .readBuffer = buffer,
                           .synchronous = true});
  if (result == BUS_OK) result = TriggerNow();
  if (result != BUS_OK) return result;

  if (KS_waitt(syncDone_, timeout ? TicksOf(timeout) : 1) != RC_GOOD) {
    if (LogsErrors())
      FFW_ERROR("%s: TS: %f TSdelta: %f, I2C read (%#04x, %#02x%02x) timed out!", Name(), IspSecondsGet(),
                ClockToSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet() - called)), address,
                ByteOrFF(subAddress, subAddressLength, 0), ByteOrFF(subAddress, subAddressLength, 1));
    CResourceLock queueLock(queueLock_);
    SentDiscard("D");
    KS_pend(syncDone_);
    ClockCheck(timeout);
  }
  if (syncStatus_ == eSyncStatus::Done) return BUS_OK;
  ReceiveFifoWait();
  return BUS_FAILED;
}

// Some callers wait only for a moment, in which a chip may well hold the clock.
void CSMBusController::ClockCheck(std::uint32_t timeout) {
  clockHeld_ = TicksOf(timeout) >= kDefaultTimeoutTicks && IsClockLow();
}

void CSMBusController::ReceiveFifoWait() {
  constexpr int kPolls = 10;
  for (int poll = 0; poll <= kPolls; ++poll) {
    if (Register(kReceive) & kReceiveEmpty) return;
    KS_delay(0, 1);
  }
  CLogger::Print("SMB_REQUEST_DONE Fail \n");
}

int CSMBusController::ReadRegisters(std::uint16_t address, std::uint16_t reg, std::uint8_t* buffer,
                                    std::size_t length) {
  const std::uint8_t subAddress[] = {static_cast<std::uint8_t>(reg >> 8), static_cast<std::uint8_t>(reg)};
  return Read(address, subAddress, sizeof subAddress, buffer, length, kBusDefaultTimeout);
}

int CSMBusController::ReadAsync(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                                std::uint8_t* buffer, std::size_t length, SemaphoreId done, std::uint32_t) {
  if (length > kMaxReadLength) return BUS_FAILED;
  CResourceLock lock(lock_);
  const int result = EnqueueOps({.kind = sSMBRequest::READ,
                                 .address = address,
                                 .subAddress = {subAddress, 0, subAddressLength},
                                 .data = {.length = length},
                                 .readBuffer = buffer});
  return result == BUS_OK ? Trigger(false, I2C_UPDATE_UNTIMED, done) : result;
}

int CSMBusController::WriteOnce(const sSMBRequest& request, std::uint32_t timeout) {
  int result = EnqueueOps(request);
  if (result == BUS_OK) result = TriggerNow();
  if (result != BUS_OK) return result;
  if (KS_waitt(syncDone_, TicksOf(timeout)) == RC_GOOD) return syncStatus_ == eSyncStatus::Done ? BUS_OK : BUS_FAILED;

  CResourceLock queueLock(queueLock_);
  SentDiscard(nullptr);
  KS_pend(syncDone_);
  if (LogsErrors()) FFW_ERROR("%s: TS: %f I2C write operation timed out!", Name(), IspSecondsGet());
  return BUS_FAILED;
}

int CSMBusController::Write(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                            const std::uint8_t* data, std::size_t length, std::uint32_t timeout) {
  const sSMBRequest request = {.address = address,
                               .subAddress = {subAddress, 0, subAddressLength},
                               .data = {data, 0, length},
                               .synchronous = true};
  const auto byte = [&](std::size_t index) { return ByteOrFF(subAddress, subAddressLength, index); };
  CResourceLock lock(lock_);
  int result = BUS_FAILED;
  for (int attempt = 1; attempt <= kWriteAttempts && result != BUS_OK; ++attempt) {
    result = WriteOnce(request, timeout);
    if (result != BUS_OK && LogsErrors())
      FFW_ERROR("%s: TS: %f I2C write (%#04x, %#02x%02x%02x%02x) failed, retry %d.", Name(), IspSecondsGet(), address,
                byte(0), byte(1), byte(2), byte(3), attempt);
  }
  if (result != BUS_OK) ClockCheck(timeout);
  return result;
}

template <typename Value>
int CSMBusController::WriteValue(std::uint16_t address, std::uint16_t reg, Value value) {
  const std::uint8_t subAddress[] = {static_cast<std::uint8_t>(reg >> 8), static_cast<std::uint8_t>(reg)};
  std::uint8_t data[sizeof value];
  for (std::size_t i = 0; i < sizeof value; ++i)
    data[i] = static_cast<std::uint8_t>(value >> 8 * (sizeof value - 1 - i));
  return Write(address, subAddress, sizeof subAddress, data, sizeof data, kBusDefaultTimeout);
}

int CSMBusController::Write(std::uint16_t address, std::uint16_t reg, std::uint8_t value, std::uint32_t) {
  return WriteValue(address, reg, value);
}

int CSMBusController::Write(std::uint16_t address, std::uint16_t reg, std::uint16_t value, std::uint32_t) {
  return WriteValue(address, reg, value);
}

int CSMBusController::Write(std::uint16_t address, std::uint16_t reg, std::uint32_t value, std::uint32_t) {
  return WriteValue(address, reg, value);
}

int CSMBusController::ReadWithPriority(std::uint16_t address, const std::uint8_t* subAddress,
                                       std::size_t subAddressLength, std::uint8_t* buffer, std::size_t length,
                                       std::uint32_t, std::uint32_t timeout) {
  return Read(address, subAddress, subAddressLength, buffer, length, timeout);
}

int CSMBusController::WriteWithPriority(std::uint16_t address, const std::uint8_t* subAddress,
                                        std::size_t subAddressLength, const std::uint8_t* data, std::size_t length,
                                        std::uint32_t, std::uint32_t timeout) {
  return Write(address, subAddress, subAddressLength, data, length, timeout);
}

int CSMBusController::WriteNoAck(std::uint8_t, std::uint8_t, std::uint8_t, std::uint32_t) { return BUS_OK; }

int CSMBusController::Wait(int ticks, std::uint32_t) {
  CResourceLock lock(lock_);
  if (ticks == 0) return BUS_FAILED;
  for (; Register(kLevels) & kPendingMask; --ticks) {
    if (ticks <= 0) return BUS_FAILED;
    KS_delay(0, 1);
  }
  return BUS_OK;
}
