/*
 * Brings a front-end statistics unit to its defaults, sends a camera's settings to a register
 * bank, points the DMA outputs at buffers and reads back what the unit has measured. Settings and
 * set-up tables gather in an image that ImageShow writes out for a whole frame, while DMA targets,
 * histogram memories and results go straight to or from the hardware. Those direct accesses use
 * the bank chosen last, so RegisterBankSelect has to come before them. kDefaults and
 * kDefaultTables fill both the registers and the image, so the two agree before a camera changes
 * anything.
 */
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"

#include <array>
#include <utility>

#include "camfirm/IspEngine/IspTableMap.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace StatsRegisters;

constexpr char kLogSource[] = "drivers/FE/CFEStatsDrvTq11";

namespace {

constexpr std::uint32_t kRawDma[] = {0x780E8, 0x78130}, kOutDma[] = {0x78AE0, 0x78D40}, kGridDma[] = {0x781DC, 0x782AC};
constexpr std::uint32_t kSumCounts = 0x0228;
// This one has a name because DefaultsLoad reads it back once all its writes are out.
constexpr std::uint32_t kLastDefault = 0x484C;
constexpr sRegisterSetting kDefaults[] = {
    {0x4284, 3}, {0x4388, 0xC350001E}, {0x26C, 0xFDE8},     {0x4498, 0x80000300}, {0x4004, 2},
    {0x4, 2},    {0x284, 0x1E00280},   {0x483C, 0x1E00280}, {0x4840, 0x3C0050},   {kLastDefault, 0x10C}};

constexpr std::uint32_t kAuxiliary[] = {0x781C0, 0x78290};
constexpr sRegisterSetting kAuxiliaryDefaults[] = {{0x28, 0x30402}};

// A table starts as a straight line from `first` to `last`.
struct DefaultTable {
  std::uint32_t port;
  std::uint32_t entries;
  std::uint32_t first;
  std::uint32_t last;

  // Multiplies before dividing, so the last entry is exactly `last`: with 19 entries from 0 to
  // 0xFFFF, entry 1 is 65535 / 18 = 3640 and entry 18 is 65535. A table needs at least two entries
  // and a `last` not below `first`, as the arithmetic is unsigned. With 257 entries the largest
  // product, 65535 * 256, still fits 32 bits.
  std::uint32_t operator[](std::uint32_t i) const { return first + (last - first) * i / (entries - 1); }
};
constexpr DefaultTable kDefaultTables[] = {
    {kLinearisationPort, 19, 0, 0xFFFF}, {kLocalGainPort, 257, 0x8000, 0x8000}, {kGammaPort, 257, 0, 0xFFFF}};

constexpr struct {
  std::uint32_t copy;
  std::uint32_t control;
} kControlCopies[] = {{0x234, kColorHistControl}, {0x238, kHist0.control}, {0x23C, kHist0B.control}};

constexpr struct {
  const char* block;
  std::uint32_t offset;
} kFrameStates[] = {{"SLin", 0x05C}, {"DPR", 0x1B0},  {"BLC", 0x27C},  {"AFIBLC", 0x9B0}, {"LSC", 0xA38},
                    {"SWBG", 0xAB8}, {"CSCA", 0xB50}, {"CSCB", 0xBDC}, {"IBLC", 0xC58}};

// Turns a camera's bank number into the hardware's. For a pipe whose bank 0 is the upper copy, 0
// becomes 1 and 1 becomes 0; for the others nothing changes.
std::uint32_t BankOf(int pipe, std::uint32_t bank) { return bank ^ static_cast<std::uint32_t>(ChannelBank(pipe)); }
std::uint64_t BankBase(int pipe, std::uint32_t bank) { return IspBankAddress(BankOf(pipe, bank)); }

// The base class needs the image before any member exists, hence a function that can run in the
// initialiser list. The driver's destructor deletes it.
FEStatsImage* ImageCreate(int unit) {
  FEStatsImage* image = new FEStatsImage(unit);
  FFW_ASSERT(image != nullptr);
  return image;
}

struct SubName {
  // The text lives in the temporary itself, so the pointer from the conversion is good only until
  // the constructor that receives it returns.
  SubName(const CObject& parent, const char* block, int pipe) { parent.NameAppend(text, block, pipe); }
  operator const char*() const { return text; }
  char text[CObject::kNameBytes];
};

}  // namespace

