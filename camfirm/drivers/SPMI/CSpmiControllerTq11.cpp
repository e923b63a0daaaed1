#include "camfirm/drivers/SPMI/CSpmiControllerTq11.h"

#include <algorithm>
#include <bit>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "hardware/Hw.h"

namespace {

constexpr char kLogSource[] = "drivers/SPMI/CSpmiControllerTq11";

constexpr std::uint32_t kFirstLine = 25;
constexpr std::uint32_t kBuses = 3;
constexpr std::uint16_t kMasters = 4;

// The configuration block has a word for each bus.
constexpr std::uint64_t kBusOwner = 0x34;

// The bus block.
constexpr std::uint64_t kMasterEnable = 0x00;
constexpr std::uint64_t kMasterReset = 0x08;  // a word for each master
constexpr std::uint64_t kMasterId = 0x28;
constexpr std::uint32_t kNoMasterId = 0x400;
constexpr std::uint64_t kExternalEnable = 0x40;
constexpr std::uint32_t kExternalGroup = 0xF << 16;
constexpr std::uint64_t kClockPause = 0x50;
constexpr std::uint64_t kBusEnable = 0x90;
constexpr std::uint64_t kFaultStatus = 0xD00;
constexpr std::uint64_t kFaultPort = 0xD04;

// Each master's page of the bus block.
constexpr std::uint64_t kPageBytes = 0x100;
constexpr std::uint64_t kQueueStatus = 0x400;
constexpr std::uint64_t kRequestPort = 0x404;
constexpr std::uint64_t kResponsePort = 0x408;
constexpr std::uint64_t kVectorEnable = 0x420;
constexpr std::uint64_t kVectorPending = 0x460;  // A 1 clears its bit.
constexpr std::uint32_t kVectorWords = 9;

// The two status registers.
constexpr std::uint32_t kRequestQueueFull = 1 << 9;
constexpr std::uint32_t kEmpty = 1 << 24;
constexpr std::uint32_t ResponseEntries(std::uint32_t status) { return status >> 16 & 0x7F; }
constexpr std::uint32_t FaultEntries(std::uint32_t status) { return status >> 16 & 0x7; }
constexpr std::uint32_t kEntriesWithExtraWord = 3;

constexpr int kMaxPolls = 100;

}  // namespace

CSpmiControllerTq11::CSpmiControllerTq11(const char* name, CObject* parent, std::uint64_t configBase,
                                         std::uint64_t busBase, std::uint32_t interruptLine, int taskPriority)
    : CSpmiController(name, parent, configBase, busBase, interruptLine, taskPriority),
      busIndex_(interruptLine - kFirstLine < kBuses ? interruptLine - kFirstLine : 0xFF) {
  ConfigAndBaseAddressSet(configBase, busBase);
}

CSpmiControllerTq11::~CSpmiControllerTq11() { TaskEnd(); }

bool CSpmiControllerTq11::IsMapped(const char* operation, std::uint64_t block, std::uint64_t offset,
                                   std::uint32_t value) const {
  if (mapped_) return true;
  if (LogsErrors())
    FFW_ERROR("%s: %s SPMI unmapped, skip! %p %#zx %#08x", Name(), operation, reinterpret_cast<void*>(block), offset,
              value);
  return false;
}

void CSpmiControllerTq11::RegWrite(std::uint64_t block, std::uint64_t offset, std::uint32_t value) {
  if (IsMapped(__func__, block, offset, value)) HwWrite32(block + offset, value);
}

std::uint32_t CSpmiControllerTq11::RegRead(std::uint64_t block, std::uint64_t offset) {
  return IsMapped(__func__, block, offset, 0) ? HwRead32(block + offset) : 0;
}

// Several tasks change bits of the same registers.
void CSpmiControllerTq11::BitsChange(std::uint64_t offset, std::uint32_t bits, bool on) {
  const CInterruptLock lock;
  const std::uint32_t old = RegRead(registerBase_, offset);
  RegWrite(registerBase_, offset, on ? old | bits : old & ~bits);
}

std::uint64_t CSpmiControllerTq11::Own(std::uint64_t offset) const { return offset + kPageBytes * master_; }

