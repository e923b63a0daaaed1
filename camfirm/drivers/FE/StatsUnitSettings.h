/*
 * Turns typed setter calls into bit fields of a statistics unit's registers and works out result
 * headers by reading those registers back. The class keeps no second copy of a setting: getters,
 * RegionGet and the header functions all go through regs_, so they see values as stored, after
 * rounding and after cutting to the width of a field. Several setters share a word and name just
 * their own bits there, which leaves most calls free of order. Exceptions are AFCongfig, which
 * also clears count bits, and CSCSet and CSC2Set, which overwrite registers that have setters of
 * their own. The protected part gives derived drivers the input format, the copying of results
 * into records and the tile count.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <span>

#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/FEStatConfig.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/drivers/FE/SubBlockRegisters.h"

namespace StatsRegisters {

// The settings of a statistics unit, written once for the driver of the front end and that of the engine. `Driver` is
// its interface, which documents the operations, and `Image` holds the registers. Indices are not checked. The two
// differ in how much of a colour conversion's offsets they store, and in the first offset of the second conversion that
// a configuration sets.
template <typename Driver, typename Image, unsigned offsetBits, std::uint32_t firstCsc2Offset>
class UnitSettings : public Driver {
 public:
  // The raw stages.

  void SlinEnable(bool on) { regs_.Set(kLinearisationControl, kBypass, !on); }
  // The register bit means bypass, so the argument is inverted: on writes 0 to bit 0.
  void DPREnable(bool on) { regs_.Set(kDefectControl, kBypass, !on); }
  // Bit 4 lies in the same control word as the three bits of DecimationConfig, so the two can be
  // set in either order.
  void DecimationClipPreserveSet(bool on) { regs_.Set(kDecimationControl, FieldBit(4), on); }
  // Bit 0, the bypass, is derived: it is set when neither direction is decimated. (0, 0) gives the
  // bits 001, (1, 0) gives 010 and (1, 1) gives 110. DecimationGet can therefore ignore it and
  // read back bits 1 and 2 alone.
  void DecimationConfig(std::uint8_t horizontal, std::uint8_t vertical) {
    regs_.BitsSet(kDecimationControl, {0, 1, 2}, {!horizontal && !vertical, horizontal, vertical});
  }
  void DecimationGet(std::uint8_t* horizontal, std::uint8_t* vertical) {
    *horizontal = regs_.Get(kDecimationControl, FieldBit(1));
    *vertical = regs_.Get(kDecimationControl, FieldBit(2));
  }
  // The end corner has the register after the start corner. The start is stored through kShortXY
  // and the end through PairSet's default fields, so the two calls can't be merged into a
  // RegionSet with one layout. The corners are not rounded here.
  void SDECRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.PairSet(kDecimationRegion, x0, y0, Registers::kShortXY);
    regs_.PairSet(kDecimationRegion + 4, x1, y1);
  }
  // The back part has a frame size of its own. InputSet writes the size of the front part and
  // leaves this one alone, so a change of input or decimation needs this call too.
  void StatBESrcFrameSizeSet(std::uint16_t width, std::uint16_t height) {
    regs_.PairSet(kBackFrameSize, width, height, kFrame);
  }

  // Colour spaces.

  void CCMCoefficientsSet(const std::int16_t matrix[9]) { regs_.ArraySet(kCcm, matrix, 9); }
  // The matrix shares its registers with coefficients[0] of CSCSet, so the later of the two calls
  // wins.
  void CCMCoefficientsGet(std::int16_t matrix[9]) { regs_.ArrayGet(kCcm, matrix, 9); }
  void csc2CoefficientsSet(const std::int16_t matrix[9]) { regs_.ArraySet(kCsc2, matrix, 9); }
  void csc2CoefficientsGet(std::int16_t matrix[9]) { regs_.ArrayGet(kCsc2, matrix, 9); }
  // The three offsets before the matrix and the three after it follow the nine coefficients
  // directly: 0x405C + 36 is 0x4080, and 12 more is 0x408C. Both sets are cut to offsetBits.
  void CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
    regs_.ArraySet(kCcmBefore, before, 3, kOffset);
    regs_.ArraySet(kCcmAfter, after, 3, kOffset);
  }
  void CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]) {
    regs_.ArrayGet(kCcmBefore, before, 3, kOffset);
    regs_.ArrayGet(kCcmAfter, after, 3, kOffset);
  }
  // The `after` registers are also the first three of the nine offsets that CSC2Set addresses.
  // Whether CSC2Set overwrites them depends on firstCsc2Offset: with 0 it replaces all three, with
  // 3 it leaves them to this method.
  void CSC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
    regs_.ArraySet(kCsc2Before, before, 3, kOffset);
    regs_.ArraySet(kCsc2After, after, 3, kOffset);
  }
  void CSC2OffsetGet(std::int32_t before[3], std::int32_t after[3]) {
    regs_.ArrayGet(kCsc2Before, before, 3, kOffset);
    regs_.ArrayGet(kCsc2After, after, 3, kOffset);
  }
  // One configuration holds three matrices of nine words, and the first goes to the colour
  // correction matrix rather than to a register of its own. The second ends at 0x40FC and the
  // third starts at 0x4108; the three words between them are not touched.
  void CSCSet(const sFEStatCSCConfig* config) {
    ConversionStart(kCscControl, kCscRange, config->enable, config->range);
    CCMCoefficientsSet(config->coefficients[0]);
    regs_.ArraySet(kCsc, config->coefficients[1], 9);
    regs_.ArraySet(kCscLimits, config->coefficients[2], 9);
  }
  // Reads the three matrices from where CSCSet puts them, so coefficients[0] shows the latest
  // colour correction matrix even if CCMCoefficientsSet wrote it.
  void CSCGet(sFEStatCSCConfig* config) {
    ConversionGet(kCscControl, kCscRange, config->enable, config->range);
    CCMCoefficientsGet(config->coefficients[0]);
    regs_.ArrayGet(kCsc, config->coefficients[1], 9);
    regs_.ArrayGet(kCscLimits, config->coefficients[2], 9);
  }
  // The `before` offsets are not part of this configuration and keep their values; CSC2OffsetSet
  // writes them.
  void CSC2Set(const sFEStatCSC2Config* config) {
    ConversionStart(kCsc2Control, kCsc2Range, config->enable, config->range);
    csc2CoefficientsSet(config->coefficients);
    // Offset i belongs to the register kCsc2After + 4 * i, and nine of them end exactly at
    // kCsc2Range (0x4164 + 36 = 0x4188). Skipping the same number of entries in the array and in
    // the registers keeps the two aligned: if the first offset were 3, six words would be written
    // from 0x4170.
    regs_.ArraySet(kCsc2After + 4 * firstCsc2Offset, config->offsets + firstCsc2Offset, 9 - firstCsc2Offset);
  }
  // Entries of config->offsets before firstCsc2Offset are not filled, so a caller who needs them
  // must set them itself.
  void CSC2Get(sFEStatCSC2Config* config) {
    ConversionGet(kCsc2Control, kCsc2Range, config->enable, config->range);
    csc2CoefficientsGet(config->coefficients);
    regs_.ArrayGet(kCsc2After + 4 * firstCsc2Offset, config->offsets + firstCsc2Offset, 9 - firstCsc2Offset);
  }

  // Pixel filters, exposure windows and tiles.

  void PixelFilterConfig(std::uint32_t filter, eFEStatsColor color, eFEStatsPFCondSel condition, bool flag) {
    regs_.BitsSet(kFilterControl + 4 * filter, {0, 1}, {(condition & 1) != 0, flag});
    regs_.Set(kFilterControl + 4 * filter, kInputSelect, color);
  }
  // Each kind of value has an array of eight words, one for each filter, and the arrays touch:
  // filter 8 of the first range, 0x42A4 + 32, would be filter 0 of the second. The filter must
  // therefore be below 8. Ranges hold the minimum in the low half and the maximum in the high
  // half; deltas have 17 bits.
  void PixelFilterWinConfig(std::uint32_t filter, std::uint32_t c1Min, std::uint32_t c1Max, std::uint32_t c2Min,
                            std::uint32_t c2Max, std::int32_t c1Delta, std::int32_t c2Delta, std::int32_t offset,
                            std::int32_t distanceMax) {
    regs_.PairSet(kFilterC1Range + 4 * filter, c1Min, c1Max, kHalves);
    regs_.PairSet(kFilterC2Range + 4 * filter, c2Min, c2Max, kHalves);
    regs_.Set(kFilterC1Delta + 4 * filter, kWideValue, c1Delta);
    regs_.Set(kFilterC2Delta + 4 * filter, kWideValue, c2Delta);
    regs_.Set(kFilterOffset + 4 * filter, offset);
    regs_.Set(kFilterDistance + 4 * filter, distanceMax);
  }
  void PixelFilterLumaMinMaxConfig(std::uint32_t filter, std::uint16_t min, std::uint16_t max) {
    regs_.PairSet(kFilterLumaRange + 4 * filter, min, max, kHalves);
  }
  // Switches bit 31 alone. The same word holds the window's pixel filters and its wide flag, which
  // can be set before or after.
  void AWBAECongfig(std::uint32_t window, bool on) { regs_.Set(kAeWindows.Control(window), kWindowOn, on); }
  bool IsAWBAEWindowEnable(std::uint32_t window) { return regs_.Get(kAeWindows.Control(window), kWindowOn); }
  // Start and end words lie in separate arrays, so the distance between them is the length of an
  // array and not 4. Window 2 has its control word at 0x4424, its start at 0x4444 and its end at
  // 0x4464. The corners are rounded down to multiples of 4.
  void AWBAEWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                          std::uint16_t y1) {
    regs_.RegionSet(kAeWindows.Start(window), OnGrid({x0, y0, x1, y1}), Registers::kXY, kAeWindows.EndDistance());
  }
  // Gives the stored, rounded region even while the window is off. The header from StatsHdrGet
  // reports such a window with size 0 instead.
  void AWBAEWindowGet(std::uint32_t window, sBTRect* region) { *region = WindowRegion(kAeWindows, window); }
  void AWBAEPixelFilterSel(std::uint32_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
    FiltersSelect(kAeWindows.Control(window), a, b, c, d);
  }
  // Six rows of three words, packed by row: offsets[r][c] is at 0x438C + 12 * r + 4 * c. The 72
  // bytes end where the gains begin, at 0x43D4.
  void AWBAEStatsDBOffsetSet(const std::int32_t offsets[6][3]) { RowsSet(kDbOffsets, offsets, 6); }
  void AWBAEStatsDBOffsetGet(std::int32_t offsets[6][3]) { RowsGet(kDbOffsets, offsets, 6); }
  void AWBAEStatsDBGainSet(const std::int32_t gains[6][3]) { RowsSet(kDbGains, gains, 6); }
  void AWBAEStatsDBGainGet(std::int32_t gains[6][3]) { RowsGet(kDbGains, gains, 6); }
  // Together with the interval, this region decides the tile count that TilesGet and the header
  // report, so set both before reading either.
  void TileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kTileRegion, OnGrid({x0, y0, x1, y1}));
  }
  // The vertical interval comes first here, although the register keeps the horizontal one in its
  // x field. IntervalSet swaps them.
  void TileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) {
    IntervalSet(kTileInterval, vertical, horizontal);
  }
  void TilePixelFilterSel(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
    FiltersSelect(kTileFilters, a, b, c, d);
  }

  // Histograms and sums.

  void HistogramEnable(bool on) { regs_.Set(kHist0.control, kEnable, on); }
  void HistogramConfig(eFEStatsColor color) { regs_.Set(kHist0.control, kInputSelect, color); }
  void HistogramConfigGet(eFEStatsColor* color) { *color = eFEStatsColor{regs_.Get(kHist0.control, kInputSelect)}; }
  // The offsets and the scales are two arrays of three words each, so the channel must be below 3:
  // a fourth offset would land on the first scale, 0x46F0 + 12 = 0x46FC.
  void HistogramScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {
    ScaleOffsetSet(kHist0, channel, scale, offset);
  }
  void HistogramScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {
    ScaleOffsetGet(kHist0, channel, scale, offset);
  }
  void HistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kHist0.region, OnGrid({x0, y0, x1, y1}));
  }
  // Same layout as the first histogram, with its own control, offsets, scales and region, so the
  // two can have different inputs and areas.
  void Histogram0BConfig(eFEStatsColor color) { regs_.Set(kHist0B.control, kInputSelect, color); }
  void Histogram0BConfigGet(eFEStatsColor* color) { *color = eFEStatsColor{regs_.Get(kHist0B.control, kInputSelect)}; }
  void Histogram0BScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {
    ScaleOffsetSet(kHist0B, channel, scale, offset);
  }
  void Histogram0BScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {
    ScaleOffsetGet(kHist0B, channel, scale, offset);
  }
  void Histogram0BRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kHist0B.region, OnGrid({x0, y0, x1, y1}));
  }
  void ColorHistogramEnable(bool on) { regs_.Set(kColorHistControl, kEnable, on); }
  // Unlike the other histograms, this one stores no colour number. Bit 8 says whether the colour
  // is 4, and every other colour clears it.
  void ColorHistogramConfig(eFEStatsColor color) {
    constexpr std::uint32_t kSecondConversion = 4;
    regs_.Set(kColorHistControl, FieldBit(8), color == kSecondConversion);
  }
  void ColorHistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kColorHistRegion, OnGrid({x0, y0, x1, y1}));
  }
  void ColorHistograLumaThresholdSet(std::int32_t index, std::uint16_t threshold) {
    regs_.Set(kColorHistThresholds + 4 * index, threshold);
  }
  // The registers alternate zoom and pan for each axis, from 0x421C to 0x4228, and the array has
  // to keep that order for one ArraySet to fill them.
  void ColorHistograZoomPanControl(std::uint16_t zoomX, std::uint16_t panX, std::uint16_t zoomY, std::uint16_t panY) {
    const std::uint16_t values[] = {zoomX, panX, zoomY, panY};
    regs_.ArraySet(kColorHistZoomX, values, std::size(values));
  }
  // Replaces thresholds, bin choices, zoom and pan, but neither the enable bit nor the input nor
  // the region, which have their own setters.
  void SetColorHistConfig(const sFEStatColorHistConfig* config) {
    regs_.ArraySet(kColorHistThresholds, config->lumaThreshold, std::size(config->lumaThreshold));
    regs_.ArraySet(kColorHistBins, config->binSelect, std::size(config->binSelect), kBinSelect);
    regs_.Set(kColorHistZoomX, config->horizontalZoom);
    regs_.Set(kColorHistZoomY, config->verticalZoom);
    // The pan is cut to 17 bits before the whole register is written, one bit more than
    // ColorHistograZoomPanControl can pass. GetColorHistConfig reads the same 17 bits.
    regs_.Set(kColorHistPanX, kWideValue.Of(config->horizontalPan));
    regs_.Set(kColorHistPanY, kWideValue.Of(config->verticalPan));
  }
  void GetColorHistConfig(sFEStatColorHistConfig* config) {
    regs_.ArrayGet(kColorHistThresholds, config->lumaThreshold, std::size(config->lumaThreshold));
    regs_.ArrayGet(kColorHistBins, config->binSelect, std::size(config->binSelect), kBinSelect);
    config->horizontalZoom = regs_.Get(kColorHistZoomX);
    config->verticalZoom = regs_.Get(kColorHistZoomY);
    config->horizontalPan = regs_.Get(kColorHistPanX, kWideValue);
    config->verticalPan = regs_.Get(kColorHistPanY, kWideValue);
  }
  // Row and column sums have separate enable bits in one word but share one region. The header
  // takes the number of row sums from its height and the number of column sums from its width.
  void LumaRowSumEnable(bool on) { regs_.Set(kLumaSumControl, kRowSums, on); }
  void LumaColSumEnable(bool on) { regs_.Set(kLumaSumControl, kColumnSums, on); }
  void LumaRowSumRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kLumaSumRegion, OnGrid({x0, y0, x1, y1}));
  }

  // Thumbnails and local histograms.

  void ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kThumbnailRegion, {x0, y0, x1, y1});
  }
  // The index picks a control word, while the region and the downsampling factors are shared. It
  // must be below 6, as 0x6170 + 4 * 6 is already the region register.
  void ThumbnailEnable(std::uint16_t index, bool on) { regs_.Set(kThumbnailControl + 4 * index, kEnable, on); }
  void ThumbnailConfig(std::uint16_t index, eFEStatsThumbnailGenSel generator, eFEStatsThumbnailInputSel input) {
    regs_.Set(kThumbnailControl + 4 * index, kThumbnailGenerator, generator);
    regs_.Set(kThumbnailControl + 4 * index, kInputSelect, input);
  }
  void ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) {
    regs_.DownsampleSet(kThumbnailDownsample, factorX, factorY, 34);
  }
  // Stored as given, without the rounding to multiples of 4.
  void LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kLocalHistRegion, {x0, y0, x1, y1});
  }
  void LocalHistogramEnable(bool on) { regs_.Set(kLocalHistControl, kEnable, on); }
  void LocalHistogramConfig(eFEStatsLocalHistInputSel input) { regs_.Set(kLocalHistControl, kInputSelect, input); }
  void LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) {
    regs_.PairSet(kLocalHistBlock, width, height);
  }
  // The matrix arrives as 32-bit values but has 17 bits in the registers, as do the offsets of
  // LocalStatOffsetSet, which follow it directly at 0x487C and 0x4888.
  void LocalStatCCMSet(const std::int32_t matrix[9]) { regs_.ArraySet(kLocalCcm, matrix, 9, kWideValue); }
  void LocalStatOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
    regs_.ArraySet(kLocalBefore, before, 3, kWideValue);
    regs_.ArraySet(kLocalAfter, after, 3, kWideValue);
  }
  void LTMCoeffAvgYSet(std::int16_t red, std::int16_t green, std::int16_t blue) {
    const std::int16_t weights[] = {red, green, blue};
    regs_.ArraySet(kLocalLumaWeights, weights, std::size(weights));
  }

  // Focus windows.

  void AFCongfig(std::uint32_t window, bool on) {
    regs_.Set(kAfWindows.Control(window), kWindowOn, on);
    // Both count bits go off whether the window is switched on or off. AFCountValidPixEnableSet
    // and AFCountCamYValidPixEnableSet must therefore come after this call, or their setting is
    // lost for the window.
    regs_.Set(kAfWindows.Control(window), kAfCounts, 0);
  }
  bool IsAFWindowEnable(std::uint32_t window) { return regs_.Get(kAfWindows.Control(window), kWindowOn); }
  // Focus windows keep their exact corners, while exposure windows are rounded to multiples of 4.
  // Window 3 has its control word at 0x44A4, its start at 0x44E4 and its end at 0x4524, as each
  // array has 16 words.
  void AFWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kAfWindows.Start(window), {x0, y0, x1, y1}, Registers::kXY, kAfWindows.EndDistance());
  }
  void AFWindowGet(std::uint32_t window, sBTRect* region) { *region = WindowRegion(kAfWindows, window); }
  // Takes a set of windows, one bit for each: 0x0005 changes windows 0 and 2 and leaves the other
  // fourteen as they are. The next three setters take a window number instead.
  void AFHorzFiltSumModeSet(std::uint16_t windowMask, bool a, bool b, bool c, bool d) {
    for (std::uint32_t window = 0; window < kAfWindows.count; ++window)
      if (windowMask >> window & 1) regs_.BitsSet(kAfWindows.Control(window), {0, 1, 2, 3}, {a, b, c, d});
  }
  // The arguments are bytes, so `& 1` reduces each to its lowest bit: 2 counts as off.
  void AFBayerYSumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b) {
    regs_.BitsSet(kAfWindows.Control(window), {4, 5}, {a & 1, b & 1});
  }
  void AFCamYSumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b) {
    regs_.BitsSet(kAfWindows.Control(window), {6, 7}, {a & 1, b & 1});
  }
  void AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                           std::uint8_t d) {
    regs_.BitsSet(kAfWindows.Control(window), {12, 13, 14, 15}, {a & 1, b & 1, c & 1, d & 1});
  }
  // This and the next three apply to all 16 windows, including those that are off, so a window
  // switched on later already has its extra sums selected. Its count bits are cleared by
  // AFCongfig.
  void AFSumEnableSet(bool on) { AllWindowsSet(kAfSum, on); }
  void AFSum2EnableSet(bool on) { AllWindowsSet(kAfSum2, on); }
  void AFCountValidPixEnableSet(bool on) { AllWindowsSet(kAfCount, on); }
  void AFCountCamYValidPixEnableSet(bool on) { AllWindowsSet(kAfCameraCount, on); }

  // Focus tiles. Their control word has the layout of a window's.

  void AFTileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
    regs_.RegionSet(kAfTileRegion, OnGrid({x0, y0, x1, y1}));
  }
  void AFTileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) {
    IntervalSet(kAfTileInterval, vertical, horizontal);
  }
  // Replaces the whole set of outputs. A mode without a mask selects none.
  void AFTileOutSelectSet(eAFTileOutSelMode mode) { regs_.Set(kAfTileOutputs, AfTileOutputs(mode)); }
  // Switching off clears the integrals of every output, whatever the mode is.
  void AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on) {
    regs_.Set(kAfTileIntegrals, on ? AfTileOutputs(mode) : 0);
  }
  void AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d) {
    regs_.BitsSet(kAfTileControl, {0, 1, 2, 3}, {a, b, c, d});
  }
  // One call covers bits 4 and 5 and bits 12 to 15, which for a window are split between
  // AFBayerYSumModeSet and AFBayerY_FIRBP_HIIR_VIIR_SumModeSet.
  void AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f) {
    regs_.BitsSet(kAfTileControl, {4, 5, 12, 13, 14, 15}, {a, b, c, d, e, f});
  }
  void AFTileConfigCamYSumModeSet(bool a, bool b) { regs_.BitsSet(kAfTileControl, {6, 7}, {a, b}); }
  void AFTileCountValidPixEnableSet(bool on) { regs_.Set(kAfTileControl, kAfCount, on); }
  void AFTileCountCamYValidPixEnableSet(bool on) { regs_.Set(kAfTileControl, kAfCameraCount, on); }

  // Modes of the focus filters.

  void AFInSelSet(std::uint32_t input) { regs_.Set(kAfInput, FieldBit(8), input); }
  void AFLutEnable(bool on) { regs_.Set(kAfLutControl, kBypass, !on); }
  // The filters' enable bits share one word: 4 to 7 here, then 8 and 9, 10 and 11, 12 and 13, 14
  // and 15 in the setters below.
  void AFHorzFiltEnableSet(bool a, bool b, bool c, bool d) {
    regs_.BitsSet(kAfFilterEnables, {4, 5, 6, 7}, {a, b, c, d});
  }
  void AFCamYFiltEnableSet(bool a, bool b) { regs_.BitsSet(kAfFilterEnables, {8, 9}, {a, b}); }
  void AFBayerYFiltEnableSet(bool a, bool b) { regs_.BitsSet(kAfFilterEnables, {10, 11}, {a, b}); }
  void AFBayerYBPFiltEnableSet(bool a, bool b) { regs_.BitsSet(kAfFilterEnables, {12, 13}, {a, b}); }
  void AFBayerYHIIRFiltEnableSet(bool on) { regs_.Set(kAfFilterEnables, FieldBit(14), on); }
  void AFBayerYVIIRFiltEnableSet(bool on) { regs_.Set(kAfFilterEnables, FieldBit(15), on); }
  void AFFiltIIRBoundarySet(std::uint8_t mode) { regs_.Set(kAfIirBoundary, FieldBit(0), mode); }
  void AFCamYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
    regs_.BitsSet(kAfCameraOutput, {0, 1, 4, 5}, {a, b, c, d});
  }
  // Shares its word with AFBayerY_FIRBP_VIIR_OutputFunctionSet. The two bit lists interleave but
  // don't overlap, which is why the positions have gaps.
  void AFBayerYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e,
                                 std::uint8_t f) {
    regs_.BitsSet(kAfBayerOutput, {0, 1, 4, 8, 9, 12}, {a, b, c, d, e, f});
  }
  void AFBayerY_FIRBP_VIIR_OutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d,
                                             std::uint8_t e, std::uint8_t f) {
    regs_.BitsSet(kAfBayerOutput, {2, 3, 5, 10, 11, 13}, {a, b, c, d, e, f});
  }
  // Each half of the word describes one filter: a and c are single bits at 0 and 16, b and d are
  // two bits at 1 and 17. With a = 1, b = 2, c = 0 and d = 3 the fields make 0x60005.
  void AFYBPConfigSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
    regs_.PairSet(kAfBandPassConfig, a, c, {FieldBit(0), FieldBit(16)});
    regs_.PairSet(kAfBandPassConfig, b, d, {FieldBits(1, 2), FieldBits(17, 18)});
  }

  // Their coefficients. One for a filter that doesn't exist is ignored, and reading it changes nothing.

  void AFbayerYCSCCoeffSet(const std::int16_t weights[3]) { regs_.ArraySet(kAfBayerWeights, weights, 3); }
  void AFbayerYCSCCoeffGet(std::int16_t weights[3]) { regs_.ArrayGet(kAfBayerWeights, weights, 3); }
  // Four rows of four words, ending where the first square camera filter starts: 0x457C + 64 =
  // 0x45BC.
  void AFHorzFiltCoefSet(const std::int16_t coefficients[4][4]) { RowsSet(kAfHorizontal, coefficients, 4); }
  void AFHorzFiltCoefGet(std::int16_t coefficients[4][4]) { RowsGet(kAfHorizontal, coefficients, 4); }
  // SquareFilter returns 0 for an unknown filter, and 0 can serve as that mark because no filter's
  // coefficients start at offset 0. The setters and getters below rely on the same rule.
  void SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t coefficients[9]) {
    if (const std::uint32_t offset = SquareFilter(space, filter)) regs_.ArraySet(offset, coefficients, 9);
  }
  void GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[9]) {
    if (const std::uint32_t offset = SquareFilter(space, filter)) regs_.ArrayGet(offset, coefficients, 9);
  }
  // The two filters of this kind interleave with the vertical ones: eight horizontal words at
  // 0x465C, three vertical at 0x467C, then the second filter's eight at 0x4688. More than eight
  // words would run into the vertical coefficients.
  void SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t coefficients[8]) {
    if (const std::uint32_t offset = BayerFilter(kAfBandPassHorizontal, space, filter))
      regs_.ArraySet(offset, coefficients, 8);
  }
  void GetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[8]) {
    if (const std::uint32_t offset = BayerFilter(kAfBandPassHorizontal, space, filter))
      regs_.ArrayGet(offset, coefficients, 8);
  }
  void SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t coefficients[3]) {
    if (const std::uint32_t offset = BayerFilter(kAfBandPassVertical, space, filter))
      regs_.ArraySet(offset, coefficients, 3);
  }
  void GetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[3]) {
    if (const std::uint32_t offset = BayerFilter(kAfBandPassVertical, space, filter))
      regs_.ArrayGet(offset, coefficients, 3);
  }
  // The table has one entry, so filter 0 of the Bayer luma space is the one that exists. Its six
  // words end where the vertical filter starts, 0x4804 + 24 = 0x481C.
  void AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t coefficients[6]) {
    if (const std::uint32_t offset = BayerFilter(kAfHorizontalIir, space, filter))
      regs_.ArraySet(offset, coefficients, 6);
  }
  void AFHIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[6]) {
    if (const std::uint32_t offset = BayerFilter(kAfHorizontalIir, space, filter))
      regs_.ArrayGet(offset, coefficients, 6);
  }
  void AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t coefficients[6]) {
    if (const std::uint32_t offset = BayerFilter(kAfVerticalIir, space, filter))
      regs_.ArraySet(offset, coefficients, 6);
  }
  void AFVIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[6]) {
    if (const std::uint32_t offset = BayerFilter(kAfVerticalIir, space, filter))
      regs_.ArrayGet(offset, coefficients, 6);
  }

  // Their thresholds.

  void AFThdModeSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e, std::uint8_t f) {
    regs_.BitsSet(kAfThresholdModes, {0, 1, 2, 3, 4, 5}, {a & 1, b & 1, c & 1, d & 1, e & 1, f & 1});
  }
  void AFbayerYThdF0Set(std::uint32_t threshold) { regs_.Set(kAfBayerThreshold[0], threshold); }
  void AFbayerYThdF1Set(std::uint32_t threshold) { regs_.Set(kAfBayerThreshold[1], threshold); }
  void AFcamYThdF0Set(std::uint32_t threshold) { regs_.Set(kAfCameraThreshold[0], threshold); }
  void AFcamYThdF1Set(std::uint32_t threshold) { regs_.Set(kAfCameraThreshold[1], threshold); }
  void AFhiirBayerYThdSet(std::uint32_t threshold) { regs_.Set(kAfHorizontalIirThreshold, threshold); }
  void AFviirBayerYThdSet(std::uint32_t threshold) { regs_.Set(kAfVerticalIirThreshold, threshold); }
  void AFCamYFiltClipThresSet(std::uint16_t threshold) { regs_.Set(kAfCameraClip, threshold); }
  void AFBayerYFiltClipThresSet(std::uint16_t threshold) { regs_.Set(kAfBayerClip, threshold); }
  void AFHorzFiltThdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) {
    const std::uint16_t thresholds[] = {a, b, c, d};
    regs_.ArraySet(kAfHorizontalThresholds, thresholds, std::size(thresholds));
  }
  void AFHorzClipThresSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
    // There are four registers for three colours: green fills the first and the last, with red and
    // blue between them. The order differs from that of the parameters.
    const std::uint16_t thresholds[] = {green, red, blue, green};
    regs_.ArraySet(kAfHorizontalClips, thresholds, std::size(thresholds));
  }

  // What the unit is set to produce.

  void StatsHdrGet(_FE_3A_Stats_Tq11* record) {
    _FE_3A_Stats_Tq11& header = *record;
    header.hist0On = regs_.Get(kHist0.control, kEnable);
    header.hist0BOn = regs_.Get(kHist0B.control, kEnable);
    header.colourHistOn = regs_.Get(kColorHistControl, kEnable);
    header.rowSumOn = regs_.Get(kLumaSumControl, kRowSums);
    header.colSumOn = regs_.Get(kLumaSumControl, kColumnSums);
    const sBTRect sums = regs_.RegionGet(kLumaSumRegion);
    // A row sum exists for each row, hence the height, and a column sum for each column, hence the
    // width.
    header.rowSumSize = sums.height;
    header.colSumSize = sums.width;
    header.reserved176 = header.reserved184 = header.hist1On = 0;

    header.aePresent = WindowsDescribe(kAeWindows, header.aeWindowSize, header.aeWindowOn);
    // Exposure and white balance share one set of windows, so sizes, flags and presence are copied
    // rather than read again.
    std::ranges::copy(header.aeWindowSize, header.awbWindowSize);
    std::ranges::copy(header.aeWindowOn, header.awbWindowOn);
    header.awbPresent = header.aePresent;
    header.aeawbWideMask = WindowMask(kAeWindows, kAeWide);
    // StatsAFHdrUpdate can raise this flag but doesn't lower it, so it has to be cleared first.
    header.afPresent = false;
    StatsAFHdrUpdate(record);

    const sBTRect tiles = regs_.RegionGet(kTileRegion);
    header.tileRegionWidth = tiles.width;
    header.tileRegionHeight = tiles.height;
    const sRectSize count = TilesGet();
    header.tileCols = count.width;
    header.tileRows = count.height;
  }
  // Can also be called alone to refresh the focus part of a header. The sizes, positions and masks
  // are then replaced, but afPresent stays true if it was true before.
  void StatsAFHdrUpdate(_FE_3A_Stats_Tq11* record) {
    if (WindowsDescribe(kAfWindows, record->afWindowSize, record->afWindowOn)) record->afPresent = true;
    for (std::uint32_t window = 0; window < kAfWindows.count; ++window) {
      // A window that is off gets position 0, to match the size 0 that WindowsDescribe gives it,
      // even if its registers hold a region.
      const sBTRect region = record->afWindowOn[window] ? WindowRegion(kAfWindows, window) : sBTRect{};
      record->afWindowX[window] = region.x;
      record->afWindowY[window] = region.y;
    }
    record->afExtAMask = WindowMask(kAfWindows, kAfSum);
    record->afExtBMask = WindowMask(kAfWindows, kAfSum2);
    // The field covers two bits, so a window is marked if either of its counts is on.
    record->afExtCMask = WindowMask(kAfWindows, kAfCounts);
  }
  // A component that is not in the table leaves *region unchanged. The last three regions belong
  // to sub-blocks of the raw part, so their address is the sub-block's start plus the region's
  // offset in it. Exposure and focus windows have getters of their own.
  void RegionGet(eCFEStatComponent component, sBTRect* region) {
    static constexpr struct {
      eCFEStatComponent component;
      std::uint32_t start;
    } kRegions[] = {{CFESTAT_COMPONENT_COLOR_HIST, kColorHistRegion},
                    {CFESTAT_COMPONENT_LUMA_SUMS, kLumaSumRegion},
                    {CFESTAT_COMPONENT_HIST0, kHist0.region},
                    {CFESTAT_COMPONENT_TILES, kTileRegion},
                    {CFESTAT_COMPONENT_THUMBNAIL, kThumbnailRegion},
                    {CFESTAT_COMPONENT_LOCAL_HIST, kLocalHistRegion},
                    {CFESTAT_COMPONENT_HIST0B, kHist0B.region},
                    {CFESTAT_COMPONENT_BLC, kBlackLevel + GocRegisters::kRegionStart},
                    {CFESTAT_COMPONENT_IBLC, kAfInverseBlackLevel + GocRegisters::kRegionStart},
                    {CFESTAT_COMPONENT_LSC, kShading + LscRegisters::kRegionStart}};
    for (const auto& each : kRegions)
      if (each.component == component) *region = regs_.RegionGet(each.start);
  }

 protected:
  using Registers = RegistersOf<Image>;

  // The extra arguments go to the constructor of the interface. Register offsets count from
  // `base`, which is how one class can serve units at different places.
  template <typename... Arguments>
  UnitSettings(Image* image, std::uint32_t base, Arguments... arguments) : Driver(arguments...), regs_(image, base) {}

  void InputSet(std::uint16_t width, std::uint16_t height, eFEFirstPixelType first) {
    // The first pixel's colour goes to both parts, since each has its own register for it. The
    // size goes to the front part alone; StatBESrcFrameSizeSet sets the other.
    for (const std::uint32_t offset : {kFirstPixel, kBackFirstPixel}) regs_.Set(offset, FieldBits(0, 1), first);
    regs_.PairSet(kFrameSize, width, height, kFrame);
  }

  // The results of a window, by a function that reads a register. With two words for each focus sum, the second of a
  // sum that has no high word is left as it is.
  static void ResultsCopy(const auto& read, std::uint32_t window, _AEAWB_Stat_Elem& element) {
    // A bank has 16 bytes for each window, one word for each pixel filter. The red value of window
    // 2 and filter 1 is at 0x4A00 + 4 * (4 * 2 + 1) = 0x4A24.
    const auto copy = [&](std::uint32_t bank, std::uint32_t* out) {
      for (std::uint32_t i = 0; i < kFEStatsPixelFilters; ++i)
        out[i] = read(bank + 4 * (kFEStatsPixelFilters * window + i));
    };
    copy(kAeRed, element.R);
    copy(kAeGreen, element.G);
    copy(kAeBlue, element.B);
    copy(kAeCounts, element.N);
    copy(kAeWideResults[0], element.wide);
    // The second wide bank continues the array after the first one's words, so the record holds
    // both banks in sequence.
    copy(kAeWideResults[1], element.wide + kFEStatsPixelFilters);
  }
  template <typename Element>
  static void ResultsCopy(const auto& read, std::uint32_t window, Element& element, std::uint32_t wordsPerSum) {
    // Walks the groups in record order while `out` moves on by wordsPerSum for each sum, also
    // where no high word exists, so every sum keeps its fixed place. For window 2 and sum 3 of the
    // first base group, the low word is at 0x5000 + 64 + 12 = 0x504C and the high word at 0x524C.
    // With one word for each sum the high words are dropped.
    const auto copy = [&](std::span<const AfSums> groups, std::uint32_t* out) {
      for (const AfSums& sums : groups) {
        for (std::uint32_t i = 0; i < sums.count; ++i, out += wordsPerSum) {
          const std::uint32_t offset = sums.stride * window + 4 * i;
          out[0] = read(sums.low + offset);
          if (wordsPerSum == 2 && sums.high) out[1] = read(sums.high + offset);
        }
      }
    };
    copy(kAfBaseSums, element.base);
    copy(kAfExtASums, element.extA);
    copy(kAfExtBSums, element.extB);
    // Registers 4 and 5 are swapped in the record. For window 1, extC[4] comes from 0x5F00 + 28 +
    // 20 = 0x5F30.
    for (std::uint32_t i = 0; i < std::size(kAfValidCountOrder); ++i)
      element.extC[i] = read(kAfValidCounts + kAfValidCountStride * window + 4 * kAfValidCountOrder[i]);
  }

  // How many tiles there are across and down, with the partial ones.
  sRectSize TilesGet() const {
    // Adding the interval less one rounds the division up: a length of 100 with an interval of 32
    // gives 131 / 32 = 4 tiles, the last one partial.
    const auto count = [](std::int32_t length, std::int32_t interval) {
      return static_cast<std::uint16_t>(Quotient(interval + length - 1, interval));
    };
    const sBTRect tiles = regs_.RegionGet(kTileRegion);
    return {count(tiles.width, regs_.Get(kTileInterval, Registers::kShortXY.x)),
            count(tiles.height, regs_.Get(kTileInterval, Registers::kShortXY.y))};
  }

  // The handle is const, not the registers: its setters work on a const object, and derived
  // classes write through it too.
  const Registers regs_;

 private:
  // Widths up to 16383 and heights up to 8191 fit; the height has one bit less.
  static constexpr typename Registers::Pair kFrame = {FieldBits(0, 13), FieldBits(16, 28)};
  static constexpr typename Registers::Pair kHalves = {FieldBits(0, 15), FieldBits(16, 31)};
  static constexpr RegisterField kBinSelect = FieldBits(0, 3);
  static constexpr RegisterField kOffset = FieldBits(0, offsetBits - 1);

  // Rounds all four corners down, so (10, 7, 101, 50) becomes (8, 4, 100, 48). The end moves as
  // well, and a span within one group of four collapses: 5 to 7 becomes 4 to 4.
  static sBTRegion OnGrid(sBTRegion region) {
    return {region.x0 & ~3u, region.y0 & ~3u, region.x1 & ~3u, region.y1 & ~3u};
  }
  static std::uint32_t AfTileOutputs(eAFTileOutSelMode mode) {
    static constexpr std::uint32_t kMasks[] = {0x1F'FFFF, 0xC'5F30, 0x8'5300};
    // The comparison guards the table; a mode of 3 or more gives an empty set.
    return mode < std::size(kMasks) ? kMasks[mode] : 0;
  }
  // The first register of a filter's coefficients, or 0 if there is no such filter.
  static std::uint32_t BayerFilter(std::span<const std::uint32_t> filters, eFEAF2DFitlerColorSpace space,
                                   std::uint16_t filter) {
    return space == FE_AF_BAYER_LUMA && filter < filters.size() ? filters[filter] : 0;
  }
  static std::uint32_t SquareFilter(eFEAF2DFitlerColorSpace space, std::uint16_t filter) {
    // A camera filter number that is too large falls through to BayerFilter, which returns 0
    // because the space is not the Bayer one.
    if (space == FE_AF_CAMERA_LUMA && filter < std::size(kAfCamera2D)) return kAfCamera2D[filter];
    return BayerFilter(kAfBayer2D, space, filter);
  }

  // The number of columns comes from the array's type and also sets the distance between rows, so
  // rows are packed without gaps: with three columns, row 2 starts 24 bytes in.
  template <typename T, std::size_t columns>
  void RowsSet(std::uint32_t offset, const T (*values)[columns], std::uint32_t rows) {
    for (std::uint32_t row = 0; row < rows; ++row) regs_.ArraySet(offset + 4 * columns * row, values[row], columns);
  }
  template <typename T, std::size_t columns>
  void RowsGet(std::uint32_t offset, T (*values)[columns], std::uint32_t rows) {
    for (std::uint32_t row = 0; row < rows; ++row) regs_.ArrayGet(offset + 4 * columns * row, values[row], columns);
  }
  // Both intervals are rounded down to multiples of 4, and the horizontal one is then raised to at
  // least 8: 22 becomes 20, and 3 becomes 8. The minimum doesn't apply to the vertical one.
  void IntervalSet(std::uint32_t offset, std::uint16_t vertical, std::uint16_t horizontal) {
    constexpr std::uint32_t kMinWidth = 8;
    regs_.PairSet(offset, std::max(horizontal & ~3u, kMinWidth), vertical & ~3u, Registers::kShortXY);
  }
  // Packs four filter numbers of four bits with the first on top: 1, 2, 3, 4 give 0x1234. Setting
  // the half leaves the flags in bits 30 and 31 of a window's control word alone.
  void FiltersSelect(std::uint32_t offset, std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
    regs_.Set(offset, Registers::kHalf,
              FieldBits(12, 15).Of(a) | FieldBits(8, 11).Of(b) | FieldBits(4, 7).Of(c) | FieldBits(0, 3).Of(d));
  }
  void ScaleOffsetSet(const Histogram& histogram, std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {
    regs_.Set(histogram.offsets + 4 * channel, offset);
    regs_.Set(histogram.scales + 4 * channel, scale);
  }
  // The scale is read as 17 bits, so 0x10000 comes back whole, and the offset as 16.
  void ScaleOffsetGet(const Histogram& histogram, std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {
    *offset = regs_.Get(histogram.offsets + 4 * channel, Registers::kHalf);
    *scale = regs_.Get(histogram.scales + 4 * channel, kWideValue);
  }
  // The bypass is cleared whatever the flag says: setting a configuration puts the conversion into
  // the path, and the configuration's `enable` goes to bit 8 instead.
  void ConversionStart(std::uint32_t control, std::uint32_t range, std::uint8_t flag, const std::uint16_t limits[2]) {
    regs_.Set(control, kBypass, 0);
    // The comparison turns any non-zero flag into 1. A value of 2 would otherwise lose its bit in
    // a field of one bit.
    regs_.Set(control, kCscFlag, flag != 0);
    regs_.PairSet(range, limits[0], limits[1], kHalves);
  }
  void ConversionGet(std::uint32_t control, std::uint32_t range, std::uint8_t& flag, std::uint16_t limits[2]) {
    flag = regs_.Get(control, kCscFlag);
    limits[0] = regs_.Get(range, kHalves.x);
    limits[1] = regs_.Get(range, kHalves.y);
  }
  void AllWindowsSet(RegisterField field, bool on) {
    for (std::uint32_t window = 0; window < kAfWindows.count; ++window)
      regs_.Set(kAfWindows.Control(window), field, on);
  }
  // Reads the region whether or not the window is on; callers that care check the on bit first.
  sBTRect WindowRegion(Windows windows, std::uint32_t window) const {
    return regs_.RegionGet(windows.Start(window), Registers::kXY, windows.EndDistance());
  }
  // Bit w tells whether window w has any bit of the field set.
  std::uint16_t WindowMask(Windows windows, RegisterField field) const {
    std::uint16_t mask = 0;
    // With a field of several bits, one set bit is enough: window 5 with bit 11 alone gives 0x20
    // for kAfCounts. The result has 16 bits, which is just enough for the focus windows.
    for (std::uint32_t window = 0; window < windows.count; ++window)
      mask |= (regs_.Get(windows.Control(window), field) != 0) << window;
    return mask;
  }
  // Returns whether a window is on and has a size.
  bool WindowsDescribe(Windows windows, sFEStatsSize* sizes, std::uint8_t* on) const {
    bool any = false;
    // Visits every window even after one was found, because both arrays must be filled. They need
    // room for windows.count entries.
    for (std::uint32_t window = 0; window < windows.count; ++window) {
      on[window] = regs_.Get(windows.Control(window), kWindowOn);
      // A window that is off counts as empty, so a region left in its registers neither shows in
      // the sizes nor makes the result true.
      const sBTRect region = on[window] ? WindowRegion(windows, window) : sBTRect{};
      sizes[window] = sFEStatsSize::Of(region.width, region.height);
      any |= sizes[window].Word() != 0;
    }
    return any;
  }
};

}  // namespace StatsRegisters
