/*
 * Brings a statistics unit to a known state, loads its lookup tables and fetches tables and window
 * results. Settings are written through `regs_` into the image given at construction, while
 * histograms and window results are read from `readImage_`, the image of a finished job. The
 * constructor creates the drivers of the sub-blocks at fixed offsets from the unit's base and then
 * resets the unit. Tables are addressed by number instead of by register, so the unit's base also
 * decides which table numbers it uses.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPFEStatsDrvTq11.h"

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPGOCDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLSCDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPPDPDrvTq11.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/drivers/FE/SubBlockRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace StatsRegisters;

namespace {

constexpr char kLogSource[] = "IspEngine/driver/Tq11/CISPFEStatsDrvTq11";

constexpr std::uint32_t kFrontLast = 0xCD0, kBackLast = kLocalAfter + 8;
// Registers that must not stay at 0 after clearing. The clip values hold until AFHorzClipThresSet,
// AFCamYFiltClipThresSet and AFBayerYFiltClipThresSet replace them.
constexpr BlockRegisters::Setting kDefaults[] = {{kFirstPixel, 2},
                                                 {kLinearisationControl, 1},
                                                 {kPhasePixels, 1},
                                                 {kDecimationControl, 1},
                                                 {kGammaControl, 1},
                                                 {kAfLutControl, 1},
                                                 {kAfHorizontalClips, 0xFF9C},
                                                 {kAfHorizontalClips + 4, 0xFF9C},
                                                 {kAfHorizontalClips + 8, 0xFF9C},
                                                 {kAfHorizontalClips + 12, 0xFF9C},
                                                 {kAfCameraClip, 0xFF9C},
                                                 {kAfBayerClip, 0xFF9C},
                                                 {kAfHorizontalIir[0], 0x19B}};
// Stands for 1.0 both in the gains and on the diagonals of the matrices.
constexpr std::int16_t kUnity = 4096;
constexpr std::int16_t kIdentity[9] = {kUnity, 0, 0, 0, kUnity, 0, 0, 0, kUnity};

// Until they are programmed, the gain stages and the matrices change nothing.
void DefaultsLoad(const BlockRegisters& regs) {
  // Clearing has to come first, since it would wipe out the defaults written below.
  regs.Clear(kFirstPixel, kFrontLast);
  regs.Clear(kBackFirstPixel, kBackLast);
  regs.Clear(kLocalLumaWeights, kLocalHistBlock);
  regs.Set(kDefaults);
  // After clearing, a gain of 0 would blank the signal and a high clip of 0 would cut it off, so
  // each of the four channels gets unity gain and the highest possible clip level.
  for (const std::uint32_t stage : {kBlackLevel, kAfInverseBlackLevel, kInverseBlackLevel}) {
    for (std::uint32_t channel = 0; channel < 4; ++channel) {
      regs.Set(stage + GocRegisters::kGain + 4 * channel, kUnity);
      regs.Set(stage + GocRegisters::kHighClip + 4 * channel, GocRegisters::kLevel.Max());
    }
  }
  for (const std::uint32_t matrix : {kCcm, kCsc, kCsc2, kLocalCcm}) regs.ArraySet(matrix, kIdentity, 9);
}

}  // namespace

CISPFEStatsDrvTq11::CISPFEStatsDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image,
                                       std::uint32_t base)
    : UnitSettings(image, base, name, parent) {
  pdp_ = new CISPPDPDrvTq11("PDP", this, image, base + kPhasePixels);
  blc_ = new CISPGOCDrvTq11("BLC", this, image->RegisterWindow(base + kBlackLevel));
  lsc_ = new CISPLSCDrvTq11("LSC", this, image->RegisterWindow(base + kShading));
  iblc_ = new CISPGOCDrvTq11("IBLC", this, image->RegisterWindow(base + kInverseBlackLevel));
  afIblc_ = new CISPGOCDrvTq11("AFIBLC", this, image->RegisterWindow(base + kAfInverseBlackLevel));
  // Has to come last, because Reset uses `lsc_`. The class is final, so the virtual call from the
  // constructor reaches the Reset below.
  Reset();
}

int CISPFEStatsDrvTq11::Reset() {
  // Goes before the switches below, so that clearing registers cannot undo them.
  DefaultsLoad(regs_);
  lsc_->Enable(false);
  LumaRowSumEnable(true);
  HistogramEnable(true);
  Histogram1Enable(true);
  ColorHistogramEnable(true);
  return 0;
}

void CISPFEStatsDrvTq11::Config(std::uint16_t, std::uint16_t, eFEFirstPixelType first, std::uint16_t frameWidth,
                                std::uint16_t frameHeight) {
  // Only the frame's size and the first pixel matter here; the first two arguments are ignored.
  InputSet(frameWidth, frameHeight, first);
}

// Tables

std::uint32_t CISPFEStatsDrvTq11::TableId(Table table) const {
  constexpr std::uint32_t kTablesPerUnit = 12;
  // The second unit's tables follow the first one's, so its gamma table is 5 + 12 = 17. Any base
  // other than the first counts as the second unit.
  return regs_.Base() == kBases[0] ? table : table + kTablesPerUnit;
}

int CISPFEStatsDrvTq11::TableAccess(Table table, std::uint32_t* data, std::uint32_t count, bool write) {
  // Writes go to the image being set up and reads come from the finished job. A write therefore
  // works without a read image, while a read then returns kFailed and leaves `data` untouched.
  CIspHWRegConfig* image = write ? &regs_.Image() : readImage_;
  return image ? image->AccessTable(TableId(table), data, count, 0, 0, write) : kFailed;
}

int CISPFEStatsDrvTq11::AFLutMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) {
  return TableAccess(kAfTable, data, count, write);
}
int CISPFEStatsDrvTq11::ColorHistMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) {
  return TableAccess(kColorHistTable, data, count, write);
}
int CISPFEStatsDrvTq11::ComponentHistMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) {
  return TableAccess(kComponentHistTable, data, count, write);
}

int CISPFEStatsDrvTq11::SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t, std::uint32_t count,
                                      bool) {
  // Component 0 addresses all channels together, so single channels are numbered from 1. The
  // caller's direction flag is ignored: this call writes even when asked to read.
  const std::uint32_t component = channel < FE_STATS_ALL_CHANNELS ? channel + 1 : 0;
  return regs_.Image().AccessTable(TableId(kLinearisationTable), data, count, 0, component, true);
}

void CISPFEStatsDrvTq11::SetCSCGamma(const std::uint16_t* table, std::uint16_t count) {
  // Loading a table also takes the gamma stage out of bypass, so no separate enable is needed.
  regs_.Set(kGammaControl, kBypass, 0);
  regs_.Image().AccessTable(TableId(kGammaTable), const_cast<std::uint16_t*>(table), count, 0, 0, true);
}

// Results

BlockRegisters CISPFEStatsDrvTq11::FinishedJob() const {
  FFW_ASSERT(readImage_);
  // The cast is unchecked: the read image must be of this generation. Results lie at the same base
  // as the settings, only in another image.
  return BlockRegisters(static_cast<CIspHWRegConfigTq11*>(readImage_), regs_.Base());
}

void CISPFEStatsDrvTq11::AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint16_t window) {
  ResultsCopy(Results(), window, *element);
}
void CISPFEStatsDrvTq11::AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint16_t window) {
  ResultsCopy(Results(), window, *element, 2);
}
void CISPFEStatsDrvTq11::AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Tq10* element, std::uint16_t window) {
  ResultsCopy(Results(), window, *element, 1);
}
std::uint32_t CISPFEStatsDrvTq11::DefectivePixelsGet(eFEStatsChannel channel) {
  return regs_.Get(kDefectCounts + 4 * channel);
}
