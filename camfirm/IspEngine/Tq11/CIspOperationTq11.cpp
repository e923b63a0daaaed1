#include "camfirm/IspEngine/Tq11/CIspOperationTq11.h"

#include <algorithm>
#include <cstring>

#include "camfirm/IspEngine/IspTableMap.h"
#include "camfirm/IspEngine/Tq11/CIspOperationRuntimeResourceTq11.h"
#include "camfirm/IspEngine/driver/CPIODMA.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMATq11.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {
constexpr char kLogSource[] = "IspEngine/Tq11/CIspOperationTq11";
using Packet = PIODMA_Generic_PacketHeader_u;
}  // namespace

CIspOperationTq11::CIspOperationTq11(const char* name, CObject* parent, eKind kind, void* pioMemory)
    : CIspHWRegConfigTq11(name, parent, 0, /*isBank=*/false, /*noRegisterMemory=*/true),
      kind_(kind),
      program_(static_cast<std::uint32_t*>(pioMemory)) {}

std::uint32_t CIspOperationTq11::PIOSizeReport(std::uint32_t programBytes, std::uint32_t* program,
                                               std::uint32_t* tail) {
  if (program) *program = programBytes;
  if (tail) *tail = kTailBytes;
  return programBytes + kTailBytes;
}

void CIspOperationTq11::ProgramBegin(const Identity& identity, std::uint32_t packetRoom) {
  source_ = identity.source;
  sectionList_ = {identity.section};
  PipeSelSet(identity.pipeSel, identity.pipeSelValue);
  packets_ = 0;
  programWords_ = packetRoom * CPIODMA::kGenericPacketWords;
}

CIspOperationTq11::Block CIspOperationTq11::PacketAdd(std::uint32_t offset, std::uint32_t bytes, ePacketKind kind) {
  const std::span words(program_ + programWords_, bytes / sizeof *program_);
  std::ranges::fill(words, 0);
  programWords_ += words.size();
  CPIODMA::GeneratebackGenericPIO(
      reinterpret_cast<Packet*>(program_) + packets_++,
      CPIODMA::kFirst | CPIODMA::kToRegister | (kind ? CPIODMA::kIncrements : CPIODMA::kSameAddress),
      static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(words.data())), offset, bytes);
  return {offset, words};
}

std::span<std::uint32_t> CIspOperationTq11::TableAdd(std::uint32_t window, std::uint32_t bytes) {
  PacketAdd(window, sizeof *program_).words[0] = IspTableWindow::kIncrement.Mask();
  return PacketAdd(window + 4, bytes, kIntoOneRegister).words;
}

// The program is kept for bank 0 between runs.
void CIspOperationTq11::WriteRegisterFromPIO(std::uint32_t bank) {
  FFW_ASSERT(bank < kIspBanks);
  lastBank_ = bank;
  ++bankRuns_[bank];
  PacketsBankSet(bank);
  ffwCacheFlush(program_, programWords_ * sizeof *program_);
  Bank(bank).WriteRegisterFromPIOPackets(program_, packets_ * CPIODMA::kGenericPacketWords);
  for (const std::uint8_t section : sectionList_) Bank(bank).SectionForget(section);
  PacketsBankSet(0);
}

void CIspOperationTq11::PacketsBankSet(std::uint32_t bank) {
  for (std::uint32_t i = 0; i < packets_; ++i) {
    std::uint32_t& flags = program_[i * CPIODMA::kGenericPacketWords];
    flags = Packet::kDestinationSpace.With(flags, bank);
  }
}

void CIspOperationTq11::DmasDisable(CISPLogicalDMAManagerTq11& manager) const {
  manager.DisableAllDMABySource(source_);
  for (const std::uint8_t section : sectionList_) manager.DisableAllDMABySection(section);
}

void CIspOperationTq11::DmaFill(CISPLogicalDMATq11& dma, const _sBufferInfo& buffer, eDMAPixelFormat format) {
  dma.address = buffer.address;
  dma.width = static_cast<std::uint16_t>(buffer.width);
  dma.height = static_cast<std::uint16_t>(buffer.height);
  dma.stride = static_cast<std::uint16_t>(buffer.stride);
  dma.format = format;
  dma.pack = FE_UNPACKED;
  dma.offsetX = dma.offsetY = 0;
  dma.EnableSet(true);
}

int CIspOperationTq11::DmaFillUnaligned(CISPLogicalDMATq11& dma, const _sBufferInfo& buffer,
                                        std::optional<eDMAPixelFormat> format) const {
  constexpr std::uint32_t kLineBytes = 64;
  const std::uint32_t pixelSize = format == DMA_RAW8 ? 1 : 2;
  const std::uint32_t leftOver = buffer.address % kLineBytes;
  if (!format || leftOver % pixelSize) {
    FFW_ERROR("%s: no DMA for format %u at %#llx", Name(), buffer.format,
              static_cast<unsigned long long>(buffer.address));
    return kFailed;
  }
  DmaFill(dma, buffer, *format);
  dma.address -= leftOver;
  dma.offsetX = leftOver / pixelSize;
  return 0;
}

eDMAPixelFormat CIspOperationTq11::RawFormat(std::uint32_t format) {
  constexpr eDMAPixelFormat kFromFormat4[] = {DMA_RAW16, DMA_RAW14, DMA_RAW12, DMA_RAW10};
  return format - 4 < std::size(kFromFormat4) ? kFromFormat4[format - 4] : DMA_RAW8;
}

void* CIspOperationTq11::ResultOf(const void* context) {
  return context ? reinterpret_cast<void*>(static_cast<const sCIspBuffer*>(context)->address) : nullptr;
}

std::uint32_t CIspOperationTq11::BankRead(std::uint32_t bank, std::uint32_t offset) {
  CIspHWRegConfig* const pHw = bank < kIspBanks ? pHWBank[bank] : nullptr;
  FFW_ASSERT(NULL != pHw);
  std::uint32_t value = 0;
  pHw->ReadRegValue(offset, value);
  return value;
}

bool CIspOperationTq11::IsOverdue() {
  if (!overdueOn_) return false;
  const int waited = overdueOn_->Wait(0, 1);
  if (waited == 0 || waited == overdueOn_->kAborted) overdueOn_ = nullptr;
  return overdueOn_ != nullptr;
}

int CIspOperationTq11::RunWithTimeout(CIspOperationRuntimeResourceTq11& resource, const sCIspBuffer* result,
                                      std::uint32_t column, const char* title, const char* logSource) {
  constexpr int kTimeoutTicks = 100;
  constexpr struct {
    const char* name;
    std::uint32_t offset;
  } kEngineState[] = {{"BusySrc", 0x348}, {"BusyDst", 0x34c}, {"srcDoneIrqEn", 0x84}, {"srcDoneIrq", 0x88}};

  result_ = result ? *result : sCIspBuffer{};
  if (resource.Start(this, 0, &result_, column) != 0) return kFailed;
  const int waited = resource.Wait(0, kTimeoutTicks);
  if (waited == 0 || waited == resource.kAborted) return waited;

  result_ = {};
  overdueOn_ = &resource;
  CLogger::Error("ERR: ", logSource, __LINE__, "%s timeout after 100ms %d", title, waited);
  CLogger::Error("ERR: ", logSource, __LINE__, "%s lastbank %d bankCount (%d %d)", title, lastBank_, bankRuns_[0],
                 bankRuns_[1]);
  for (const auto& state : kEngineState)
    CLogger::Error("ERR: ", logSource, __LINE__, "%s %s %d", title, state.name, BankRead(0, state.offset));
  return kFailed;
}
