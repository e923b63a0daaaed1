#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/PIODMARegisters.h"
#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

// One of the two engines that move words between shared memory and the ISP's registers. Any task may submit commands.
//
// A submission returns 0, or kFailed when the engine has no free command slot; then nothing has happened and nobody is
// called back. When the slots run low, every second submission waits for the one before it.
class CPIODMA : public CDeviceDriver {
 public:
  using Callback = void (*)(void* context);  // in interrupt context

  static constexpr std::uint32_t kGenericPacketWords = sizeof(PIODMA_Generic_PacketHeader_u) / 4;
  static constexpr std::uint32_t kClassicPacketWords = 4096;  // of data, at most

  CPIODMA(const char* name, CObject* parent, std::uint64_t registers);
  ~CPIODMA() override;

  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }
  virtual void Init(bool reinitialise);  // again after the ISP was without power

  // Executes classic or generic packets.
  int UpdatePIO(const void* packets, std::uint32_t words, void* context, Callback callback, bool cleanCache);
  // Executes a generic packet in reverse, from its register to its memory.
  int ReadbackPIO(const void* packets, std::uint32_t words, void* readback, std::uint32_t readbackWords, void* context,
                  Callback callback, bool cleanPackets, bool invalidateReadback);
  // Copies fewer than 2^20 words; a longer copy fails.
  int Memcpy(const void* source, void* destination, std::uint32_t words, void* context, Callback callback,
             bool cleanSource, bool invalidateDestination, bool wait);

  // Packet builders. Register offsets count from bank 0, so that those of bank 1 start at 0x100000. A classic header
  // has room for the first 256 KB of a bank only.
  static void GeneratebackPIO(std::uint64_t unusedBase, std::uint32_t words, std::uint32_t offset, bool increment,
                              bool flag, PIODMA_PacketHeader_u& header);
  enum ePacketOption : std::uint32_t {
    kSameAddress = 0,  // every word goes to the same address
    kFirst = 1 << 0,
    kIncrements = 1 << 1,    // every word goes to the next address
    kFromRegister = 1 << 2,  // and otherwise from memory
    kToRegister = 1 << 3,
  };
  static PIODMA_Generic_PacketHeader_u* GeneratebackGenericPIO(PIODMA_Generic_PacketHeader_u* packet,
                                                               std::uint32_t options, std::uint64_t source,
                                                               std::uint64_t destination, std::uint32_t bytes);
  static void PacketPIOUpdateBank(std::uint32_t bank, PIODMA_PacketHeader_u& header);
  // These write as many classic packets as the data needs and return the words written: 0 if `room` words are too few.
  static std::uint32_t ClassicPacketsWrite(std::uint32_t* out, std::uint32_t room, const std::uint32_t* data,
                                           std::uint32_t words, std::uint32_t offset, bool increment);
  static std::uint32_t GenPIOOneWrite(std::uint32_t* out, std::uint32_t room, const std::uint32_t* data,
                                      std::uint32_t words, std::uint64_t processorAddress);
  // This generation builds no table packets here.
  static std::uint32_t GenPIOOneCompOfTableWrite(std::uint32_t* /*out*/, std::uint32_t /*room*/,
                                                 const std::uint32_t* /*data*/, std::uint32_t /*words*/,
                                                 std::uint32_t /*component*/, std::uint32_t /*table*/) {
    return 0;
  }
  static std::uint32_t GenPIOTableWriteMaximumSize(std::uint32_t table);  // bytes

  static int isrHandler(void* driver);

  inline static constinit CPIODMA* pInstance = nullptr;  // the first engine
  inline static constinit CPIODMA* pInstance2 = nullptr;

 private:
  static constexpr std::uint32_t kRingEntries = 128;

  struct Completion {
    Callback callback;
    void* context;
    bool awaited;  // a submitter waits for it on throttleDone_
  };
  struct Command {
    std::uint32_t word;
    const void* first;
    const void* second;
    Completion completion;
  };

  int Submit(Command command);
  void CompletionsServe();
  int Interrupt() const { return PIODMARegisters::Interrupt(isSecond_); }
  CPIODMA*& InstanceSlot() const { return isSecond_ ? pInstance2 : pInstance; }

  const bool isSecond_;
  int interruptHandle_ = 0;
  Completion ring_[kRingEntries] = {};  // of the commands that raise an interrupt
  std::uint32_t readIndex_ = 0;
  std::uint32_t writeIndex_ = 0;
  std::uint32_t lastCompleted_ = 0;
  bool throttled_ = false;  // the latest submission
  CPooledLock lock_;
  CPooledSemaphore throttleDone_;
};
