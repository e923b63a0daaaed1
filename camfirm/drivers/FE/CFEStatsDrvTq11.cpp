#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"

#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace StatsRegisters;

namespace {

constexpr std::uint32_t kRawDma[] = {0x780E8, 0x78130}, kOutDma[] = {0x78AE0, 0x78D40}, kGridDma[] = {0x781DC, 0x782AC};
constexpr sRegisterSetting kDefaults[] = {
    {0x4284, 3}, {0x4388, 0xC350001E}, {0x26C, 0xFDE8},     {0x4498, 0x80000300}, {0x4004, 2},
    {0x4, 2},    {0x284, 0x1E00280},   {0x483C, 0x1E00280}, {0x4840, 0x3C0050},   {0x484C, 0x10C}};

std::uint64_t BankBase(int pipe, std::uint32_t bank) {
  return IspBankAddress(bank ^ static_cast<std::uint32_t>(ChannelBank(pipe)));
}

struct SubName {
  SubName(const CObject& parent, const char* block, int pipe) { parent.NameAppend(text, block, pipe); }
  operator const char*() const { return text; }
  char text[CObject::kNameBytes];
};

}  // namespace

CFEStatsDrvTq11::CFEStatsDrvTq11(const char* name, CObject* parent, int pipe, int unit)
    : CDeviceDriver(name, parent, BankBase(pipe, 0) + kUnit[unit], BankBase(pipe, 1) + kUnit[unit]),
      pipe_(pipe),
      unit_(unit),
      rawDma_(SubName(*this, "RawDMA", pipe), this, Address(0, kRawDma[unit]), Address(1, kRawDma[unit])),
      outDma_(SubName(*this, "OutDMA", pipe), this, Address(0, kOutDma[unit]), Address(1, kOutDma[unit])),
      blc_(SubName(*this, "BLC", pipe), this, Address(0, kUnit[unit] + kBlackLevel),
           Address(1, kUnit[unit] + kBlackLevel)),
      iblc_(SubName(*this, "IBLC", pipe), this, Address(0, kUnit[unit] + kInverseBlackLevel),
            Address(1, kUnit[unit] + kInverseBlackLevel)),
      afIblc_(SubName(*this, "AFIBLC", pipe), this, Address(0, kUnit[unit] + kAfInverseBlackLevel),
              Address(1, kUnit[unit] + kAfInverseBlackLevel)),
      lsc_(SubName(*this, "LSC", pipe), this, Address(0, kUnit[unit] + kShading), Address(1, kUnit[unit] + kShading),
           Address(0, kGridDma[unit]), Address(1, kGridDma[unit])),
      pdp_(SubName(*this, "PDP", pipe), this, Address(0, kUnit[unit] + kPhasePixels),
           Address(1, kUnit[unit] + kPhasePixels)) {
  Reset();
}

int CFEStatsDrvTq11::Reset() {
  const eRegisterBankSelection selected = bankInUse_;
  for (eRegisterBankSelection bank : {REGISTER_BANK_0, REGISTER_BANK_1}) {
    RegisterBankSelect(bank);
    RegisterSettingsLoad(kDefaults, sizeof kDefaults);
    lsc_.Enable(false);
    LumaRowSumEnable(true);
    HistogramEnable(true);
    ColorHistogramEnable(true);
    rawDma_.PixelScaleOffsetConfig(0, 0, true);
  }
  RegisterBankSelect(selected);
  dumpArmed_ = true;
  return 0;
}

void CFEStatsDrvTq11::RegisterBankSelect(eRegisterBankSelection bank) {
  CDeviceDriver::RegisterBankSelect(bank);
  rawDma_.RegisterBankSelect(bank);
  outDma_.RegisterBankSelect(bank);
  for (CBankedBlockDrv* block : std::initializer_list<CBankedBlockDrv*>{&blc_, &iblc_, &afIblc_, &lsc_})
    block->RegisterBankSelect(bank);
}