// The base comes first because SubName asks *this for its name, and pipe_ precedes the block
// drivers because Address reads it.
CFEStatsDrvTq11::CFEStatsDrvTq11(const char* name, CObject* parent, int pipe, int unit)
    : UnitSettings(ImageCreate(unit), 0, name, parent, BankBase(pipe, 0) + kUnit[unit],
                   BankBase(pipe, 1) + kUnit[unit]),
      pipe_(pipe),
      unit_(unit),
      rawDma_(SubName(*this, "RawDMA", pipe), this, Address(0, kRawDma[unit]), Address(1, kRawDma[unit])),
      outDma_(SubName(*this, "OutDMA", pipe), this, Address(0, kOutDma[unit]), Address(1, kOutDma[unit])),
      blc_(SubName(*this, "BLC", pipe), this, Address(0, kUnit[unit] + kBlackLevel),
           Address(1, kUnit[unit] + kBlackLevel), &regs_.Image()),
      iblc_(SubName(*this, "IBLC", pipe), this, Address(0, kUnit[unit] + kInverseBlackLevel),
            Address(1, kUnit[unit] + kInverseBlackLevel), &regs_.Image()),
      afIblc_(SubName(*this, "AFIBLC", pipe), this, Address(0, kUnit[unit] + kAfInverseBlackLevel),
              Address(1, kUnit[unit] + kAfInverseBlackLevel), &regs_.Image()),
      lsc_(SubName(*this, "LSC", pipe), this, Address(0, kUnit[unit] + kShading), Address(1, kUnit[unit] + kShading),
           Address(0, kGridDma[unit]), Address(1, kGridDma[unit]), &regs_.Image()),
      pdp_(SubName(*this, "PDP", pipe), this, Address(0, kUnit[unit] + kPhasePixels),
           Address(1, kUnit[unit] + kPhasePixels)) {
  // CFEStatsDrv's constructor has just cleared the pointer, so it can be set only here, after the
  // base is built.
  resumeFunc = Resume;
  const CSystemConfigurator* board = CSystemConfigurator::instance;
  // A reset has to precede the loading of the defaults, or it could undo them.
  if (board && board->RestoresTunables()) ProcBlockReset(pipe);
  for (std::uint32_t bank : {0, 1}) DefaultsLoad(BankOf(pipe, bank), unit);
  Reset();
}

// This body runs before the members are destroyed. The block drivers that were given the image's
// address must therefore not use it in their own destructors.
CFEStatsDrvTq11::~CFEStatsDrvTq11() { delete &regs_.Image(); }

void CFEStatsDrvTq11::DefaultsLoad(std::uint32_t bank, int unit) {
  const RegisterBlock block{IspBankAddress(bank) + kUnit[unit]};
  RegisterSettingsLoad(block.base, kDefaults, sizeof kDefaults);
  for (const DefaultTable& table : kDefaultTables) {
    // Selects entry 0 and turns on the automatic increment, so the repeated writes to the one data
    // register fill successive entries.
    block.Write(table.port, IspTableWindow::kIncrement.Mask());
    for (std::uint32_t i = 0; i < table.entries; ++i) block.Write(table.port + 4, table[i]);
  }
  RegisterSettingsLoad(IspBankAddress(bank) + kAuxiliary[unit], kAuxiliaryDefaults, sizeof kAuxiliaryDefaults);
  block.Read(kLastDefault);  // The writes have arrived when this returns.
  // What an earlier image put into this bank has been overwritten, so the record of it must go
  // too.
  FEStatsImage::Forget(unit, bank);
}

