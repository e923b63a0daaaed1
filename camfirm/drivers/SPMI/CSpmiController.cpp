/*
 * Carries register reads and writes over the SPMI bus by splitting each into requests, queueing
 * them to the hardware and matching the responses that come back. Callers run under lock_, take
 * cells from a fixed pool, send the requests and wait on a semaphore. The interrupt handler only
 * signals; a task drains the response and fault queues, copies read data and wakes the caller. A
 * cell is in the free list, in the pending list or in the hands of the current transfer. Locks are
 * taken in the order lock_, hardwareLock_, pendingLock_, and another order could deadlock.
 */
#include "camfirm/drivers/SPMI/CSpmiController.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"

namespace {

constexpr char kLogSource[] = "drivers/SPMI/CSpmiController";

constexpr std::uint32_t kStackBytes = 4096;
// The constructor takes this many signals and TaskEnd returns as many, so the two loops must stay
// in step.
constexpr int kSignalSlots = 2;
constexpr int kEnqueueAttempts = 5;
// The short commands have five bits for the register, hence addresses 0 to 31.
constexpr std::uint8_t kLastShortAddress = 31;
// The write to register 0 carries its value in seven bits of the command itself.
constexpr std::uint8_t kMaxZeroWriteValue = 0x7F;

// Two bytes are read high byte first: 0x12, 0x34 give 0x1234. The length must already have been
// checked to be 1 or 2.
std::uint16_t AddressOf(const std::uint8_t* bytes, std::size_t length) {
  return length == 2 ? bytes[0] << 8 | bytes[1] : bytes[0];
}

}  // namespace

CSpmiController::CSpmiController(const char* name, CObject* parent, std::uint64_t configBase, std::uint64_t busBase,
                                 std::uint32_t interruptLine, int taskPriority)
    : CIOController(name, parent, busBase), configBase_(configBase), interruptLine_(interruptLine) {
  // At the start all cells are free.
  for (std::uint8_t cell = 0; cell < kRequests; ++cell) free_.Append(cell);
  CSpmiController::DbgLevelSet(DbgLevel());
  // Without both base addresses the controller gets neither signals nor a task, and TaskEnd then
  // has nothing to undo.
  if (!configBase || !busBase) return;
  for (int i = 0; i < kSignalSlots; ++i) CSignalPool::instance->Acquire();
  task_ = CTaskPool::instance->Spawn(Name(), taskPriority, kStackBytes, SpmiTask, this, true);
  FFW_ASSERT(task_);
}

CSpmiController::~CSpmiController() { TaskEnd(); }

// The task must not be ended while it holds a lock.
void CSpmiController::TaskEnd() {
  if (!task_) return;
  // Holding all three locks proves that the task holds none of them. They are taken in the same
  // order as during a transfer.
  const CResourceLock lock(lock_), hardwareLock(hardwareLock_), pendingLock(pendingLock_);
  // The interrupt is masked and its handler removed before the task goes, so that no handler runs
  // for a task that has ended.
  CISRManager::instance->Mask(static_cast<int>(interruptLine_));
  CISRManager::instance->Unregister(interruptHandle_);
  // The exchange clears task_, which makes a second call do nothing.
  CTaskPool::instance->Terminate(std::exchange(task_, 0));
  for (int i = 0; i < kSignalSlots; ++i) CSignalPool::instance->Return();
}

int CSpmiController::Info() const {
  CDeviceDriver::Info();
  outputter_("  line = %d\n", interruptLine_);
  outputter_("  m_faultCount = %d\n", m_faultCount);
  return 0;
}

// Hands the level on to the requests, the response and the fault, which log by themselves.
int CSpmiController::DbgLevelSet(int level) {
  for (CSpmiRequest& request : requests_) request.DbgLevelSet(level);
  response_.DbgLevelSet(level);
  fault_.DbgLevelSet(level);
  return CObject::DbgLevelSet(level);
}

std::uint64_t CSpmiController::SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) {
  CLogger::Print("  spmiDumpAddrs = %llx, %d\n", static_cast<unsigned long long>(spmiDumpAddrs_), DbgLevel());
  return 0;
}

int CSpmiController::Standby(bool on) {
  // Waits for a running transfer to end, as TransferRun holds the same lock throughout.
  const CResourceLock lock(lock_);
  state_ = on ? DEVICE_STANDBY : DEVICE_ACTIVE;
  return 0;
}

// The callers' side

