#pragma once

#include <optional>
#include <span>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

class CISPLogicalDMAManagerTq11;
class CISPLogicalDMATq11;
class CIspOperationRuntimeResourceTq11;

// One plane that an operation reads or writes, or the place for its results.
struct sCIspBuffer {
  std::uint64_t address = 0;
  std::uint32_t planes = 1;
  std::uint32_t width = 0;  // pixels
  std::uint32_t height = 0;
  std::uint32_t stride = 0;  // bytes
  std::uint16_t format = 0;
  std::uint16_t slot = 0;  // of the resize-and-key operation
};
static_assert(sizeof(sCIspBuffer) == 32);

// Runs one processing block outside the frame pipeline. An operation has no registers of its own: it compiles its
// configuration into a PIO program, which the engine replays into a bank for every run. The program is a few packet
// headers and the register values that they copy; it lies in shared memory that the operation's creator provides.
//
// An operation has no lock. From the start of a run to its completion the program belongs to the engine.
class CIspOperationTq11 : public CIspHWRegConfigTq11 {
 public:
  enum eKind : std::uint32_t { kPlain = 0, kVisionPipe = 6, kResizeAndKey = 7 };

  struct _sBufferInfo {
    static _sBufferInfo From(const sCIspBuffer& buffer) {
      return {buffer.stride, buffer.address, buffer.format, buffer.width, buffer.height, true};
    }

    std::uint32_t stride = 0;
    std::uint64_t address = 0;
    std::uint32_t format = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    bool valid = false;
  };

  eKind Kind() const { return kind_; }
  eDataSource Source() const { return source_; }
  const SectionList& Sections() const { return sectionList_; }

  // Called in the server's task when the operation has its sections in that bank.
  virtual void WriteRegisterFromPIO(std::uint32_t bank);

  // There are no registers or tables for these to work on.
  std::uint64_t GetTableBaseAddress(std::uint32_t) override { return 0; }
  void CopySectionFrom(CIspHWRegConfig*, std::uint32_t, std::uint32_t) override {}
  void CopyTableFrom(CIspHWRegConfig*, std::uint32_t, std::uint32_t) override {}
  int AccessTable(std::uint32_t, std::uint32_t*, std::uint32_t, std::uint32_t, std::uint32_t, bool) override {
    return 0;
  }
  int AccessTable(std::uint32_t, std::uint16_t*, std::uint32_t, std::uint32_t, std::uint32_t, bool) override {
    return 0;
  }
  int AccessTable(std::uint32_t, std::uint8_t*, std::uint32_t, std::uint32_t, std::uint32_t, bool) override {
    return 0;
  }
  void WriteRegValue(std::uint32_t, std::uint32_t) override {}
  void ReadRegValue(std::uint32_t, std::uint32_t&) override {}
  void UpdatePartVer(std::uint32_t) override {}
  void LoadRegisterSettings(const std::uint32_t*, std::uint32_t) override {}
  void ResetSection(std::uint32_t) override {}
  void ResetTableCfg(std::uint32_t) override {}
  void DumpSectionRegister(std::uint32_t) override {}
  void DumpTableRegister(std::uint32_t) override {}
  void DumpConfig(CBundle*) override {}
  bool CmpTableFrom(CIspHWRegConfig*, std::uint32_t) override { return false; }
  bool CmpSegmentFrom(CIspHWRegConfig*, std::uint32_t) override { return false; }
  bool CmpSectionFrom(CIspHWRegConfig*, std::uint32_t, bool) override { return false; }

 protected:
  static constexpr std::uint32_t kTailBytes = 256;  // behind every program

  // What the engine knows a block by.
  struct Identity {
    eDataSource source;
    std::uint8_t section;
    std::uint32_t pipeSel;
    std::uint32_t pipeSelValue;
  };

  // The values of consecutive registers in the program, by their offsets in a bank.
  struct Block {
    std::uint32_t& operator[](std::uint32_t offset) const { return words[(offset - first) / 4]; }

    std::uint32_t first;
    std::span<std::uint32_t> words;
  };

  CIspOperationTq11(const char* name, CObject* parent, eKind kind = kPlain, void* pioMemory = nullptr);

  static std::uint32_t PIOSizeReport(std::uint32_t programBytes, std::uint32_t* program, std::uint32_t* tail);
  static constexpr std::uint32_t Pair(std::uint32_t low, std::uint32_t lowBits, std::uint32_t high,
                                      std::uint32_t highBits) {
    return Bits(low, 0, lowBits) | Bits(high, 0, highBits) << 16;
  }
  static constexpr std::uint32_t Bits(std::uint32_t word, std::uint32_t first, std::uint32_t count) {
    return word >> first & ((1u << count) - 1);
  }

  // Begins a new program with room for so many packets. Each packet adds a block of zeros behind the previous one.
  void ProgramBegin(const Identity& identity, std::uint32_t packetRoom);
  enum ePacketKind : bool { kIntoOneRegister, kIntoConsecutiveRegisters };
  Block PacketAdd(std::uint32_t offset, std::uint32_t bytes, ePacketKind kind = kIntoConsecutiveRegisters);
  // Adds the two packets that write a table through its window, from the first entry on. Returns the entries.
  std::span<std::uint32_t> TableAdd(std::uint32_t window, std::uint32_t bytes);

  void DmasDisable(CISPLogicalDMAManagerTq11& manager) const;
  static void DmaFill(CISPLogicalDMATq11& dma, const _sBufferInfo& buffer, eDMAPixelFormat format);
  // As DmaFill, for ports that start within a 64-byte line. kFailed without a format, or if no pixel begins at the
  // address.
  int DmaFillUnaligned(CISPLogicalDMATq11& dma, const _sBufferInfo& buffer,
                       std::optional<eDMAPixelFormat> format) const;
  // For buffer formats from 4 on: 16, 14, 12 and 10 bits, and from 8 on bytes.
  static eDMAPixelFormat RawFormat(std::uint32_t format);

  // Where ReadAllResultFromHW puts its record; null when nobody wants one.
  static void* ResultOf(const void* context);
  static std::uint32_t BankRead(std::uint32_t bank, std::uint32_t offset);

  // Starts the run and waits for 100 ms at most. After that it logs the engine's state under `title`, and returns
  // kFailed; the run's results are then dropped.
  int RunWithTimeout(CIspOperationRuntimeResourceTq11& resource, const sCIspBuffer* result, std::uint32_t column,
                     const char* title, const char* logSource);
  // True until a run that timed out has completed after all. The program and the DMAs must not change before that.
  bool IsOverdue();

  eDataSource source_ = eDataSource::None;
  SectionList sectionList_;

 private:
  void PacketsBankSet(std::uint32_t bank);

  const eKind kind_;
  std::uint32_t* const program_;
  std::uint32_t packets_ = 0;
  std::uint32_t programWords_ = 0;
  std::uint32_t lastBank_ = 0;
  std::uint32_t bankRuns_[kIspBanks] = {};
  sCIspBuffer result_;
  CIspOperationRuntimeResourceTq11* overdueOn_ = nullptr;
};
