#include "camfirm/IspEngine/driver/CPIODMA.h"

#include <algorithm>
#include <utility>

#include "camfirm/IspEngine/IspTableMap.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace PIODMARegisters;

namespace {

constexpr char kLogSource[] = "IspEngine/driver/CPIODMA";

constexpr std::uint32_t kAllInterrupts = 63;
constexpr std::uint32_t kThrottleSlots = 2;
constexpr std::uint64_t kBaseAddresses[8] = {IspBankAddress(0), IspBankAddress(1), 0x2'2BA0'0000, 0x2'2B40'0000};

// An offset beyond the two banks becomes offset 0 of bank 0.
struct BankOffset {
  std::uint32_t bank;
  std::uint32_t offset;
};
BankOffset Split(std::uint64_t offset) {
  if (offset >= kIspBanks * kIspBankStride) return {0, 0};
  return {static_cast<std::uint32_t>(offset / kIspBankStride), static_cast<std::uint32_t>(offset % kIspBankStride)};
}

}  // namespace

CPIODMA::CPIODMA(const char* name, CObject* parent, std::uint64_t registers)
    : CDeviceDriver(name, parent, registers), isSecond_(registers != Engine(0)) {
  Init(false);
}

CPIODMA::~CPIODMA() {
  CISRManager::instance->Mask(Interrupt());
  CISRManager::instance->Unregister(interruptHandle_);
  InstanceSlot() = nullptr;
}

void CPIODMA::Init(bool reinitialise) {
  const RegisterBlock registers{RegisterBaseGet()};
  CISRManager& interrupts = *CISRManager::instance;
  if (reinitialise) {
    // Tasks may still wait for commands that ended during the suspension, and may submit others meanwhile.
    interrupts.Mask(Interrupt());
    CompletionsServe();
    interrupts.Unregister(interruptHandle_);
  } else {
    lastCompleted_ = registers.Read(kStatus, kCompleted);
  }
  interruptHandle_ = interrupts.Register(Interrupt(), isrHandler, this);
  interrupts.Unmask(Interrupt());
  registers.Write(kInterruptEnable, kAllInterrupts);
  for (std::uint32_t i = 0; i < std::size(kBaseAddresses); ++i)
    registers.Write(kBases + 4 * i, static_cast<std::uint32_t>(kBaseAddresses[i] / 16));
  InstanceSlot() = this;
}

// Commands

int CPIODMA::UpdatePIO(const void* packets, std::uint32_t words, void* context, Callback callback, bool cleanCache) {
  if (cleanCache) WriteBackDataCacheRange(packets, 4 * words);
  return Submit({kLength.Of(words), packets, nullptr, {callback, context, false}});
}

int CPIODMA::ReadbackPIO(const void* packets, std::uint32_t words, void* readback, std::uint32_t readbackWords,
                         void* context, Callback callback, bool cleanPackets, bool invalidateReadback) {
  if (cleanPackets) WriteBackDataCacheRange(packets, 4 * words);
  if (invalidateReadback) WriteBackInvalidateDataCacheRange(readback, 4 * readbackWords);
  return Submit({kReadback | kLength.Of(words), packets, readback, {callback, context, false}});
}

int CPIODMA::Memcpy(const void* source, void* destination, std::uint32_t words, void* context, Callback callback,
                    bool cleanSource, bool invalidateDestination, bool wait) {
  if (words > kLength.Max() / 4) return kFailed;
  if (cleanSource) WriteBackDataCacheRange(source, 4 * words);
  if (invalidateDestination) WriteBackInvalidateDataCacheRange(destination, 4 * words);
  return Submit({kMemoryCopy | kLength.Of(4 * words), source, destination, {callback, context, wait}});
}

int CPIODMA::Submit(Command command) {
  const RegisterBlock registers{RegisterBaseGet()};
  const CResourceLock locked(lock_);
  const std::uint32_t freeSlots = registers.Read(kStatus, kFreeSlots);
  if (freeSlots == 0) return kFailed;

  // One semaphore serves both kinds of wait, so only one awaited command may be outstanding.
  const bool waitsForItself = command.completion.awaited;
  if (waitsForItself && std::exchange(throttled_, false)) KS_wait(throttleDone_);
  const bool throttle = freeSlots == kThrottleSlots && !throttled_ && !waitsForItself;
  command.completion.awaited |= throttle;
  if (command.completion.callback || command.completion.awaited) {
    ring_[writeIndex_] = command.completion;
    writeIndex_ = (writeIndex_ + 1) % kRingEntries;
    command.word |= kRaiseInterrupt;
  }

  const auto addressWrite = [&](std::uint32_t offset, const void* address) {
    registers.Write(offset, DmaAddress(address));
    registers.Write(offset + 4, 0);
  };
  if (command.second) addressWrite(kSecondAddress, command.second);
  addressWrite(kFirstAddress, command.first);
  registers.Write(kCommand, command.word | kStart);

  if (std::exchange(throttled_, throttle) || waitsForItself) KS_wait(throttleDone_);
  return 0;
}