int CSpmiController::Read(std::uint16_t slave, const std::uint8_t* address, std::size_t addressLength,
                          std::uint8_t* buffer, std::size_t length, std::uint32_t milliseconds) {
  // Passing syncDone_ is what makes the call wait: RequestProcess waits only for that semaphore.
  return ReadInternal(true, syncDone_, milliseconds, slave, address, addressLength, buffer, length, true);
}

int CSpmiController::Write(std::uint16_t slave, const std::uint8_t* address, std::size_t addressLength,
                           const std::uint8_t* data, std::size_t length, std::uint32_t milliseconds) {
  return WriteInternal(true, syncDone_, milliseconds, slave, address, addressLength, data, length, true);
}

// Sends the register and the value high byte first. The two-byte register number selects the long
// command. The timeout is fixed, so the one given to the three overloads below has no effect.
template <typename Value>
int CSpmiController::WriteValue(std::uint16_t slave, std::uint16_t reg, Value value) {
  return Write(slave, BigEndian(reg).data(), sizeof reg, BigEndian(value).data(), sizeof value, kRegisterTimeoutMs);
}

int CSpmiController::Write(std::uint16_t slave, std::uint16_t reg, std::uint8_t value, std::uint32_t) {
  return WriteValue(slave, reg, value);
}

int CSpmiController::Write(std::uint16_t slave, std::uint16_t reg, std::uint16_t value, std::uint32_t) {
  return WriteValue(slave, reg, value);
}

int CSpmiController::Write(std::uint16_t slave, std::uint16_t reg, std::uint32_t value, std::uint32_t) {
  return WriteValue(slave, reg, value);
}

// The later steps rely on these checks: AddressOf reads one or two bytes, and RequestProcess looks
// at the last request of a list that must not be empty.
bool CSpmiController::ArgumentsCheck(const char* operation, std::uint16_t slave, const void* address,
                                     std::size_t addressLength, const void* buffer, std::size_t length) const {
  if (!address || !buffer) {
    if (LogsErrors()) FFW_ERROR("%s:%s Slave %#01x invalid nullptr param", Name(), operation, slave);
    return false;
  }
  if ((addressLength == 1 || addressLength == 2) && length != 0) return true;
  if (LogsErrors())
    FFW_ERROR("%s:%s Slave %#01x invalid addrLen %zu or dataLen %zu", Name(), operation, slave, addressLength, length);
  return false;
}

int CSpmiController::ReadInternal(bool response, SemaphoreId semaphore, std::uint32_t milliseconds, std::uint16_t slave,
                                  const std::uint8_t* address, std::size_t addressLength, std::uint8_t* buffer,
                                  std::size_t length, bool increment) {
  if (!ArgumentsCheck(__func__, slave, address, addressLength, buffer, length)) return BUS_FAILED;
  // A read returns its data through the caller's buffer, which the task fills later. Without a
  // semaphore nobody could tell when the data is there.
  if (!semaphore) {
    if (LogsErrors()) FFW_ERROR("%s:%s Read must have notification SEMA\n", Name(), __func__);
    return BUS_FAILED;
  }
  // A two-byte address takes the long command whatever its value. With one byte, a single register
  // at 31 is read by the short command, while register 32 or a longer read needs the extended one.
  const bool isShort = length == 1 && address[0] <= kLastShortAddress;
  const eSpmiCommand command = addressLength == 2 ? SPMI_EXT_READ_LONG : isShort ? SPMI_READ : SPMI_EXT_READ;
  return TransferRun({__func__, command, response, semaphore, slave, AddressOf(address, addressLength), increment,
                      buffer, nullptr, length},
                     milliseconds);
}

int CSpmiController::WriteInternal(bool response, SemaphoreId semaphore, std::uint32_t milliseconds,
                                   std::uint16_t slave, const std::uint8_t* address, std::size_t addressLength,
                                   const std::uint8_t* data, std::size_t length, bool increment) {
  if (!ArgumentsCheck(__func__, slave, address, addressLength, data, length)) return BUS_FAILED;
  // Starts with the extended commands and switches to a shorter one for a single byte at a low
  // address. One byte 0x7F to register 0 becomes a zero write, 0x80 there an ordinary write, and
  // register 32 stays extended.
  eSpmiCommand command = addressLength == 2 ? SPMI_EXT_WRITE_LONG : SPMI_EXT_WRITE;
  if (addressLength == 1 && length == 1 && address[0] <= kLastShortAddress)
    command = address[0] == 0 && data[0] <= kMaxZeroWriteValue ? SPMI_ZERO_WRITE : SPMI_WRITE;
  return TransferRun({__func__, command, response, semaphore, slave, AddressOf(address, addressLength), increment,
                      nullptr, data, length},
                     milliseconds);
}

