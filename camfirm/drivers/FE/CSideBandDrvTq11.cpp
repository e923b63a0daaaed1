#include "camfirm/drivers/FE/CSideBandDrvTq11.h"

#include "camfirm/IspEngine/IspDmaMap.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/TopLevelRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr std::uint32_t kInputBlock = 0x1'81BC;
constexpr std::uint32_t kOutputBlock = 0x1'8158;
constexpr std::uint32_t kUnitStride = 0xA0;
constexpr _eISPHWTq11DMAId kOutputDmas[kSideBandUnits] = {kDmaSideBand0, kDmaSideBand1, kDmaSideBand2, kDmaSideBand3};

constexpr std::uint32_t kControl = 0x00;

// Input units.
constexpr RegisterField kInputStart = FieldBit(0);
constexpr std::uint32_t kSelections = 0x04;  // one word for each slot
constexpr RegisterField kSelectionEnable = FieldBit(0);
constexpr RegisterField kSelectionValid = FieldBit(2);
constexpr RegisterField kSelectionDestination = FieldBits(3, 4);
constexpr RegisterField kSelectionStream = FieldBits(5, 12);
constexpr RegisterField kArmedOutputs = FieldBits(4, 7);  // in the go word

// Output units.
constexpr std::uint32_t kQChainLow = 0x04;
constexpr std::uint32_t kQChainHigh = 0x08;
constexpr std::uint32_t kQChainLevel = 0x0C;
constexpr std::uint32_t kBandwidth = 0x28;
constexpr std::uint32_t kStreamSize = 0x30;

void SourceEnable(eAispInterruptSource source, bool on) {
  CConfigDrv& top = *CConfigDrv::Instance();
  on ? top.Unmask(source) : top.Mask(source);
}

}  // namespace

CSideBandInDrvTq11::CSideBandInDrvTq11(const char* name, CObject* parent, std::uint64_t unit)
    : CSideBandInDrv(name, parent, unit) {
  if (unit < kSideBandUnits) {
    control_ = {kIspRegisterBase + kInputBlock + kUnitStride * unit};
    go_ = {kIspRegisterBase + IspTopLevel::SideBandGo(static_cast<std::uint32_t>(unit))};
  }
  CLogger::Print("CSideBandInDrvTq11 %s: %p %p\n", Name(), reinterpret_cast<void*>(control_.base),
                 reinterpret_cast<void*>(go_.base));
}

int CSideBandInDrvTq11::Reset() {
  control_.Set(kControl, kInputStart, 1);
  return 0;
}

void CSideBandInDrvTq11::StreamIDSelect(bool enable, std::uint8_t slot, std::uint8_t id,
                                        eSBDataDestination destination) {
  control_.Modify(kSelections + 4 * slot,
                  kSelectionEnable.Mask() | kSelectionDestination.Mask() | kSelectionStream.Mask(),
                  kSelectionEnable.Of(enable && destination != eSBDataDestination::None) | kSelectionValid.Mask() |
                      kSelectionDestination.Of(static_cast<std::uint32_t>(destination)) | kSelectionStream.Of(id));
}

void CSideBandInDrvTq11::Destination(eSBDataDestination destination) {
  const auto output = static_cast<std::uint32_t>(destination);
  go_.Modify(0, IspTopLevel::kGo.Mask() | (destination == eSBDataDestination::None ? kArmedOutputs.Mask() : 0),
             output < kSideBandUnits ? kArmedOutputs.Of(1u << output) : 0);
}

void CSideBandInDrvTq11::Go() { go_.Set(0, IspTopLevel::kGo, 1); }

void CSideBandInDrvTq11::Enable(bool on) {
  control_.Set(kControl, kInputStart, 1);
  SourceEnable(SideBandInInterrupt(static_cast<std::uint32_t>(unit_)), on);
}

CSideBandOutDrvTq11::CSideBandOutDrvTq11(const char* name, CObject* parent, eSBDataDestination destination)
    : CSideBandOutDrv(name, parent, destination) {
  const auto unit = static_cast<std::uint32_t>(destination);
  if (unit >= kSideBandUnits) return;
  control_ = {kIspRegisterBase + kOutputBlock + kUnitStride * unit};
  dma_ = {kIspRegisterBase + DmaBlockOffset(kOutputDmas[unit])};
}

int CSideBandOutDrvTq11::Reset() {
  control_.Set(kControl, FieldBit(9), 0);
  return 0;
}

void CSideBandOutDrvTq11::StreamSize(std::uint64_t bytes) {
  control_.Set(kStreamSize, FieldBits(0, 23), static_cast<std::uint32_t>(bytes / 16));
}

void CSideBandOutDrvTq11::QChainSet(std::uint32_t queue) {
  const std::uint64_t chain = queue < 64 ? std::uint64_t{1} << queue : 0;
  control_.Modify(kQChainLow, ~0u, static_cast<std::uint32_t>(chain));
  control_.Modify(kQChainHigh, ~0u, static_cast<std::uint32_t>(chain >> 32));
  control_.Set(kQChainLevel, FieldBits(0, 10), 0x400);
}

void CSideBandOutDrvTq11::UpdateBandwidth(std::uint32_t first, std::uint32_t second) {
  constexpr RegisterField kFirst = FieldBits(0, 6), kSecond = FieldBits(8, 14);
  control_.Modify(kBandwidth, kFirst.Mask() | kSecond.Mask(), kFirst.Of(first) | kSecond.Of(second));
}

void CSideBandOutDrvTq11::OutputDMAConfig(const void* address, std::uint32_t bytes) {
  dma_.SetInPlace(DmaRegisters::kLinearAddress, DmaRegisters::kAddressBits, DmaAddress(address));
  dma_.Set(DmaRegisters::kLinearLength, DmaRegisters::kLinearLengthBits, bytes / 8);
}

void CSideBandOutDrvTq11::OutputDMAEnable(bool on) { dma_.Set(DmaRegisters::kEnable, DmaRegisters::kEnableBit, on); }

void CSideBandOutDrvTq11::Enable(bool on) {
  SourceEnable(SideBandOutInterrupt(static_cast<std::uint32_t>(destination_)), on);
}