int CPIODMA::isrHandler(void* driver) {
  static_cast<CPIODMA*>(driver)->CompletionsServe();
  return 1;
}

void CPIODMA::CompletionsServe() {
  const RegisterBlock registers{RegisterBaseGet()};
  registers.ReadAndClear(kInterruptStatus);
  // Without power the engine forgets its count, which then says nothing about the ring.
  const std::uint32_t submitted = writeIndex_;
  const std::uint32_t completed = registers.Read(kStatus, kCompleted);
  for (; lastCompleted_ != completed && readIndex_ != submitted;
       lastCompleted_ = (lastCompleted_ + 1) & kCompleted.Max()) {
    const Completion& completion = ring_[readIndex_];
    if (completion.callback) completion.callback(completion.context);
    if (completion.awaited) KS_ISRsignal(throttleDone_);
    readIndex_ = (readIndex_ + 1) % kRingEntries;
  }
  lastCompleted_ = completed;
}

// Packets

void CPIODMA::GeneratebackPIO(std::uint64_t, std::uint32_t words, std::uint32_t offset, bool increment, bool flag,
                              PIODMA_PacketHeader_u& header) {
  const BankOffset target = Split(offset);
  header.word = header.kIncrement.Of(increment) | header.kSecondFlag.Of(flag) |
                header.kWordOffset.Of(target.offset / 4) | header.kWordsLessOne.Of(words - 1) |
                header.kBank.Of(target.bank);
}

PIODMA_Generic_PacketHeader_u* CPIODMA::GeneratebackGenericPIO(PIODMA_Generic_PacketHeader_u* packet,
                                                               std::uint32_t options, std::uint64_t source,
                                                               std::uint64_t destination, std::uint32_t bytes) {
  const bool sourceIsRegister = options & kFromRegister, destinationIsRegister = options & kToRegister;
  using Packet = PIODMA_Generic_PacketHeader_u;
  const auto space = [](bool isRegister, std::uint64_t at) { return isRegister ? Split(at).bank : Packet::kMemory; };
  const auto address = [](bool isRegister, std::uint64_t at) -> std::uint64_t {
    return isRegister ? Split(at).offset : at & Packet::kAddressMask;
  };
  const std::uint32_t flags = Packet::kKind.Of(Packet::kGeneric) | Packet::kFirstFlag.Of((options & kFirst) != 0) |
                              Packet::kDestinationIncrements.Of((options & kIncrements) != 0) |
                              Packet::kSourceIsRegister.Of(sourceIsRegister) |
                              Packet::kDestinationIsRegister.Of(destinationIsRegister) |
                              Packet::kSourceSpace.Of(space(sourceIsRegister, source)) |
                              Packet::kDestinationSpace.Of(space(destinationIsRegister, destination));
  const std::uint64_t to = address(destinationIsRegister, destination);
  packet->low = flags | address(sourceIsRegister, source) << 24 | to << 60;
  packet->high = to >> 4 | std::uint64_t{bytes} << 32;
  return packet;
}

void CPIODMA::PacketPIOUpdateBank(std::uint32_t bank, PIODMA_PacketHeader_u& header) {
  header.word = header.kBank.With(header.word, bank != 0);
}

std::uint32_t CPIODMA::ClassicPacketsWrite(std::uint32_t* out, std::uint32_t room, const std::uint32_t* data,
                                           std::uint32_t words, std::uint32_t offset, bool increment) {
  const std::uint32_t total = words + QuotientUp(words, kClassicPacketWords);
  if (total > room) return 0;
  for (std::uint32_t done = 0; done < words; done += kClassicPacketWords) {
    const std::uint32_t chunk = std::min(words - done, kClassicPacketWords);
    PIODMA_PacketHeader_u header;
    GeneratebackPIO(0, chunk, offset + (increment ? 4 * done : 0), increment, false, header);
    *out++ = header.word;
    out = std::copy_n(data + done, chunk, out);
  }
  return total;
}

std::uint32_t CPIODMA::GenPIOOneWrite(std::uint32_t* out, std::uint32_t room, const std::uint32_t* data,
                                      std::uint32_t words, std::uint64_t processorAddress) {
  return ClassicPacketsWrite(out, room, data, words, static_cast<std::uint32_t>(processorAddress - kIspRegisterBase),
                             true);
}

std::uint32_t CPIODMA::GenPIOTableWriteMaximumSize(std::uint32_t table) {
  constexpr std::uint32_t kControlPacketWords = 2;
  FFW_ASSERT(table < kIspTables);
  const std::uint32_t entries = kIspTableMap[table].entries;
  return 4 * kIspTableMap[table].components *
         (entries + QuotientUp(entries, kClassicPacketWords) + kControlPacketWords);
}