// The controller lock also keeps the cells of this transfer from being handed out again before it has ended.
int CSpmiController::TransferRun(const Transfer& transfer, std::uint32_t milliseconds) {
  const CResourceLock lock(lock_);
  RequestList list;
  // The length is divided by the command's maximum and rounded up: 20 bytes at 8 a request would
  // need 3 cells.
  if (!CellsTake(QuotientUp(transfer.length, SpmiMaxBytes(transfer.command)), list)) {
    if (LogsErrors()) FFW_ERROR("%s:%s request list full, wait for pending requests", Name(), transfer.operation);
    return BUS_FAILED;
  }
  if (RequestsBuild(transfer, list) != 0) {
    if (LogsErrors()) FFW_ERROR("%s:%s Slave %#01x request init failed", Name(), transfer.operation, transfer.slave);
    // Nothing has been sent yet, so the cells can go straight back.
    CellsReturn(list.All());
    return BUS_FAILED;
  }
  // From here on the cells are no longer this method's to return. They are freed by the response,
  // or by the error paths of RequestProcess and CellsTake.
  const int result = RequestProcess(list, milliseconds);
  if (result != BUS_OK && LogsErrors())
    FFW_ERROR("%s:%s Slave %#01x reg %s failed, cmdId %#02x", Name(), transfer.operation, transfer.slave,
              transfer.readBuffer ? "read" : "write", transfer.command);
  return result;
}

// Removes one entry and moves the later ones down, which keeps the order of age. Taking position 1
// from 4, 7, 9 returns 7 and leaves 4, 9.
std::uint8_t CSpmiController::RequestList::Take(std::size_t position) {
  const std::uint8_t cell = cells[position];
  std::copy(cells + position + 1, cells + count--, cells + position);
  return cell;
}

// When the pool is short, the oldest abandoned requests give up their cells.
bool CSpmiController::CellsTake(std::size_t count, RequestList& list) {
  if (count > kRequests) return false;
  const CResourceLock lock(pendingLock_);
  // The pending list is ordered by age, so the search meets the oldest first. After a removal the
  // next entry has moved to position i, which is why i stays. Cells freed here remain free even if
  // there are still too few.
  for (std::size_t i = 0; free_.count < count && i < pending_.count;) {
    if (requests_[pending_.cells[i]].abandoned)
      free_.Append(pending_.Take(i));
    else
      ++i;
  }
  if (free_.count < count) return false;
  while (list.count < count) list.Append(free_.Take(free_.count - 1));
  return true;
}

void CSpmiController::CellsReturn(std::span<const std::uint8_t> cells) {
  // PendingClear calls this with the lock already held, so the lock has to admit its holder again.
  const CResourceLock lock(pendingLock_);
  for (const std::uint8_t cell : cells) free_.Append(cell);
}

int CSpmiController::RequestsBuild(const Transfer& t, const RequestList& list) {
  const std::size_t chunk = SpmiMaxBytes(t.command);
  for (std::size_t i = 0; i < list.count; ++i) {
    CSpmiRequest& request = requests_[list.cells[i]];
    // At 8 bytes a request, 20 bytes from address 0x100 become 8, 8 and 4 bytes at 0x100, 0x108
    // and 0x110. Without increment each request goes to 0x100.
    const std::size_t offset = i * chunk, bytes = std::min(chunk, t.length - offset);
    const auto address = static_cast<std::uint16_t>(t.address + (t.increment ? offset : 0));
    // Only the last request carries the semaphore, so the caller is woken once, at the end of the
    // transfer.
    if (request.Initialize(t.command, t.slave, t.response, i + 1 == list.count ? t.semaphore : 0) != 0) return 1;
    if (const int result = t.readBuffer ? request.InitializeReadInternal(address, {t.readBuffer + offset, bytes})
                                        : request.InitializeWriteInternal(address, {t.writeData + offset, bytes}))
      return result;
  }
  return 0;
}