void CFEStatsDrvTq11::ProcBlockReset(int pipe) {
  constexpr std::uint32_t kResets = 0x2A4300;
  const std::uint32_t bit = pipe == 1 || pipe == 2 ? 1u << 14 : 1u << 13;
  const RegisterBlock isp{kIspRegisterBase};
  const std::uint32_t word = isp.Read(kResets);
  isp.Write(kResets, word | bit);
  isp.Write(kResets, word & ~bit);
  KS_delay(0, 1);
}

void CFEStatsDrvTq11::DMAInfo() {
  rawDma_.Info();
  outDma_.Info();
  // UNBUILT: the lines on the enabled outputs
}

void CFEStatsDrvTq11::RegDump() {
  constexpr std::uint32_t kBusySources = 0x348, kBusyDestinations = 0x34C;
  if (!std::exchange(dumpArmed_, false)) return;
  const RegisterBlock isp{kIspRegisterBase};
  CLogger::Print("BusySrc 0x%x BusyDst 0x%x\n", isp.Read(kBusySources), isp.Read(kBusyDestinations));
  // UNBUILT: the frame-state registers
}

void CFEStatsDrvTq11::StatsHdrGet(_FE_3A_Stats_Tq11* header) {
  _FE_3A_Stats_Tq11& h = *header;
  h.aeawbWideMask = h.hist1On = h.aePresent = 0;
  for (std::uint32_t i = 0; i < kFEStatsAEAWBWindows; ++i) {
    sBTRect window;
    const bool on = IsAWBAEWindowEnable(i);
    if (on) AWBAEWindowGet(i, &window);
    h.aeWindowSize[i] = h.awbWindowSize[i] = sFEStatsSize::Of(window.width, window.height);
    h.aeWindowOn[i] = h.awbWindowOn[i] = on;
    if (h.aeWindowSize[i].Word()) h.aePresent = true;
    if (Unit().Read(kAeWindows.Control(i)) & kAeWide.Mask()) h.aeawbWideMask |= 1 << i;
  }
  h.awbPresent = h.aePresent;
  StatsAFHdrUpdate(header);

  const sBTRect tiles = RegionOf(Unit().Read(kTileRegion), Unit().Read(kTileRegion + 4));
  const std::uint32_t interval = Unit().Read(kTileInterval);
  h.tileRegionWidth = tiles.width;
  h.tileRegionHeight = tiles.height;
  h.tileCols = QuotientUp<std::uint32_t>(h.tileRegionWidth, PairX(interval, 12));
  h.tileRows = QuotientUp<std::uint32_t>(h.tileRegionHeight, PairY(interval, 12));
  const sBTRect sums = RegionOf(Unit().Read(kLumaSumRegion), Unit().Read(kLumaSumRegion + 4));
  h.rowSumSize = sums.height;
  h.colSumSize = sums.width;
  h.rowSumOn = Unit().Read(kLumaSumControl, FieldBit(0));
  h.colSumOn = Unit().Read(kLumaSumControl, FieldBit(1));
  h.colourHistOn = Unit().Read(kColorHistControl, FieldBit(0));
  h.hist0On = Unit().Read(kHist0.control, FieldBit(0));
  h.hist0BOn = Unit().Read(kHist0B.control, FieldBit(0));
}

void CFEStatsDrvTq11::StatsAFHdrUpdate(_FE_3A_Stats_Tq11* header) {
  _FE_3A_Stats_Tq11& h = *header;
  h.afExtAMask = h.afExtBMask = h.afExtCMask = h.afPresent = 0;
  for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i) {
    const std::uint32_t control = Unit().Read(kAfWindows.Control(i));
    sBTRect window;
    h.afWindowOn[i] = (control & kWindowOn.Mask()) != 0;
    if (h.afWindowOn[i]) AFWindowGet(i, &window);
    h.afWindowSize[i] = sFEStatsSize::Of(window.width, window.height);
    h.afWindowX[i] = window.x;
    h.afWindowY[i] = window.y;
    if (h.afWindowSize[i].Word()) h.afPresent = true;
    h.afExtAMask |= FieldBit(8).Get(control) << i;
    h.afExtBMask |= FieldBit(9).Get(control) << i;
    h.afExtCMask |= (FieldBits(10, 11).Get(control) != 0) << i;
  }
}

