// What the unit is set to produce, and what it has produced.
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPLSCDrv.h"
#include "camfirm/IspEngine/driver/Tq11/CISPFEStatsDrvTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace StatsRegisters;

namespace {

constexpr char kLogSource[] = "IspEngine/driver/Tq11/CISPFEStatsDrvTq11";

sBTRect WindowRegion(const BlockRegisters& regs, Windows windows, std::uint32_t window) {
  // Uses the layout in which AFWindowCongfig writes a focus window. It does not look at whether
  // the window is on.
  return regs.RegionGet(windows.Start(window), BlockRegisters::kXY, windows.EndDistance());
}

// Bit w tells whether window w has any bit of the field set.
std::uint16_t WindowMask(const BlockRegisters& regs, Windows windows, RegisterField field) {
  std::uint16_t mask = 0;
  // The comparison reduces a field of several bits to one, so that it cannot spill into the next
  // window's bit. Windows 0 and 3 give 0x9. The 16-bit mask has room for 16 windows.
  for (std::uint32_t window = 0; window < windows.count; ++window)
    mask |= (regs.Get(windows.Control(window), field) != 0) << window;
  return mask;
}

// Returns whether a window is on and has a size.
bool WindowsDescribe(const BlockRegisters& regs, Windows windows, sFEStatsSize* sizes, std::uint8_t* on) {
  bool any = false;
  for (std::uint32_t window = 0; window < windows.count; ++window) {
    on[window] = regs.Get(windows.Control(window), kWindowOn);
    // A window that is off may still hold old coordinates, so it is reported with an empty region
    // instead. A window that is on but empty is still marked in `on`, though it does not count
    // towards the return value. Both arrays need windows.count elements.
    const sBTRect region = on[window] ? WindowRegion(regs, windows, window) : sBTRect{};
    sizes[window] = sFEStatsSize::Of(region.width, region.height);
    any |= sizes[window].Word() != 0;
  }
  return any;
}

std::uint16_t TileCount(std::int32_t length, std::int32_t interval) {
  // Rounds up, so that a partial tile at the edge counts: a length of 100 with an interval of 32
  // gives 131 / 32 = 4, and a length of 96 gives 3.
  return Quotient(interval + length - 1, interval);
}

// With two words for each sum, the second of a sum that has no high word is left as it is.
void SumsCopy(const BlockRegisters& results, std::span<const AfSums> groups, std::uint32_t window, std::uint32_t* out,
              std::uint32_t wordsPerSum) {
  for (const AfSums& sums : groups) {
    // `out` runs on from one group to the next, so the groups fill the array without gaps in the
    // order of the span. With two words per sum a group of 3 sums takes 6 words.
    for (std::uint32_t i = 0; i < sums.count; ++i, out += wordsPerSum) {
      // Windows lie `stride` bytes apart, and the sums of one window follow each other.
      const std::uint32_t offset = sums.stride * window + 4 * i;
      out[0] = results.Get(sums.low + offset);
      // A `high` of 0 marks a group without high words.
      if (wordsPerSum == 2 && sums.high) out[1] = results.Get(sums.high + offset);
    }
  }
}

template <typename Element>
void AfResultsCopy(const BlockRegisters& results, std::uint32_t window, Element& element, std::uint32_t wordsPerSum) {
  // With one word per sum only the low words are copied. The sums are copied whether or not the
  // window produces them; the masks from StatsAFHdrUpdate tell which ones count.
  SumsCopy(results, kAfBaseSums, window, element.base, wordsPerSum);
  SumsCopy(results, kAfExtASums, window, element.extA, wordsPerSum);
  SumsCopy(results, kAfExtBSums, window, element.extB, wordsPerSum);
  // The element lists the counts in another order than the registers do, and kAfValidCountOrder
  // gives the register for each place. A count takes one word in both element types.
  for (std::uint32_t i = 0; i < std::size(kAfValidCountOrder); ++i)
    element.extC[i] = results.Get(kAfValidCounts + kAfValidCountStride * window + 4 * kAfValidCountOrder[i]);
}

}  // namespace

BlockRegisters CISPFEStatsDrvTq11::Results() const {
  FFW_ASSERT(readImage_);
  return BlockRegisters(static_cast<CIspHWRegConfigTq11*>(readImage_), regs_.Base());
}

void CISPFEStatsDrvTq11::AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint16_t window) {
  // Each bank holds kFEStatsPixelFilters words per window, window after window. The registers are
  // read as whole words, since a sum may need all 32 bits.
  const auto copy = [&, results = Results()](std::uint32_t bank, std::uint32_t* out) {
    results.ArrayGet(bank + 4 * kFEStatsPixelFilters * window, out, kFEStatsPixelFilters, BlockRegisters::kWord);
  };
  copy(kAeRed, element->R);
  copy(kAeGreen, element->G);
  copy(kAeBlue, element->B);
  copy(kAeCounts, element->N);
  copy(kAeWideResults[0], element->wide);
  // The second wide bank goes right behind the first, so `wide` must hold twice
  // kFEStatsPixelFilters words.
  copy(kAeWideResults[1], element->wide + kFEStatsPixelFilters);
}

void CISPFEStatsDrvTq11::AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint16_t window) {
  AfResultsCopy(Results(), window, *element, 2);
}
void CISPFEStatsDrvTq11::AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Tq10* element, std::uint16_t window) {
  AfResultsCopy(Results(), window, *element, 1);
}
std::uint32_t CISPFEStatsDrvTq11::DefectivePixelsGet(eFEStatsChannel channel) {
  return regs_.Get(kDefectCounts + 4 * channel);
}