int CSpmiController::RequestProcess(const RequestList& list, std::uint32_t milliseconds) {
  // The last request's semaphore is the one given for the whole transfer.
  const SemaphoreId done = requests_[list.All().back()].semaphore;
  std::size_t sent = 0;
  int attempts = 0;
  // A full queue is tried again, up to five times in all, going on with the request that failed.
  // The hardware lock is released between attempts, which lets the task empty the response queue.
  while (sent < list.count && attempts < kEnqueueAttempts) {
    ++attempts;
    const CResourceLock hardwareLock(hardwareLock_);
    // Clears a signal left from an earlier transfer, which would end the wait too soon. No signal
    // of this transfer can be lost, because the request that carries the semaphore has not been
    // sent yet.
    KS_pend(syncDone_);
    for (; sent < list.count; ++sent) {
      CSpmiRequest& request = requests_[list.cells[sent]];
      // The response interrupt is needed only when someone waits. It must be on before the request
      // goes out, and ResponseProcess turns it off again.
      if (request.semaphore) IRQEnableVector(kResponseVector, true);
      if (RequestEnqueue(request) != 0) break;
    }
  }
  // Requests already sent may still be answered, so they are abandoned in place. The others never
  // reached the hardware, and their cells are free at once.
  if (sent < list.count) {
    RequestsAbandon(list.All().first(sent));
    CellsReturn(list.All().subspan(sent));
    return BUS_FAILED;
  }
  // With another semaphore the call returns as soon as all requests are sent. BUS_OK then says
  // nothing about their outcome.
  if (done != syncDone_ || KS_waitt(syncDone_, Saturate<Ticks>(milliseconds)) == RC_GOOD) return BUS_OK;

  // Comes first, since the caller's buffer may be gone once this method returns.
  RequestsAbandon(list.All());
  if (LogsErrors()) {
    FFW_ERROR("%s:%s TS: %f timed out after %u ms!", Name(), __func__, IspSecondsGet(), milliseconds);
    for (const std::uint8_t cell : list.All())
      FFW_ERROR("%s:%s TS: %f cmd %#02x (%#02x, %#04x), tries %d.", Name(), __func__, IspSecondsGet(),
                requests_[cell].command, requests_[cell].id, requests_[cell].address, attempts);
  }
  // A request that a fault has swallowed would take the response of every later one like it.
  if (responseLost_) PendingClear();
  return BUS_RETRIES_EXHAUSTED;
}

// They keep their places, so that a late response is not taken for that of a later request.
void CSpmiController::RequestsAbandon(std::span<const std::uint8_t> cells) {
  const CResourceLock lock(pendingLock_);
  for (const std::uint8_t cell : cells) requests_[cell].Abandon();
}

// The request must be an element of requests_, as its index is worked out from its address. New
// entries go to the end, which keeps the list in order of age.
int CSpmiController::PendingAppend(CSpmiRequest& request) {
  const CResourceLock lock(pendingLock_);
  if (pending_.count == kRequests) return 1;
  pending_.Append(static_cast<std::uint8_t>(&request - requests_));
  return 0;
}

void CSpmiController::PendingClear() {
  // Held over both steps, so that no response can match a request whose cell is already in the
  // free list.
  const CResourceLock lock(pendingLock_);
  CellsReturn(pending_.All());
  pending_.count = 0;
  responseLost_ = false;
}

// The interrupt and the task

// The line stays raised while further vectors are pending.
int CSpmiController::SpmiISR(void* controller) {
  auto& self = *static_cast<CSpmiController*>(controller);
  // Touches no registers while they are not mapped.
  if (!self.mapped_) return 1;
  self.lastInterruptUs_ = IspTimeCodeGet() / 6;
  const std::uint32_t vector = self.IRQGetVector();
  // Cleared before anything is signalled, so that an event arriving meanwhile is not wiped out
  // with this one.
  self.IRQClearVector(vector);

  // The subtraction is unsigned, so one comparison checks both ends of the range: a vector below
  // the first becomes a huge number and fails.
  const bool own = vector - kResponseVector < kOwnVectors;
  if (vector == kResponseVector) {
    KS_ISRsignal(self.responded_);
  } else if (own && vector >= kFirstFaultVector) {
    // The count is for Info. The flag makes RequestProcess clear the pending list after its next
    // timeout.
    self.m_faultCount = self.m_faultCount + 1;
    self.responseLost_ = true;
    KS_ISRsignal(self.faulted_);
  } else if (!own && vector < kNoVector) {
    // The controller's own vectors have no entry in the table, so those above them move down by
    // kOwnVectors.
    for (const SemaphoreId semaphore :
         self.vectors_[vector < kResponseVector ? vector : vector - kOwnVectors].semaphores)
      if (semaphore) KS_ISRsignal(semaphore);
  }
  return 1;
}