void CFEStatsDrvTq11::AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint32_t window) {
  std::uint32_t words[6][4];
  for (std::uint32_t group = 0; group < 6; ++group) WordsRead(kAeResults[group] + 16 * window, words[group], 4);
  std::memcpy(element, words, sizeof words);
}

void CFEStatsDrvTq11::AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint32_t window) {
  // Each run of registers fills every second word, or consecutive ones.
  static constexpr struct {
    std::uint32_t word, step, count, offset, windowBytes;
  } kRuns[] = {{0, 2, 8, 0x5000, 32},  {1, 2, 8, 0x5200, 32},  {16, 1, 1, 0x5C00, 4},  {17, 1, 1, 0x5C40, 4},
               {18, 1, 1, 0x5C80, 4},  {19, 1, 1, 0x5CC0, 4},  {20, 2, 2, 0x5D00, 8},  {21, 2, 2, 0x5D80, 8},
               {24, 2, 2, 0x5E00, 8},  {28, 2, 2, 0x5E80, 8},  {32, 2, 6, 0x5400, 32}, {33, 2, 6, 0x5600, 32},
               {44, 2, 6, 0x5800, 32}, {45, 2, 6, 0x5A00, 32}, {56, 1, 4, 0x5F00, 28}, {60, 1, 1, 0x5F14, 28},
               {61, 1, 1, 0x5F10, 28}, {62, 1, 1, 0x5F18, 28}};
  std::uint32_t words[sizeof *element / 4] = {};
  for (const auto& run : kRuns)
    for (std::uint32_t k = 0; k < run.count; ++k)
      words[run.word + k * run.step] = Unit().Read(run.offset + run.windowBytes * window + 4 * k);
  std::memcpy(element, words, sizeof words);
}

std::uint64_t CFEStatsDrvTq11::Address(std::uint32_t bank, std::uint32_t offset) const {
  return BankBase(pipe_, bank) + offset;
}
RegisterBlock CFEStatsDrvTq11::Dma() const { return {Address(bankInUse_, kDmaBlock[unit_])}; }

void CFEStatsDrvTq11::Switch(std::uint32_t offset, std::initializer_list<std::pair<int, bool>> bits) {
  std::uint32_t word = Unit().Read(offset);
  for (const auto& [bit, on] : bits) word = (word & ~(1u << bit)) | std::uint32_t{on} << bit;
  Unit().Write(offset, word);
}

void CFEStatsDrvTq11::Rectangle(std::uint32_t start, std::uint32_t end, const sBTRegion& region, std::uint32_t mask) {
  Unit().SetPair(start, 13, region.x0 & mask, region.y0 & mask);
  Unit().SetPair(end, 13, region.x1 & mask, region.y1 & mask);
}

// The data register follows the address register. Entries have 17 bits.
void CFEStatsDrvTq11::Table(std::uint32_t port, std::uint32_t address, std::uint32_t* data, std::uint32_t count,
                            bool write) {
  constexpr RegisterField kEntry = FieldBits(0, 16);
  Unit().Write(port, address);
  for (std::uint32_t i = 0; i < count; ++i) {
    if (write)
      Unit().Write(port + 4, kEntry.Of(data[i]));
    else
      data[i] = Unit().Read(port + 4, kEntry);
  }
}

void CFEStatsDrvTq11::Target(std::uint32_t output, std::uint32_t address, std::uint32_t units) {
  Dma().SetInPlace(output + kOutputAddress, FieldBits(6, 31), address);
  Dma().Write(output + kOutputSize, units);
}