// The next frame of each camera then brings its image back.
void CFEStatsDrvTq11::Resume() {
  ++suspensions;
  // There is no pipe to translate for here. These are the hardware's own bank numbers, and both
  // get the same defaults.
  for (int unit : {0, 1})
    for (std::uint32_t bank : {0, 1}) DefaultsLoad(bank, unit);
}

int CFEStatsDrvTq11::Reset() {
  // Gives the image the values that DefaultsLoad writes to the registers. Settings made before a
  // Reset are replaced in the image only; the hardware sees the change at the next ImageShow.
  for (const sRegisterSetting& setting : kDefaults) regs_.Set(setting.offset, setting.value);
  for (const DefaultTable& table : kDefaultTables)
    for (std::uint32_t i = 0; i < table.entries; ++i) regs_.Image().TableWrite(table.port, 0, i, std::array{table[i]});
  lsc_.Enable(false);
  LumaRowSumEnable(true);
  HistogramEnable(true);
  ColorHistogramEnable(true);
  // The scale and offset belong to the DMA driver and go to one bank at a time, so both banks are
  // visited and the caller's choice is put back.
  const eRegisterBankSelection selected = bankInUse_;
  for (eRegisterBankSelection bank : {REGISTER_BANK_0, REGISTER_BANK_1}) {
    RegisterBankSelect(bank);
    rawDma_.PixelScaleOffsetConfig(0, 0, true);
  }
  RegisterBankSelect(selected);
  dumpArmed_ = true;
  return 0;
}

// The sub-drivers keep a bank of their own. If one were left out, a frame's set-up would be split
// between two banks.
void CFEStatsDrvTq11::RegisterBankSelect(eRegisterBankSelection bank) {
  CDeviceDriver::RegisterBankSelect(bank);
  rawDma_.RegisterBankSelect(bank);
  outDma_.RegisterBankSelect(bank);
  for (CBankedBlockDrv* block : std::initializer_list<CBankedBlockDrv*>{&blc_, &iblc_, &afIblc_, &lsc_})
    block->RegisterBankSelect(bank);
}

// The DMA block has copies of the histograms' control words.
void CFEStatsDrvTq11::ImageShow() {
  regs_.Image().Show(BankOf(pipe_, bankInUse_));
  // Taken from the image after it is shown, so the copies match the control words the unit now
  // has. A histogram switched on in the image reaches the DMA block only through this loop.
  for (const auto& [copy, control] : kControlCopies) Dma().Write(copy, regs_.Get(control));
}

void CFEStatsDrvTq11::ProcBlockReset(int pipe) {
  constexpr std::uint32_t kResets = 0x2A4300;
  // Pipes 1 and 2 share bit 14 (0x4000) and the others share bit 13 (0x2000), so a reset also hits
  // whatever else runs on the same bit.
  const std::uint32_t bit = pipe == 1 || pipe == 2 ? 1u << 14 : 1u << 13;
  const RegisterBlock isp{kIspRegisterBase};
  const std::uint32_t word = isp.Read(kResets);
  // Raises the bit and drops it again, keeping the word's other bits as they were read.
  isp.Write(kResets, word | bit);
  isp.Write(kResets, word & ~bit);
  KS_delay(0, 1);
  for (std::uint32_t bank : {0, 1}) FEStatsImage::Forget(unit_, bank);
}

void CFEStatsDrvTq11::DMAInfo() {
  rawDma_.Info();
  outDma_.Info();
  // Asks the hardware and not the image, as the DMA enables are never in the image. The block is
  // looked up once, for the bank selected now.
  const auto isOn = [dma = Dma()](std::uint32_t output) { return dma.Read(output, kEnable) != 0; };
  if (isOn(kTileOutput)) {
    const auto [columns, rows] = TilesGet();
    CLogger::Print(" TilesX: (#%04d), TilesY: (#%04d) \n", columns, rows);
  }
  if (isOn(kThumbnailOutput)) CLogger::Print(" Thumbnail enabled. \n");
  if (isOn(kLocalHistOutput)) CLogger::Print(" LocalHist enabled. \n");
  if (isOn(kFixedPatternOutput)) CLogger::Print(" FPNS enabled. \n");
}