int CSpmiControllerTq11::ConfigAndBaseAddressSet(std::uint64_t configBase, std::uint64_t busBase) {
  if (!configBase || !busBase) {
    if (LogsErrors()) FFW_ERROR("%s:%s Invalid nullptr address param", Name(), __func__);
    return 1;
  }
  configBase_ = configBase;
  registerBase_ = busBase;
  mapped_ = true;
  CLogger::Log("%s: %s Tq11 conf %p base %p\n", Name(), __func__, reinterpret_cast<void*>(configBase),
               reinterpret_cast<void*>(busBase));

  RegWrite(configBase_, kBusOwner + 4 * busIndex_, ShiftLeft(1u, master_ + kMasters * busIndex_));
  const bool valid = master_ < kMasters;
  if (!valid && LogsErrors()) FFW_ERROR("%s:%s Invalid ISP master number", Name(), __func__);
  RegWrite(registerBase_, kMasterId, valid ? master_ | master_ << 8 : kNoMasterId);
  RegWrite(registerBase_, kMasterEnable, valid ? 1u << 4 * master_ : 0);
  RegWrite(registerBase_, kBusEnable, 1);
  hardwareOk_ = Reset() == 0;
  CISRManager::instance->Unmask(static_cast<int>(interruptLine_));
  return 0;
}

int CSpmiControllerTq11::Reset() {
  const CResourceLock lock(lock_), hardwareLock(hardwareLock_);
  DrainFaultQueue(true);
  m_faultCount = 0;
  RegWrite(registerBase_, kMasterReset + 4 * master_, 1);
  for (std::uint32_t word = 0; word < kVectorWords; ++word)
    RegWrite(registerBase_, Own(kVectorEnable) + 4 * word,
             word == kFirstFaultVector / 32 ? ~0u << kFirstFaultVector % 32 : 0);
  for (std::uint32_t word = 0; word < kVectorWords; ++word)
    RegWrite(registerBase_, Own(kVectorPending) + 4 * word, ~0u);
  RegWrite(registerBase_, kExternalEnable, 0);
  groupUsers_ = 0;
  std::ranges::fill(vectors_, VectorEntry{});
  PendingClear();
  state_ = DEVICE_RESET;
  return 0;
}

int CSpmiControllerTq11::Standby(bool on) {
  const CResourceLock lock(lock_);
  Reset();
  return CSpmiController::Standby(on);
}

void CSpmiControllerTq11::SetClockPause(std::uint8_t index, std::uint8_t value) {
  RegWrite(registerBase_, kClockPause + 4 * index, value);
}

// Queues

void CSpmiControllerTq11::ShowQueueStatus() {
  const CResourceLock lock(lock_);
  RegRead(registerBase_, Own(kQueueStatus));
  RegRead(registerBase_, kFaultStatus);
}

int CSpmiControllerTq11::RequestEnqueue(CSpmiRequest& request) {
  if (const std::uint32_t status = RegRead(registerBase_, Own(kQueueStatus)); status & kRequestQueueFull) {
    if (LogsErrors()) FFW_ERROR("%s:%s RO_QUEUE full! queue status %#08x", Name(), __func__, status);
    return 1;
  }
  if (PendingAppend(request) != 0) {
    if (LogsErrors()) FFW_ERROR("%s:%s request list put failed", Name(), __func__);
    return 1;
  }
  RegWrite(registerBase_, Own(kRequestPort), request.word);
  for (std::uint32_t i = 0; i < request.DataWordCount(); ++i)
    RegWrite(registerBase_, Own(kRequestPort), request.DataWord(i));
  return 0;
}

bool CSpmiControllerTq11::IsResponseWaiting() {
  const std::uint32_t status = RegRead(registerBase_, Own(kQueueStatus));
  return !(status & kEmpty) && ResponseEntries(status) != 0;
}

int CSpmiControllerTq11::ResponseDequeue(CSpmiResponse& response) {
  const std::uint32_t status = RegRead(registerBase_, Own(kQueueStatus)), entries = ResponseEntries(status);
  if ((status & kEmpty) && !entries) {
    if (LogsErrors()) FFW_ERROR("%s:%s Response queue empty", Name(), __func__);
    return 1;
  }
  const std::uint32_t header = RegRead(registerBase_, Own(kResponsePort));
  if (response.Initialize(header) != 0) {
    if (LogsErrors()) FFW_ERROR("%s:%s Resp init failed %#08x", Name(), __func__, header);
    return 1;
  }
  if (!response.followingBytes) return 0;

  const std::uint32_t count = QuotientUp<std::uint32_t>(response.followingBytes, 4);
  if (entries <= count) {
    if (LogsErrors())
      FFW_ERROR("%s: %s ext word missing! header %#08x rsp_ent %u expected %u", Name(), __func__, header, entries,
                count + 1);
    return 1;
  }
  std::uint32_t words[kSpmiMaxBytes / 4];
  for (std::uint32_t& word : std::span(words, count)) word = RegRead(registerBase_, Own(kResponsePort));
  return response.DataSet({reinterpret_cast<const std::uint8_t*>(words), response.followingBytes});
}

