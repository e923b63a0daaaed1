#include "camfirm/drivers/FE/CSensorInterfaceTq11.h"

#include <algorithm>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CDMADrvTq11.h"
#include "camfirm/drivers/FE/TopLevelRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

namespace {

constexpr char kLogSource[] = "drivers/FE/CSensorInterfaceTq11";

struct PortBlocks {
  _eISPHWTq11DMAId input;
  _eISPHWTq11DMAId output;
  _eISPHWTq11DMAId thumbnail;
  std::uint32_t fep;
};
constexpr PortBlocks kPortBlocks[CSensorInterfaceTq11::kPorts] = {
    {kDmaRawInput0, kDmaSif0Output, kDmaSif0Thumbnail, 0x0'C000},
    {kDmaRawInput1, kDmaSif1Output, kDmaSif1Thumbnail, 0x1'0000},
    {kDmaRawInput2, kDmaSif2Output, kDmaSif2Thumbnail, 0x1'4000},
    {kDmaRawInput3, kDmaSif3Output, kDmaSif3Thumbnail, 0x1'8000},
};

// Registers of the interface. From the bandwidth on they lie one word higher after the first chip revision.
constexpr std::uint32_t kControl = 0x00;
constexpr std::uint32_t kInputSelect = 0x04;
constexpr std::uint32_t kBandwidth = 0x28;
constexpr std::uint32_t kPixelFormat = 0x2C;
constexpr std::uint32_t kFrameSize = 0x30;
std::uint32_t RevisionShift() { return ChipRevGet() != 0 ? 4 : 0; }

// Registers of the FEP block.
constexpr std::uint32_t kFepControl = 0x00;
constexpr std::uint32_t kSourceSize = 0x04;
constexpr std::uint32_t kCropStart = 0x08;
constexpr std::uint32_t kCropEnd = 0x0C;
constexpr std::uint32_t kPdmEntries = 0x10;
constexpr std::uint32_t kPdmPositions = 0x50;
constexpr std::uint32_t kPdmSizes = 0x90;
constexpr std::uint32_t kBinnedSize = 0xF8;
constexpr std::uint32_t kPixelScaleOffset = 0xFC;
constexpr std::uint32_t kThumbControl = 0x110;
constexpr std::uint32_t kThumbStart = 0x114;
constexpr std::uint32_t kThumbEnd = 0x118;
constexpr std::uint32_t kThumbFactors = 0x11C;
constexpr std::uint32_t kThumbDoubledFactors = 0x124;
constexpr std::uint32_t kPreClipFirst = 0x128;
constexpr std::uint32_t kPreClipSecond = 0x138;
constexpr std::uint32_t kPreClipRows = 0x148;

constexpr RegisterField kFepBypass = FieldBit(0);
constexpr RegisterField kFepBinning = FieldBits(2, 4);
constexpr RegisterField kFepEnabled = FieldBit(8);
constexpr RegisterField kFepPacked = FieldBit(10);
constexpr unsigned kCoordinateBits = 14;

}  // namespace

std::uint32_t CSensorInterfaceTq11::BlockOffset(std::uint64_t port) {
  return 0x8000 + static_cast<std::uint32_t>(port) * (116 + RevisionShift());
}

CSensorInterfaceTq11::CSensorInterfaceTq11(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
    : CSensorInterface(name, parent, bank0, bank1) {
  std::uint32_t port = 0;
  while (port < kPorts && bank0 % kIspBankStride != BlockOffset(port)) ++port;
  if (port == kPorts) {
    CLogger::Print("invalid sensor interface baseAddr\n");
    return;
  }
  const PortBlocks& blocks = kPortBlocks[port];
  const std::uint64_t first = kIspRegisterBase + (bank0 & kIspBankStride);
  const std::uint64_t second = kIspRegisterBase + (bank1 & kIspBankStride);
  const std::uint32_t input = DmaBlockOffset(blocks.input);
  const std::uint32_t output = DmaBlockOffset(blocks.output);
  const std::uint32_t thumbnail = DmaBlockOffset(blocks.thumbnail);
  inputDma_ = new CDMADrvTq11Src("SIFDMAIn", this, first + input, second + input);
  outputDma_ = new CDMADrvTq11Dst("SIFDMAOut", this, first + output, second + output);
  thumbnailDma_ = new CDMADrvTq11Dst("ThumbDMAOut", this, first + thumbnail, second + thumbnail);
  fep_ = first + blocks.fep;
  port_ = port;
}

RegisterBlock CSensorInterfaceTq11::Fep() const {
  FFW_ASSERT(fep_ != 0);
  return {fep_};
}

void CSensorInterfaceTq11::Enable(bool on, bool singleBank) {
  constexpr RegisterField kEnable = FieldBit(0), kSingle = FieldBit(4);
  Registers().Modify(kControl, kEnable.Mask() | kSingle.Mask(), kEnable.Of(on) | kSingle.Of(singleBank));
  Fep().Set(kFepControl, kFepEnabled, 1);
}

void CSensorInterfaceTq11::Config(std::uint16_t width, std::uint16_t height, eFEPixelFormat format) {
  Registers().SetPair(kFrameSize + RevisionShift(), kCoordinateBits, width, height);
  Registers().Set(kPixelFormat + RevisionShift(), FieldBits(8, 11), format);
}

void CSensorInterfaceTq11::ConfigFEPSrcSize(std::uint16_t width, std::uint16_t height) {
  Fep().SetPair(kSourceSize, kCoordinateBits, width, height);
}

void CSensorInterfaceTq11::Crop(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Fep().SetPair(kCropStart, kCoordinateBits, x0, y0);
  Fep().SetPair(kCropEnd, kCoordinateBits, x1, y1);
}

void CSensorInterfaceTq11::PixelScaleOffsetConfig(std::uint16_t scale, std::uint16_t offset) {
  using DmaRegisters::kPixelOffset, DmaRegisters::kPixelScale;
  Fep().Modify(kPixelScaleOffset, kPixelScale.Mask() | kPixelOffset.Mask(),
               kPixelScale.Of(scale) | kPixelOffset.Of(offset));
}

void CSensorInterfaceTq11::TimeCodeGet(std::uint32_t* low, std::uint32_t* high) {
  const RegisterBlock top{kIspRegisterBase};
  *low = top.Read(IspTopLevel::FrameTimeCode(port_));
  *high = top.Read(IspTopLevel::FrameTimeCode(port_) + 4);
}

void CSensorInterfaceTq11::BinConfig(bool on, std::uint16_t binnedWidth, std::uint16_t binnedHeight) {
  constexpr std::uint32_t kBothDirections = 3;
  Fep().Modify(kFepControl, kFepBypass.Mask() | kFepBinning.Mask(),
               on ? kFepBinning.Of(kBothDirections) : kFepBypass.Mask());
  Fep().Write(kBinnedSize, PairWord(binnedWidth, binnedHeight, kCoordinateBits));
}

void CSensorInterfaceTq11::SifDMAPacked(bool on) {
  constexpr std::uint32_t kBits = kFepBypass.Mask() | kFepPacked.Mask();
  Fep().Modify(kFepControl, kBits, on ? kBits : 0);
}

// Input 0 is a CSI-2 receiver, and the board decides which of the two.
void CSensorInterfaceTq11::InputSet(eImageSensorInterface input, std::uint64_t channel) {
  constexpr std::uint32_t kFirstCsiReceiver = 0, kSecondCsiReceiver = 2;
  std::uint32_t select = static_cast<std::uint32_t>(input);
  if (select == kFirstCsiReceiver) {
    const sConnectivity* wiring = GetConnectivityMapping(channel);
    if (wiring && wiring->MIPI == 1) select = kSecondCsiReceiver;
  }
  Registers().Write(kInputSelect, select & 3);
}

const sConnectivity* CSensorInterfaceTq11::GetConnectivityMapping(std::uint64_t channel) {
  return CSystemConfigurator::instance ? CSystemConfigurator::instance->ConnectivitiesGet(channel) : nullptr;
}

void CSensorInterfaceTq11::UpdateBandwidth(std::uint32_t first, std::uint32_t second) {
  const auto hundreds = [](std::uint32_t rate) { return rate / 100 + (rate % 100 != 0); };
  const RegisterField secondField = CEnvironment::bDiagsImage ? FieldBits(9, 14) : FieldBits(8, 14);
  Registers().Write(kBandwidth + RevisionShift(),
                    FieldBits(0, 6).Of(hundreds(first)) | secondField.Of(hundreds(second)));
}

void CSensorInterfaceTq11::ThumbConfig(bool on, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1,
                                       bool flag) {
  constexpr RegisterField kEnable = FieldBit(0), kFlag = FieldBit(1), kMode = FieldBits(8, 11);
  const RegisterBlock fep = Fep();
  fep.Set(kFepControl, kFepBypass, 0);
  fep.Modify(kThumbControl, kEnable.Mask() | kFlag.Mask() | kMode.Mask(),
             kEnable.Of(on) | kFlag.Of(flag) | kMode.Of(6));
  fep.SetPair(kThumbStart, kCoordinateBits, x0, y0);
  fep.SetPair(kThumbEnd, kCoordinateBits, x1, y1);
}

void CSensorInterfaceTq11::ThumbDownScaleSet(std::uint16_t factorX, std::uint16_t factorY) {
  Fep().SetPair(kThumbFactors, 8, factorX, factorY);
  Fep().Modify(kThumbDoubledFactors, PairMask(7) << 1, PairWord(factorX, factorY, 7) << 1);
}

void CSensorInterfaceTq11::PreClipSet(const std::uint16_t* first, const std::uint16_t* second, std::uint16_t count,
                                      std::uint32_t rows) {
  constexpr std::uint16_t kColorChannels = 4;
  constexpr RegisterField kLevel = FieldBits(0, 15);
  for (std::uint32_t i = 0; i < std::min(count, kColorChannels); ++i) {
    Fep().Set(kPreClipFirst + 4 * i, kLevel, first[i]);
    Fep().Set(kPreClipSecond + 4 * i, kLevel, second[i]);
  }
  Fep().Set(kPreClipRows, FieldBits(0, 13), rows);
}

void CSensorInterfaceTq11::PDMSetParams(const PDMParams& params) {
  constexpr std::uint32_t kEntryBits = FieldBits(0, 2).Mask() | FieldBits(4, 28).Mask();
  const RegisterBlock fep = Fep();
  const auto copy = [&](std::uint32_t offset, std::uint32_t mask, std::uint32_t value) {
    fep.Modify(offset, mask, value & mask);
  };
  for (std::uint32_t i = 0; i < PDMParams::kEntries; ++i) {
    copy(kPdmEntries + 4 * i, kEntryBits, params.entries[i]);
    copy(kPdmPositions + 4 * i, PairMask(13), params.positions[i]);
    copy(kPdmSizes + 4 * i, PairMask(11), params.sizes[i]);
  }
}