// Describes the settings in `regs_`, not the finished job, and fills the record field by field, so
// anything not assigned here keeps the caller's contents.
void CISPFEStatsDrvTq11::StatsHdrGet(_FE_3A_Stats_Tq11* record) {
  _FE_3A_Stats_Tq11& header = *record;
  header.hist0On = regs_.Get(kHist0.control, kEnable);
  header.hist0BOn = regs_.Get(kHist0B.control, kEnable);
  header.colourHistOn = regs_.Get(kColorHistControl, kEnable);
  header.rowSumOn = regs_.Get(kLumaSumControl, kRowSums);
  header.colSumOn = regs_.Get(kLumaSumControl, kColumnSums);
  const sBTRect sums = regs_.RegionGet(kLumaSumRegion);
  // There is one row sum for each line of the region and one column sum for each column, hence
  // height and width.
  header.rowSumSize = sums.height;
  header.colSumSize = sums.width;
  header.reserved176 = header.reserved184 = header.hist1On = 0;

  // Exposure and white balance share the same windows, so both halves of the header are filled
  // from kAeWindows.
  header.aePresent = WindowsDescribe(regs_, kAeWindows, header.aeWindowSize, header.aeWindowOn);
  header.awbPresent = WindowsDescribe(regs_, kAeWindows, header.awbWindowSize, header.awbWindowOn);
  header.aeawbWideMask = WindowMask(regs_, kAeWindows, kAeWide);
  // Must be cleared before the call below, which only ever sets it to true.
  header.afPresent = false;
  StatsAFHdrUpdate(record);

  const sBTRect tiles = regs_.RegionGet(kTileRegion);
  header.tileRegionWidth = tiles.width;
  header.tileRegionHeight = tiles.height;
  header.tileCols = TileCount(tiles.width, regs_.Get(kTileInterval, BlockRegisters::kShortXY.x));
  header.tileRows = TileCount(tiles.height, regs_.Get(kTileInterval, BlockRegisters::kShortXY.y));
}

void CISPFEStatsDrvTq11::StatsAFHdrUpdate(_FE_3A_Stats_Tq11* record) {
  // Leaves an earlier true in place when no window is usable. The call also fills `afWindowOn`,
  // which the loop below depends on.
  if (WindowsDescribe(regs_, kAfWindows, record->afWindowSize, record->afWindowOn)) record->afPresent = true;
  for (std::uint32_t window = 0; window < kAfWindows.count; ++window) {
    // Windows that are off are reported at position 0, 0.
    const sBTRect region = record->afWindowOn[window] ? WindowRegion(regs_, kAfWindows, window) : sBTRect{};
    record->afWindowX[window] = region.x;
    record->afWindowY[window] = region.y;
  }
  // The three masks belong to the parts extA, extB and extC of a focus result.
  record->afExtAMask = WindowMask(regs_, kAfWindows, kAfSum);
  record->afExtBMask = WindowMask(regs_, kAfWindows, kAfSum2);
  record->afExtCMask = WindowMask(regs_, kAfWindows, kAfCounts);
}

void CISPFEStatsDrvTq11::RegionGet(eCFEStatComponent component, sBTRect* region) {
  static constexpr struct {
    eCFEStatComponent component;
    std::uint32_t start;
  } kRegions[] = {{CFESTAT_COMPONENT_COLOR_HIST, kColorHistRegion}, {CFESTAT_COMPONENT_LUMA_SUMS, kLumaSumRegion},
                  {CFESTAT_COMPONENT_HIST0, kHist0.region},         {CFESTAT_COMPONENT_TILES, kTileRegion},
                  {CFESTAT_COMPONENT_THUMBNAIL, kThumbnailRegion},  {CFESTAT_COMPONENT_LOCAL_HIST, kLocalHistRegion},
                  {CFESTAT_COMPONENT_HIST0B, kHist0B.region}};
  // These three blocks have drivers of their own, which know their regions; the rest are looked up
  // in the table.
  if (component == CFESTAT_COMPONENT_BLC) return blc_->RegionGet(region);
  if (component == CFESTAT_COMPONENT_IBLC) return afIblc_->RegionGet(region);
  if (component == CFESTAT_COMPONENT_LSC) return lsc_->RegionGet(region);
  // A component that is not in the table leaves `*region` unchanged, so the caller should
  // initialise it.
  for (const auto& each : kRegions)
    if (each.component == component) *region = regs_.RegionGet(each.start);
}

bool CISPFEStatsDrvTq11::IsAWBAEWindowEnable(std::uint32_t window) {
  return regs_.Get(kAeWindows.Control(window), kWindowOn);
}
bool CISPFEStatsDrvTq11::IsAFWindowEnable(std::uint32_t window) {
  return regs_.Get(kAfWindows.Control(window), kWindowOn);
}
// Returns the programmed coordinates even if the window is off, unlike the header, which reports
// such a window as empty.
void CISPFEStatsDrvTq11::AWBAEWindowGet(std::uint32_t window, sBTRect* region) {
  *region = WindowRegion(regs_, kAeWindows, window);
}
void CISPFEStatsDrvTq11::AFWindowGet(std::uint32_t window, sBTRect* region) {
  *region = WindowRegion(regs_, kAfWindows, window);
}