// One signal may stand for several responses or faults.
void CSpmiController::SpmiTask() {
  auto& self = *static_cast<CSpmiController*>(KS_inqtask_arg(0));
  self.m_faultCount = 0;
  // The handler is registered by the task itself, so no interrupt is handled before there is a
  // task to serve it.
  self.interruptHandle_ = CISRManager::instance->Register(static_cast<int>(self.interruptLine_), SpmiISR, &self);
  // The zero ends the list for KS_waitm.
  const SemaphoreId events[] = {self.responded_, self.faulted_, 0};
  for (;;) {
    const SemaphoreId event = KS_waitm(events);
    // Held while a queue is emptied, which keeps callers from sending in between. ResponseProcess
    // takes it again, so this lock too must admit its holder.
    const CResourceLock lock(self.hardwareLock_);
    if (event == self.faulted_) {
      while (self.FaultDequeue(self.fault_) == 0) self.FaultProcess(self.fault_);
      continue;
    }
    while (self.IsResponseWaiting())
      if (self.ResponseDequeue(self.response_) == 0) self.ResponseProcess(self.response_);
  }
}

// Decides whether a response belongs to a request. Only the short commands compare the address.
// The others go by command, id and length, so several pending requests may fit and their order
// decides.
bool CSpmiController::RequestResponseHeaderCompare(const CSpmiRequest& request, const CSpmiResponse& response) const {
  if (request.command != response.command) return false;
  if (SpmiMaxBytes(response.command) == 0) {
    if (LogsErrors()) FFW_ERROR("%s:%s Unsupported cmd Id %#02x", Name(), __func__, response.command);
    return false;
  }
  const bool namesAddress = request.command == SPMI_READ || request.command == SPMI_WRITE;
  return request.id == response.id && request.length == response.byteCount &&
         (!namesAddress || request.address == response.address);
}

int CSpmiController::ResponseProcess(CSpmiResponse& response) {
  // Locks the pending list from the search until the cell is freed, so that a caller cannot
  // abandon the request while its buffer is being filled.
  const CResourceLock hardwareLock(hardwareLock_), pendingLock(pendingLock_);
  CSpmiRequest* match = nullptr;
  // The first fit is the oldest request, as the list is in order of age. Taking it out ends the
  // search.
  for (std::size_t i = 0; !match && i < pending_.count; ++i)
    if (RequestResponseHeaderCompare(requests_[pending_.cells[i]], response)) match = &requests_[pending_.Take(i)];
  // Runs after the match has been removed, so it counts only the requests still open. With none of
  // them waited for, the interrupt goes off until the next one is sent.
  if (std::ranges::none_of(pending_.All(), [this](std::uint8_t cell) { return requests_[cell].semaphore != 0; }))
    IRQEnableVector(kResponseVector, false);
  if (!match) {
    if (LogsErrors()) FFW_ERROR("%s:%s Unexpected response! cmdId 0x%02x", Name(), __func__, response.command);
    return 1;
  }

  // The data has to be in the buffer before the signal, because the caller reads it as soon as it
  // wakes.
  if (match->buffer) response.DataGet({match->buffer, match->length});
  response.notify = match->semaphore != 0;
  if (response.notify) KS_signal(match->semaphore);
  // The last use of the match; after this the cell may be handed out again.
  free_.Append(static_cast<std::uint8_t>(match - requests_));
  // With nothing pending, no request can be left that a fault has swallowed.
  if (pending_.count == 0) responseLost_ = false;
  return 0;
}

// Only logs the fault. The request concerned stays pending until its caller times out.
int CSpmiController::FaultProcess(const CSpmiFault& fault) const {
  constexpr std::uint32_t kHasData = 1 << 15;
  const char* who = fault.master ? "master" : "slave";
  if (fault.type == 0) {
    // Sized for the longest text, a value of 255, with its final zero. Bit 15 of the extra word
    // tells whether there is data, which lies in bits 16 to 23: 0x00AB8000 prints 171.
    char data[sizeof " data 255"] = "";
    if (fault.extra & kHasData) std::snprintf(data, sizeof data, " data %u", fault.extra >> 16 & 0xFF);
    CLogger::Print("%s:%s FAULT! Type %#01x cmdId %#02x %sId %#02x addr %#02x err %#02x%s\n", Name(), __func__,
                   fault.type, fault.command, who, fault.id, fault.address, fault.error, data);
  } else if (fault.type == 1) {
    // The queue's number is bits 27 to 29 of the raw word: 0x28000000 gives 5.
    CLogger::Print("%s:%s FAULT! Type %#01x cmdId %#02x %sId %#02x addr %#02x err %#02x qId %01x\n", Name(), __func__,
                   fault.type, fault.command, who, fault.id, fault.address, fault.error, fault.word >> 27 & 7);
  } else if (fault.type <= 3) {
    CLogger::Print("%s:%s Fault! Type %#01x err %#08x\n", Name(), __func__, fault.type, fault.error);
  } else {
    CLogger::Print("%s:%s Unrecognized fault type! %#01x\n", Name(), __func__, fault.type);
  }
  return 0;
}