void CFEStatsDrvTq11::RegDump() {
  constexpr std::uint32_t kBusySources = 0x348, kBusyDestinations = 0x34C;
  // Prints once, then stays silent until Reset arms it again, so repeated errors do not flood the
  // log.
  if (!std::exchange(dumpArmed_, false)) return;
  const RegisterBlock isp{kIspRegisterBase};
  CLogger::Print("BusySrc 0x%x BusyDst 0x%x\n", isp.Read(kBusySources), isp.Read(kBusyDestinations));
  CLogger::Print("RegDump Stats %p pipe %d total %zu\n", reinterpret_cast<void*>(registerBase_), unit_,
                 std::size(kUnit) * std::size(kFrameStates));
  for (int unit : {0, 1}) {
    for (const auto& state : kFrameStates) {
      // Both units are listed, whichever one this driver has. The offset counts from the start of
      // the selected bank.
      const unsigned long long offset = kUnit[unit] + state.offset, address = Address(bankInUse_, offset);
      CLogger::Print("[ 0x%llx: aisp_IspStatsPipe%s%d_FrmState - %llx : %x]\n", address, state.block, unit, offset,
                     HwRead32(address));
    }
  }
}

// Tables

// Those of the set-up are in the image.
void CFEStatsDrvTq11::Table(std::uint32_t port, std::uint32_t component, std::uint32_t start, std::uint32_t* data,
                            std::uint32_t count, bool write) {
  // A read returns what was last put into the image, not what the hardware holds, and a write
  // waits for ImageShow.
  if (write)
    regs_.Image().TableWrite(port, component, start, {data, count});
  else
    regs_.Image().TableRead(port, component, start, {data, count});
}

void CFEStatsDrvTq11::SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t start,
                                    std::uint32_t count, bool write) {
  // Component 0 addresses all channels together, so single channels are shifted up by one: channel
  // 0 is component 1 and channel 3 is component 4.
  Table(kLinearisationPort, channel == FE_STATS_ALL_CHANNELS ? 0 : channel + 1, start, data, count, write);
}

void CFEStatsDrvTq11::AFLutMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) {
  Table(kAfLutPort, 0, start, data, count, write);
}

void CFEStatsDrvTq11::SetCSCGamma(const std::uint16_t* table, std::uint16_t count) {
  // With the bypass on, the table would have no effect.
  regs_.Set(kGammaControl, kBypass, 0);
  for (std::uint32_t i = 0; i < count; ++i)
    regs_.Image().TableWrite(kGammaPort, 0, i, std::array{std::uint32_t{table[i]}});
}

void CFEStatsDrvTq11::ColorHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) {
  constexpr unsigned kBinBits = 25;
  // Only the low 12 bits of the start are used, so 0x1005 means bin 5 and no stray bit gets into
  // the address word.
  ResultTable(kColorHistPort, start & 0xFFF, data, count, write, kBinBits);
}

void CFEStatsDrvTq11::ComponentHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count,
                                             bool write) {
  constexpr unsigned kBinBits = 20;
  ResultTable(kHistogramPort, start & 0x3FF, data, count, write, kBinBits);
}

// What the hardware has counted. The data register follows the address register.
void CFEStatsDrvTq11::ResultTable(std::uint32_t port, std::uint32_t start, std::uint32_t* data, std::uint32_t count,
                                  bool write, unsigned entryBits) {
  const RegisterField entry = FieldBits(0, entryBits - 1);
  const RegisterBlock results{registerBase_};
  // Each access to the data register moves the address on, so nothing else may use this port until
  // the loop ends. A count of 0 just sets the address.
  results.Write(port, IspTableWindow::kIncrement.Mask() | start);
  for (std::uint32_t i = 0; i < count; ++i) {
    if (write)
      results.Write(port + 4, entry.Of(data[i]));
    else
      data[i] = results.Read(port + 4, entry);
  }
}