int CSpmiControllerTq11::FaultDequeue(CSpmiFault& fault) {
  const CResourceLock lock(hardwareLock_);
  const std::uint32_t status = RegRead(registerBase_, kFaultStatus), entries = FaultEntries(status);
  if (!entries) return 1;
  fault.Initialize(RegRead(registerBase_, kFaultPort));
  if (fault.type != 0) return 0;
  if (entries >= kEntriesWithExtraWord)
    fault.ExtraWordSet(RegRead(registerBase_, kFaultPort));
  else if (LogsErrors())
    FFW_ERROR("%s: %s ext word missing! header %#08x fault_ent %u", Name(), __func__, fault.word, entries);
  return 0;
}

int CSpmiControllerTq11::DrainFaultQueue(bool log) {
  const CResourceLock lock(hardwareLock_);
  while (FaultDequeue(fault_) == 0) {
    if (!log) continue;
    if (const int result = FaultProcess(fault_)) return result;
    m_faultCount = m_faultCount + 1;
  }
  return 0;
}

int CSpmiControllerTq11::PollWait(int tries) {
  for (int poll = 1; poll <= tries && !IsResponseWaiting(); ++poll) {
    if (poll == kMaxPolls) {
      if (LogsErrors()) FFW_ERROR("%s:%s Exceeds maximum tries while waiting!", Name(), __func__);
      return BUS_RETRIES_EXHAUSTED;
    }
    KS_delay(0, 1);
  }
  const CResourceLock lock(hardwareLock_);
  int result = ResponseDequeue(response_);
  if (result == 0) result = ResponseProcess(response_);
  const int drained = DrainFaultQueue(true);
  return result != 0 ? result : drained;
}

// Interrupts

std::uint32_t CSpmiControllerTq11::IRQGetVector() {
  for (std::uint32_t word = 0; word < kVectorWords; ++word) {
    const std::uint32_t pending = RegRead(registerBase_, Own(kVectorPending) + 4 * word);
    if (const std::uint32_t bits = pending & RegRead(registerBase_, Own(kVectorEnable) + 4 * word))
      return 32 * word + std::countr_zero(bits);
  }
  return kNoVector;
}

bool CSpmiControllerTq11::IRQEnableVector(std::uint32_t vector, bool on) {
  if (vector < kNoVector) BitsChange(Own(kVectorEnable) + vector / 32 * 4, 1u << vector % 32, on);
  return on;
}

void CSpmiControllerTq11::IRQClearVector(std::uint32_t vector) {
  if (vector < kNoVector) RegWrite(registerBase_, Own(kVectorPending) + vector / 32 * 4, 1u << vector % 32);
}

void CSpmiControllerTq11::ExternalInterruptEnable(std::uint8_t bit, bool single) {
  if (!single) ++groupUsers_;
  BitsChange(kExternalEnable, single ? ShiftLeft(1u, bit) : kExternalGroup, true);
}

void CSpmiControllerTq11::ExternalInterruptDisable(std::uint8_t bit, bool single) {
  if (!single && groupUsers_ != 0 && --groupUsers_ != 0) return;
  BitsChange(kExternalEnable, single ? ShiftLeft(1u, bit) : kExternalGroup, false);
}

int CSpmiControllerTq11::ExternalInterruptSemaRegister(std::uint8_t tag, std::uint8_t entry, SemaphoreId semaphore) {
  const CResourceLock lock(hardwareLock_);
  vectors_[entry].tag = tag;
  const std::span slots = vectors_[entry].semaphores;
  if (slots.back()) {
    CLogger::Log("%s: %s IRQ %u SEMA list full!\n", Name(), __func__, entry);
    return 1;
  }
  if (const auto held = std::ranges::find(slots, semaphore); held != slots.end())
    CLogger::Log("%s: %s dup IRQ %u idx %u SEMA %p\n", Name(), __func__, entry,
                 static_cast<unsigned>(held - slots.begin()), reinterpret_cast<void*>(semaphore));
  else
    *std::ranges::find(slots, 0) = semaphore;
  IRQEnableVector(VectorOf(entry), true);
  return 0;
}

int CSpmiControllerTq11::ExternalInterruptSemaUnregister(std::uint8_t entry, SemaphoreId semaphore) {
  const CResourceLock lock(hardwareLock_);
  const CInterruptLock whileSlotsMove;
  vectors_[entry].tag = 0;
  const std::span slots = vectors_[entry].semaphores;
  const auto removed = std::ranges::remove(slots, semaphore);
  std::ranges::fill(removed, 0);
  if (!slots.front()) IRQEnableVector(VectorOf(entry), false);
  return removed.empty();
}