void CFEStatsDrvTq11::AFbayerYBPThdSet(std::uint16_t filter, std::uint32_t threshold) {
  constexpr std::uint32_t kBandPassThresholds = 0x46D4;
  // Filter 0 is at 0x46D4 and filter 1 at 0x46D8; other filters are ignored.
  if (filter < 2) regs_.Set(kBandPassThresholds + 4 * filter, threshold);
}

// Results

void CFEStatsDrvTq11::AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint32_t window) {
  ResultsCopy(Results(), window, *element);
}

void CFEStatsDrvTq11::AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint32_t window) {
  *element = {};
  // The element was cleared first, so a member that the copy does not fill reads as zero.
  ResultsCopy(Results(), window, *element, 2);
}

void CFEStatsDrvTq11::AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Tq10* element, std::uint32_t window) {
  ResultsCopy(Results(), window, *element, 1);
}

std::uint32_t CFEStatsDrvTq11::DefectivePixelsGet(eFEStatsChannel channel) {
  return Results()(kDefectCounts + 4 * channel);
}

// Transfers

std::uint64_t CFEStatsDrvTq11::Address(std::uint32_t bank, std::uint32_t offset) const {
  return BankBase(pipe_, bank) + offset;
}
// Worked out at each call, so it follows a change of bank.
RegisterBlock CFEStatsDrvTq11::Dma() const { return {Address(bankInUse_, kDmaBlock[unit_])}; }

void CFEStatsDrvTq11::Target(std::uint32_t output, std::uint32_t address, std::uint32_t units) {
  // The field starts at bit 6, so a buffer has to begin at a multiple of 64 bytes.
  Dma().SetInPlace(output + kOutputAddress, FieldBits(6, 31), address);
  Dma().Write(output + kOutputSize, units);
}

void CFEStatsDrvTq11::StatsDMATransfer(void* misc, void* tiles, std::uint32_t miscBytes, std::uint32_t tileBytes,
                                       std::uint32_t rows, std::uint32_t columns) {
  // Sizes are in 32-bit words here: 4096 bytes become 1024. A remainder of up to three bytes is
  // dropped.
  Target(kMiscOutput, DmaAddress(misc), miscBytes / 4);
  Target(kTileOutput, DmaAddress(tiles), tileBytes / 4);
  Dma().SetPair(kSumCounts, 13, rows / 4, columns / 4);
}

void CFEStatsDrvTq11::ThumbnailDMATransfer(void* address, std::uint32_t bytes) {
  // A null address switches the output off. This output counts in 16-bit units, hence the division
  // by 2 below.
  Dma().Set(kThumbnailOutput, FieldBit(0), address != nullptr);
  Target(kThumbnailOutput, DmaAddress(address), bytes / 2);
}

void CFEStatsDrvTq11::LocalHistogramDMATransfer(void* address, std::uint32_t bytes) {
  Dma().Set(kLocalHistOutput, FieldBit(0), address != nullptr);
  Target(kLocalHistOutput, DmaAddress(address), bytes / 2);
}

void CFEStatsDrvTq11::AFTileDMATransfer(std::uint32_t address, std::uint32_t bytes) {
  Target(kAFTileOutput, address, bytes / 4);
}

void CFEStatsDrvTq11::AFTileDMAOutputEnable(bool on) { Dma().Set(kAFTileOutput, FieldBit(0), on); }

void CFEStatsDrvTq11::TileMiscStatDMAOutputEnable(bool on) {
  Dma().Set(kTileOutput, FieldBit(0), on);
  Dma().Set(kMiscOutput, FieldBit(0), on);
}
