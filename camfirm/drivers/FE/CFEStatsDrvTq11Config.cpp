/*
 * Translates a camera's choices for the statistics unit into register words, and reads many of
 * them back in the same layout. Most setters reduce to a few forms: a rectangle as two corner
 * words, switches as single bits, coefficient arrays as successive words, and small fields packed
 * in pairs. Several methods share one control word and change only their own bits, so they can be
 * called in almost any order; the exception is AFCongfig, which clears two bits that others set.
 * The DMA methods write to the selected bank at once, so the bank must be chosen before them.
 */
#include <algorithm>
#include <array>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/FE/StatsRegisters.h"

using namespace StatsRegisters;

namespace {

// The registers that only this driver uses.
constexpr std::uint32_t kSumCounts = 0x0228;
// Takes six successive values, which CSC2Set draws from the upper part of its offsets.
constexpr std::uint32_t kCsc2Limits = 0x4170;
constexpr std::uint32_t kBandPassThresholds = 0x46D4;
constexpr std::uint32_t kThumbnailStep = 0x6194;
constexpr std::uint32_t kThumbnailScale = 0x6198;
// Indexed by colour space and then by filter, so the order here has to match the values of
// eFEAF2DFitlerColorSpace.
constexpr const std::uint32_t* kKernels[] = {kAfCamera2D, kAfBayer2D};

// Indexed by eAFTileOutSelMode. The first set has all of the low 21 bits, and the other two are
// selections from them.
constexpr std::uint32_t kTileOutputSets[] = {0x1FFFFF, 0xC5F30, 0x85300};
// Masks for coordinates and values. kAligned keeps multiples of 4 up to 8188, so 1923 becomes
// 1920; kExact keeps every value up to 8191.
constexpr std::uint32_t kAligned = 0x1FFC, kExact = 0x1FFF, k17Bits = 0x1FFFF;
// Three bits, so a selection ranges from 0 to 7. Several control words keep their input or colour
// choice here, clear of the enable in bit 0.
constexpr RegisterField kSelection = FieldBits(8, 10);

}  // namespace

// The start corner goes into the first word and the end corner into the next, which is the layout
// RegionGet relies on. Both corners are cut to multiples of 4.
void CFEStatsDrvTq11::TileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kTileRegion, kTileRegion + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::LumaRowSumRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kLumaSumRegion, kLumaSumRegion + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::HistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kHist0.region, kHist0.region + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::Histogram0BRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kHist0B.region, kHist0B.region + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::ColorHistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kColorHistRegion, kColorHistRegion + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::AFTileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kAfTileRegion, kAfTileRegion + 4, {x0, y0, x1, y1}, kAligned);
}

// Unlike the tile and histogram regions, this one may start and end at any pixel.
void CFEStatsDrvTq11::ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kThumbnailRegion, kThumbnailRegion + 4, {x0, y0, x1, y1}, kExact);
}

void CFEStatsDrvTq11::LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kLocalHistRegion, kLocalHistRegion + 4, {x0, y0, x1, y1}, kExact);
}

// Written as two pairs because the start goes in with 12 and the end with 13, whereas Rectangle
// has one mask for all four coordinates.
void CFEStatsDrvTq11::SDECRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Unit().SetPair(kDecimationRegion, 12, x0, y0);
  Unit().SetPair(kDecimationRegion + 4, 13, x1, y1);
}

void CFEStatsDrvTq11::AWBAEWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                                         std::uint16_t y1) {
  Rectangle(kAeWindows.Start(window), kAeWindows.End(window), {x0, y0, x1, y1}, kAligned);
}

// Rebuilds the rectangle from the stored corners. Coordinates that were rounded on the way in come
// back rounded.
void CFEStatsDrvTq11::AWBAEWindowGet(std::uint32_t window, sBTRect* region) {
  *region = RegionOf(Unit().Read(kAeWindows.Start(window)), Unit().Read(kAeWindows.End(window)));
}

bool CFEStatsDrvTq11::IsAWBAEWindowEnable(std::uint32_t window) {
  return Unit().Read(kAeWindows.Control(window)) & kWindowOn.Mask();
}

void CFEStatsDrvTq11::AFWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                                      std::uint16_t y1) {
  Rectangle(kAfWindows.Start(window), kAfWindows.End(window), {x0, y0, x1, y1}, kExact);
}

void CFEStatsDrvTq11::AFWindowGet(std::uint32_t window, sBTRect* region) {
  *region = RegionOf(Unit().Read(kAfWindows.Start(window)), Unit().Read(kAfWindows.End(window)));
}

bool CFEStatsDrvTq11::IsAFWindowEnable(std::uint32_t window) {
  return Unit().Read(kAfWindows.Control(window)) & kWindowOn.Mask();
}

// Only bit 31 changes, so the filter choice in the low half of the same word survives switching
// the window off and on.
void CFEStatsDrvTq11::AWBAECongfig(std::uint32_t window, bool on) { Switch(kAeWindows.Control(window), {{31, on}}); }

// Besides switching the window, this clears bits 10 and 11, which AFCountValidPixEnableSet and
// AFCountCamYValidPixEnableSet set. Those two must therefore be called after it if the counts are
// wanted.
void CFEStatsDrvTq11::AFCongfig(std::uint32_t window, bool on) {
  Switch(kAfWindows.Control(window), {{31, on}, {10, false}, {11, false}});
}

// `windows` is a bit mask: 0x5 changes windows 0 and 2 and leaves the others alone. Bits beyond
// the last window are ignored.
void CFEStatsDrvTq11::AFHorzFiltSumModeSet(std::uint16_t windows, bool a, bool b, bool c, bool d) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window)
    if (windows >> window & 1) Switch(kAfWindows.Control(window), {{0, a}, {1, b}, {2, c}, {3, d}});
}

// Only the lowest bit of each argument counts, so 2 has the same effect as 0. The same holds for
// the other methods that take switches as bytes.
void CFEStatsDrvTq11::AFBayerYSumModeSet(std::uint32_t window, std::uint8_t a, std::uint8_t b) {
  Switch(kAfWindows.Control(window), {{4, a & 1}, {5, b & 1}});
}

void CFEStatsDrvTq11::AFCamYSumModeSet(std::uint32_t window, std::uint8_t a, std::uint8_t b) {
  Switch(kAfWindows.Control(window), {{6, a & 1}, {7, b & 1}});
}

// These four bits lie apart from bits 4 and 5, which AFBayerYSumModeSet has in the same word, so
// neither call disturbs the other.
void CFEStatsDrvTq11::AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(std::uint32_t window, std::uint8_t a, std::uint8_t b,
                                                          std::uint8_t c, std::uint8_t d) {
  Switch(kAfWindows.Control(window), {{12, a & 1}, {13, b & 1}, {14, c & 1}, {15, d & 1}});
}

// Each window has its own copy of this switch, so one setting for all of them means going through
// every control word.
void CFEStatsDrvTq11::AFSumEnableSet(bool on) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window) Switch(kAfWindows.Control(window), {{8, on}});
}

void CFEStatsDrvTq11::AFSum2EnableSet(bool on) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window) Switch(kAfWindows.Control(window), {{9, on}});
}

// Uses the bit that AFCongfig clears. A window configured after this call loses it again.
void CFEStatsDrvTq11::AFCountValidPixEnableSet(bool on) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window) Switch(kAfWindows.Control(window), {{10, on}});
}

void CFEStatsDrvTq11::AFCountCamYValidPixEnableSet(bool on) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window) Switch(kAfWindows.Control(window), {{11, on}});
}

void CFEStatsDrvTq11::AFThdModeSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e,
                                   std::uint8_t f) {
  Switch(kAfThresholdModes, {{0, a & 1}, {1, b & 1}, {2, c & 1}, {3, d & 1}, {4, e & 1}, {5, f & 1}});
}

// Six methods share this register, from bit 4 here to bit 15 for the vertical IIR filter. Each
// names only its own bits, so one filter can be switched without knowing the state of the rest.
void CFEStatsDrvTq11::AFHorzFiltEnableSet(bool a, bool b, bool c, bool d) {
  Switch(kAfFilterEnables, {{4, a}, {5, b}, {6, c}, {7, d}});
}

void CFEStatsDrvTq11::AFCamYFiltEnableSet(bool a, bool b) { Switch(kAfFilterEnables, {{8, a}, {9, b}}); }

void CFEStatsDrvTq11::AFBayerYFiltEnableSet(bool a, bool b) { Switch(kAfFilterEnables, {{10, a}, {11, b}}); }

void CFEStatsDrvTq11::AFBayerYBPFiltEnableSet(bool a, bool b) { Switch(kAfFilterEnables, {{12, a}, {13, b}}); }

void CFEStatsDrvTq11::AFBayerYHIIRFiltEnableSet(bool on) { Switch(kAfFilterEnables, {{14, on}}); }

void CFEStatsDrvTq11::AFBayerYVIIRFiltEnableSet(bool on) { Switch(kAfFilterEnables, {{15, on}}); }

void CFEStatsDrvTq11::AFFiltIIRBoundarySet(bool on) { Switch(kAfIirBoundary, {{0, on}}); }

void CFEStatsDrvTq11::AFCamYOutputFunctionSet(bool a, bool b, bool c, bool d) {
  Switch(kAfCameraOutput, {{0, a}, {1, b}, {4, c}, {5, d}});
}

// Has bits 0, 1, 4, 8, 9 and 12 of the output word. The bits between them belong to
// AFBayerY_FIRBP_VIIR_OutputFunctionSet, so a complete choice takes both calls.
void CFEStatsDrvTq11::AFBayerYOutputFunctionSet(bool a, bool b, bool c, bool d, bool e, bool f) {
  Switch(kAfBayerOutput, {{0, a}, {1, b}, {4, c}, {8, d}, {9, e}, {12, f}});
}

void CFEStatsDrvTq11::AFBayerY_FIRBP_VIIR_OutputFunctionSet(bool a, bool b, bool c, bool d, bool e, bool f) {
  Switch(kAfBayerOutput, {{2, a}, {3, b}, {5, c}, {10, d}, {11, e}, {13, f}});
}

void CFEStatsDrvTq11::AFInSelSet(bool on) { Switch(kAfInput, {{8, on}}); }

// The tile control word places its sum modes and valid-pixel counts at the same bits as a focus
// window's control word. It has no counterpart to AFCongfig here, so the counts stay as they were
// set.
void CFEStatsDrvTq11::AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d) {
  Switch(kAfTileControl, {{0, a}, {1, b}, {2, c}, {3, d}});
}

void CFEStatsDrvTq11::AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f) {
  Switch(kAfTileControl, {{4, a}, {5, b}, {12, c}, {13, d}, {14, e}, {15, f}});
}

void CFEStatsDrvTq11::AFTileConfigCamYSumModeSet(bool a, bool b) { Switch(kAfTileControl, {{6, a}, {7, b}}); }

void CFEStatsDrvTq11::AFTileCountValidPixEnableSet(bool on) { Switch(kAfTileControl, {{10, on}}); }

void CFEStatsDrvTq11::AFTileCountCamYValidPixEnableSet(bool on) { Switch(kAfTileControl, {{11, on}}); }

void CFEStatsDrvTq11::LumaRowSumEnable(bool on) { Switch(kLumaSumControl, {{0, on}}); }

void CFEStatsDrvTq11::LumaColSumEnable(bool on) { Switch(kLumaSumControl, {{1, on}}); }

void CFEStatsDrvTq11::DecimationClipPreserveSet(bool on) { Switch(kDecimationControl, {{4, on}}); }

void CFEStatsDrvTq11::LocalHistogramEnable(bool on) { Switch(kLocalHistControl, {{0, on}}); }

// The register bit has the opposite sense: enabling writes 0 and disabling writes 1. SlinEnable
// and DPREnable below work the same way.
void CFEStatsDrvTq11::AFLutEnable(bool on) { Switch(kAfLutControl, {{0, !on}}); }

void CFEStatsDrvTq11::SlinEnable(bool on) { Switch(kLinearisationControl, {{0, !on}}); }

void CFEStatsDrvTq11::DPREnable(bool on) { Switch(kDefectControl, {{0, !on}}); }

// The DMA block has its own copy of this control word, which ImageShow brings up to date.
void CFEStatsDrvTq11::HistogramEnable(bool on) { Switch(kHist0.control, {{0, on}}); }

void CFEStatsDrvTq11::Histogram0BEnable(bool on) { Switch(kHist0B.control, {{0, on}}); }

void CFEStatsDrvTq11::ColorHistogramEnable(bool on) { Switch(kColorHistControl, {{0, on}}); }

// Replaces bits 8 to 10 and leaves the enable in bit 0 alone, so the colour can change while the
// histogram is on.
void CFEStatsDrvTq11::HistogramConfig(eFEStatsColor color) { Unit().Set(kHist0.control, kSelection, color); }

void CFEStatsDrvTq11::HistogramConfigGet(eFEStatsColor* color) {
  *color = eFEStatsColor{Unit().Read(kHist0.control, kSelection)};
}

// Offsets and scales are separate arrays with one word per channel, so channel 2 is 8 bytes into
// each. The channel is not checked.
void CFEStatsDrvTq11::HistogramScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {
  Unit().Write(kHist0.offsets + 4 * channel, offset);
  Unit().Write(kHist0.scales + 4 * channel, scale);
}

// The scale is cut to 17 bits, so at most 131071 comes back; the offset is limited by its 16-bit
// type.
void CFEStatsDrvTq11::HistogramScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {
  *offset = Unit().Read(kHist0.offsets + 4 * channel);
  *scale = Unit().Read(kHist0.scales + 4 * channel) & k17Bits;
}

void CFEStatsDrvTq11::Histogram0BConfig(eFEStatsColor color) { Unit().Set(kHist0B.control, kSelection, color); }

void CFEStatsDrvTq11::Histogram0BConfigGet(eFEStatsColor* color) {
  *color = eFEStatsColor{Unit().Read(kHist0B.control, kSelection)};
}

void CFEStatsDrvTq11::Histogram0BScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {
  Unit().Write(kHist0B.offsets + 4 * channel, offset);
  Unit().Write(kHist0B.scales + 4 * channel, scale);
}

void CFEStatsDrvTq11::Histogram0BScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {
  *offset = Unit().Read(kHist0B.offsets + 4 * channel);
  *scale = Unit().Read(kHist0B.scales + 4 * channel, kWideValue);
}

// There are just two colour spaces here, told apart by a single bit. The value 4 sets it, and any
// other value selects the first space.
void CFEStatsDrvTq11::ColorHistogramConfig(eFEStatsColor color) {
  constexpr eFEStatsColor kSecondSpace{4};
  Switch(kColorHistControl, {{8, color == kSecondSpace}});
}

void CFEStatsDrvTq11::ColorHistograLumaThresholdSet(std::uint32_t index, std::uint16_t level) {
  Unit().Write(kColorHistThresholds + 4 * index, level);
}

// The four words are adjacent, in the order zoom X, pan X, zoom Y, pan Y. GetColorHistConfig reads
// them at +0, +4, +8 and +12, so the order must stay the same in both.
void CFEStatsDrvTq11::ColorHistograZoomPanControl(std::uint32_t zoomX, std::uint32_t panX, std::uint32_t zoomY,
                                                  std::uint32_t panY) {
  Words(kColorHistZoomX, std::array{zoomX, panX, zoomY, panY}.data(), 4);
}

// Reaches the hardware's memory in the selected bank at once, unlike the set-up tables further
// down. Bins are 25 bits wide, which gives a largest count of 33554431.
void CFEStatsDrvTq11::ColorHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) {
  constexpr unsigned kBinBits = 25;
  ResultTable(kColorHistPort, start & 0xFFF, data, count, write, kBinBits);
}

// Bins are 20 bits wide, so a count ends at 1048575. The start is taken modulo 1024: 0x400 is bin
// 0 again.
void CFEStatsDrvTq11::ComponentHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count,
                                             bool write) {
  constexpr unsigned kBinBits = 20;
  ResultTable(kHistogramPort, start & 0x3FF, data, count, write, kBinBits);
}

void CFEStatsDrvTq11::AFbayerYThdF0Set(std::uint32_t level) { Unit().Write(kAfBayerThreshold[0], level); }

void CFEStatsDrvTq11::AFbayerYThdF1Set(std::uint32_t level) { Unit().Write(kAfBayerThreshold[1], level); }

void CFEStatsDrvTq11::AFcamYThdF0Set(std::uint32_t level) { Unit().Write(kAfCameraThreshold[0], level); }

void CFEStatsDrvTq11::AFcamYThdF1Set(std::uint32_t level) { Unit().Write(kAfCameraThreshold[1], level); }

void CFEStatsDrvTq11::AFhiirBayerYThdSet(std::uint32_t level) { Unit().Write(kAfHorizontalIirThreshold, level); }

void CFEStatsDrvTq11::AFviirBayerYThdSet(std::uint32_t level) { Unit().Write(kAfVerticalIirThreshold, level); }

void CFEStatsDrvTq11::AFCamYFiltClipThresSet(std::uint32_t level) { Unit().Write(kAfCameraClip, level); }

void CFEStatsDrvTq11::AFBayerYFiltClipThresSet(std::uint32_t level) { Unit().Write(kAfBayerClip, level); }

// A filter other than 0 or 1 is dropped silently, which keeps the write inside the two threshold
// words.
void CFEStatsDrvTq11::AFbayerYBPThdSet(std::uint16_t filter, std::uint32_t level) {
  if (filter < 2) Unit().Write(kBandPassThresholds + 4 * filter, level);
}

void CFEStatsDrvTq11::AFHorzFiltThdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) {
  Words(kAfHorizontalThresholds, std::array{a, b, c, d}.data(), 4);
}

// The registers have two places for green, the first and the last. Red 10, green 20 and blue 30
// are stored as 20, 10, 30, 20.
void CFEStatsDrvTq11::AFHorzClipThresSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
  Words(kAfHorizontalClips, std::array{green, red, blue, green}.data(), 4);
}

void CFEStatsDrvTq11::LTMCoeffAvgYSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
  Words(kLocalLumaWeights, std::array{red, green, blue}.data(), 3);
}

// Each filter has four taps and each tap a 32-bit word, so a filter takes 16 bytes and filter 2
// starts at +32.
void CFEStatsDrvTq11::AFHorzFiltCoefSet(const std::int16_t taps[4][4]) {
  for (std::uint32_t i = 0; i < 4; ++i) Words(kAfHorizontal + 16 * i, taps[i], 4);
}

void CFEStatsDrvTq11::AFHorzFiltCoefGet(std::int16_t taps[4][4]) {
  for (std::uint32_t i = 0; i < 4; ++i) WordsRead(kAfHorizontal + 16 * i, taps[i], 4);
}

void CFEStatsDrvTq11::AFbayerYCSCCoeffSet(const std::int16_t values[3]) { Words(kAfBayerWeights, values, 3); }

void CFEStatsDrvTq11::AFbayerYCSCCoeffGet(std::int16_t values[3]) { WordsRead(kAfBayerWeights, values, 3); }

void CFEStatsDrvTq11::CCMCoefficientsSet(const std::int16_t values[9]) { Words(kCcm, values, 9); }

void CFEStatsDrvTq11::CCMCoefficientsGet(std::int16_t values[9]) { WordsRead(kCcm, values, 9); }

void CFEStatsDrvTq11::csc2CoefficientsSet(const std::int16_t values[9]) { Words(kCsc2, values, 9); }

void CFEStatsDrvTq11::csc2CoefficientsGet(std::int16_t values[9]) { WordsRead(kCsc2, values, 9); }

// A space or filter outside the table is ignored, since it would pick an address from beyond
// kKernels.
void CFEStatsDrvTq11::SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                        const std::int16_t taps[9]) {
  if (space < 2 && filter < 2) Words(kKernels[space][filter], taps, 9);
}

// For an unknown space or filter the caller's taps stay as they were, so they need a value
// beforehand if the indices are uncertain.
void CFEStatsDrvTq11::GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[9]) {
  if (space < 2 && filter < 2) WordsRead(kKernels[space][filter], taps, 9);
}

// Only the Bayer luma path has band-pass filters. Calls for the other space do nothing and report
// nothing.
void CFEStatsDrvTq11::SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                         const std::int16_t taps[8]) {
  if (space == FE_AF_BAYER_LUMA && filter < 2) Words(kAfBandPassHorizontal[filter], taps, 8);
}

void CFEStatsDrvTq11::SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                        const std::int16_t taps[3]) {
  if (space == FE_AF_BAYER_LUMA && filter < 2) Words(kAfBandPassVertical[filter], taps, 3);
}

// Of the IIR filters, just number 0 is accepted here, where the band-pass methods take 0 and 1.
void CFEStatsDrvTq11::AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[6]) {
  if (space == FE_AF_BAYER_LUMA && filter == 0) Words(kAfHorizontalIir[0], taps, 6);
}

void CFEStatsDrvTq11::AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[6]) {
  if (space == FE_AF_BAYER_LUMA && filter == 0) Words(kAfVerticalIir[0], taps, 6);
}

void CFEStatsDrvTq11::GetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[8]) {
  if (space == FE_AF_BAYER_LUMA && filter < 2) WordsRead(kAfBandPassHorizontal[filter], taps, 8);
}

void CFEStatsDrvTq11::GetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[3]) {
  if (space == FE_AF_BAYER_LUMA && filter < 2) WordsRead(kAfBandPassVertical[filter], taps, 3);
}

void CFEStatsDrvTq11::AFHIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[6]) {
  if (space == FE_AF_BAYER_LUMA && filter == 0) WordsRead(kAfHorizontalIir[0], taps, 6);
}

void CFEStatsDrvTq11::AFVIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[6]) {
  if (space == FE_AF_BAYER_LUMA && filter == 0) WordsRead(kAfVerticalIir[0], taps, 6);
}

// Each pair makes one small number, with the first argument as bit 0 and the second from bit 1 up.
// For a = 1, b = 0, c = 0, d = 1 the two halves are 1 and 2.
void CFEStatsDrvTq11::AFYBPConfigSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
  Unit().SetPair(kAfBandPassConfig, 3, (a & 1) | b << 1, (c & 1) | d << 1);
}

// The three values applied before the matrix fill 12 bytes, and those applied after it follow
// directly.
void CFEStatsDrvTq11::CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  Words(kCcmBefore, before, 3);
  Words(kCcmBefore + 12, after, 3);
}

void CFEStatsDrvTq11::CSC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  Words(kCsc2Before, before, 3);
  Words(kCsc2Before + 12, after, 3);
}

void CFEStatsDrvTq11::CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]) {
  WordsRead(kCcmBefore, before, 3);
  WordsRead(kCcmAfter, after, 3);
}

void CFEStatsDrvTq11::CSC2OffsetGet(std::int32_t before[3], std::int32_t after[3]) {
  WordsRead(kCsc2Before, before, 3);
  WordsRead(kCsc2After, after, 3);
}

// Negative values are stored in two's complement within 17 bits, so -1 becomes 0x1FFFF. Without
// the mask its sign bits would spill into the upper part of the word.
void CFEStatsDrvTq11::LocalStatOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  Words(kLocalBefore, before, 3, k17Bits);
  Words(kLocalBefore + 12, after, 3, k17Bits);
}

void CFEStatsDrvTq11::LocalStatCCMSet(const std::int32_t matrix[9]) { Words(kLocalCcm, matrix, 9, k17Bits); }

// Six groups of three words, 12 bytes apart, so the last group starts at +60. The values are cut
// to 16 bits, and -1 is stored as 0xFFFF.
void CFEStatsDrvTq11::AWBAEStatsDBOffsetSet(const std::int32_t values[6][3]) {
  for (std::uint32_t i = 0; i < 6; ++i) Words(kDbOffsets + 12 * i, values[i], 3, 0xFFFF);
}

void CFEStatsDrvTq11::AWBAEStatsDBGainSet(const std::int32_t values[6][3]) {
  for (std::uint32_t i = 0; i < 6; ++i) Words(kDbGains + 12 * i, values[i], 3, 0xFFFF);
}

void CFEStatsDrvTq11::AWBAEStatsDBOffsetGet(std::int32_t values[6][3]) {
  for (std::uint32_t i = 0; i < 6; ++i) WordsRead(kDbOffsets + 12 * i, values[i], 3, 0xFFFF);
}

void CFEStatsDrvTq11::AWBAEStatsDBGainGet(std::int32_t values[6][3]) {
  for (std::uint32_t i = 0; i < 6; ++i) WordsRead(kDbGains + 12 * i, values[i], 3, 0xFFFF);
}

// Packs four 4-bit choices with `a` at the top: 1, 2, 3, 4 gives 0x1234. The field ends at bit 15,
// so the window's enable in bit 31 is untouched.
void CFEStatsDrvTq11::AWBAEPixelFilterSel(std::uint32_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                          std::uint8_t d) {
  Unit().Set(kAeWindows.Control(window), FieldBits(0, 15), (a & 15) << 12 | (b & 15) << 8 | (c & 15) << 4 | (d & 15));
}

void CFEStatsDrvTq11::TilePixelFilterSel(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
  Unit().Set(kTileFilters, FieldBits(0, 15), (a & 15) << 12 | (b & 15) << 8 | (c & 15) << 4 | (d & 15));
}

// Both intervals are rounded down to multiples of 4, and the horizontal one is at least 8: 18
// becomes 16, while 7 becomes 4 and then 8. The vertical one has no minimum, so 3 becomes 0. The
// horizontal value goes first in the register although it is the second argument.
void CFEStatsDrvTq11::TileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) {
  Unit().SetPair(kTileInterval, 12, std::max(horizontal & ~3, 8), vertical & ~3);
}

void CFEStatsDrvTq11::AFTileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) {
  Unit().SetPair(kAfTileInterval, 12, std::max(horizontal & ~3, 8), vertical & ~3);
}

// An unknown mode selects no outputs at all.
void CFEStatsDrvTq11::AFTileOutSelectSet(eAFTileOutSelMode mode) {
  Unit().Write(kAfTileOutputs, mode < 3 ? kTileOutputSets[mode] : 0);
}

// Switching off writes 0 whatever the mode is. Switching on uses the same sets as
// AFTileOutSelectSet, so passing both methods the same mode keeps the integrals and the outputs
// alike.
void CFEStatsDrvTq11::AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on) {
  Unit().Write(kAfTileIntegrals, on && mode < 3 ? kTileOutputSets[mode] : 0);
}

// Only the lowest bit of the condition is stored. The colour goes in by a separate step, as it is
// a field of three bits and not a switch.
void CFEStatsDrvTq11::PixelFilterConfig(std::uint32_t filter, eFEStatsColor color, eFEStatsPFCondSel condition,
                                        bool flag) {
  Switch(kFilterControl + 4 * filter, {{0, (condition & 1) != 0}, {1, flag}});
  Unit().Set(kFilterControl + 4 * filter, kSelection, color);
}

void CFEStatsDrvTq11::PixelFilterLumaMinMaxConfig(std::uint32_t filter, std::uint16_t min, std::uint16_t max) {
  Unit().Write(kFilterLumaRange + 4 * filter, PairWord(min, max));
}

void CFEStatsDrvTq11::PixelFilterWinConfig(std::uint32_t filter, std::uint16_t c1Min, std::uint16_t c1Max,
                                           std::uint16_t c2Min, std::uint16_t c2Max, std::uint32_t c1Delta,
                                           std::uint32_t c2Delta, std::uint32_t offset, std::uint32_t distanceMax) {
  // The deltas are cut to 17 bits here, while the offset and the largest distance go in whole.
  const std::uint32_t words[] = {
      PairWord(c1Min, c1Max), PairWord(c2Min, c2Max), c1Delta & k17Bits, c2Delta & k17Bits, offset, distanceMax};
  // The registers are grouped by kind and not by filter. A group spans 32 bytes, room for eight
  // filters of 4 bytes, so word 2 of filter 3 is at 64 + 12 = 76 from the first.
  for (std::uint32_t i = 0; i < 6; ++i) Unit().Write(kFilterC1Range + 32 * i + 4 * filter, words[i]);
}

void CFEStatsDrvTq11::AFLutMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) {
  Table(kAfLutPort, 0, start, data, count, write);
}

void CFEStatsDrvTq11::SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t start,
                                    std::uint32_t count, bool write) {
  Table(kLinearisationPort, channel == FE_STATS_ALL_CHANNELS ? 0 : channel + 1, start, data, count, write);
}

// Entries are written one by one from index 0, each widened from 16 to 32 bits. With a count below
// the table's size, the remaining entries keep what they had.
void CFEStatsDrvTq11::SetCSCGamma(const std::uint16_t* table, std::uint16_t count) {
  Switch(kGammaControl, {{0, false}});
  for (std::uint32_t i = 0; i < count; ++i) image_->TableWrite(kGammaPort, 0, i, std::array{std::uint32_t{table[i]}});
}

// The first matrix goes into the registers that CCMCoefficientsSet also writes, so whichever of
// the two is called last decides. Bit 0 of the control word is cleared even when `enable` is zero;
// bit 8 alone follows it.
void CFEStatsDrvTq11::CSCSet(const sFEStatCSCConfig* config) {
  Switch(kCscControl, {{8, config->enable != 0}, {0, false}});
  Words(kCcm, config->coefficients[0], 9);
  Words(kCsc, config->coefficients[1], 9);
  Words(kCscLimits, config->coefficients[2], 9);
  Unit().Write(kCscRange, PairWord(config->range[0], config->range[1]));
}

// Collects the values from the places CSCSet put them. The range shares one word, which is split
// into its two halves.
void CFEStatsDrvTq11::CSCGet(sFEStatCSCConfig* config) {
  WordsRead(kCcm, config->coefficients[0], 9);
  WordsRead(kCsc, config->coefficients[1], 9);
  WordsRead(kCscLimits, config->coefficients[2], 9);
  config->range[0] = PairX(Unit().Read(kCscRange));
  config->range[1] = PairY(Unit().Read(kCscRange));
  config->enable = Unit().Read(kCscControl, FieldBit(8));
}

// This generation uses the offsets from index 3 on: entries 3 to 8 are written, and 0 to 2 are
// ignored. The matrix shares its registers with csc2CoefficientsSet.
void CFEStatsDrvTq11::CSC2Set(const sFEStatCSC2Config* config) {
  Switch(kCsc2Control, {{8, config->enable != 0}, {0, false}});
  Words(kCsc2, config->coefficients, 9);
  Words(kCsc2Limits, config->offsets + 3, 6);
  Unit().Write(kCsc2Range, PairWord(config->range[0], config->range[1]));
}

// Entries 0 to 2 of the offsets are not filled and keep the caller's values.
void CFEStatsDrvTq11::CSC2Get(sFEStatCSC2Config* config) {
  WordsRead(kCsc2, config->coefficients, 9);
  WordsRead(kCsc2Limits, config->offsets + 3, 6);
  config->range[0] = PairX(Unit().Read(kCsc2Range));
  config->range[1] = PairY(Unit().Read(kCsc2Range));
  config->enable = Unit().Read(kCsc2Control, FieldBit(8));
}

// Fifteen thresholds separate sixteen levels, each with a 4-bit choice of bins. The pans can be
// negative, so they are cut to 17 bits before they are passed on.
void CFEStatsDrvTq11::SetColorHistConfig(const sFEStatColorHistConfig* config) {
  Words(kColorHistThresholds, config->lumaThreshold, 15);
  Words(kColorHistBins, config->binSelect, 16, 0xF);
  ColorHistograZoomPanControl(config->horizontalZoom, config->horizontalPan & k17Bits, config->verticalZoom,
                              config->verticalPan & k17Bits);
}

void CFEStatsDrvTq11::GetColorHistConfig(sFEStatColorHistConfig* config) {
  WordsRead(kColorHistThresholds, config->lumaThreshold, 15);
  WordsRead(kColorHistBins, config->binSelect, 16);
  // Zoom and pan alternate in the registers, so each is read by itself into its own member.
  WordsRead(kColorHistZoomX + 0, &config->horizontalZoom, 1);
  WordsRead(kColorHistZoomX + 4, &config->horizontalPan, 1);
  WordsRead(kColorHistZoomX + 8, &config->verticalZoom, 1);
  WordsRead(kColorHistZoomX + 12, &config->verticalPan, 1);
}

// Bit 0 is set when neither direction is decimated. Horizontal alone gives bit 1, and both
// together give bits 1 and 2 with bit 0 clear.
void CFEStatsDrvTq11::DecimationConfig(bool horizontal, bool vertical) {
  Switch(kDecimationControl, {{0, !horizontal && !vertical}, {1, horizontal}, {2, vertical}});
}

void CFEStatsDrvTq11::DecimationGet(std::uint8_t* horizontal, std::uint8_t* vertical) {
  *horizontal = Unit().Read(kDecimationControl, FieldBit(1));
  *vertical = Unit().Read(kDecimationControl, FieldBit(2));
}

void CFEStatsDrvTq11::ThumbnailEnable(std::uint16_t index, bool on) {
  Switch(kThumbnailControl + 4 * index, {{0, on}});
}

// Generator and input have separate fields in the control word, and neither reaches bit 0, which
// ThumbnailEnable owns.
void CFEStatsDrvTq11::ThumbnailConfig(std::uint16_t index, eFEStatsThumbnailGenSel generator,
                                      eFEStatsThumbnailInputSel input) {
  Unit().Set(kThumbnailControl + 4 * index, FieldBits(16, 17), generator);
  Unit().Set(kThumbnailControl + 4 * index, kSelection, input);
}

// Factors are first made even, so 5 counts as 4. For 8 by 8 the step is 8 each way, the second
// pair is 8 / 2 + 1 = 5 with its lowest bit dropped, so 4, and the scale is 2^34 / 64 = 2^28. The
// dividend needs 64 bits, and the product of the even factors has to exceed 4 for the scale to fit
// into 32.
void CFEStatsDrvTq11::ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) {
  constexpr std::uint32_t kEvenPair = 0x1FFE1FFE;
  const std::uint32_t x = factorX & ~1, y = factorY & ~1;
  Unit().Write(kThumbnailStep, PairWord(x, y) & kEvenPair);
  Unit().Write(kThumbnailDownsample, PairWord(x / 2 + 1, y / 2 + 1) & kEvenPair);
  Unit().Write(kThumbnailScale, Quotient(std::uint64_t{1} << 34, x * y));
}

void CFEStatsDrvTq11::LocalHistogramConfig(eFEStatsLocalHistInputSel input) {
  Unit().Set(kLocalHistControl, kSelection, input);
}

void CFEStatsDrvTq11::LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) {
  Unit().SetPair(kLocalHistBlock, 13, width, height);
}

// The type of the first pixel goes to both frame descriptions, but the size only to the first.
// StatBESrcFrameSizeSet supplies the other size, so a full set-up needs both calls.
void CFEStatsDrvTq11::Config(std::uint16_t width, std::uint16_t height, eFEFirstPixelType first) {
  for (std::uint32_t size : {kFrameSize, kBackFrameSize}) Unit().Set(size + 4, FieldBits(0, 1), first);
  Unit().SetInPlace(kFrameSize, FieldBits(0, 13), width);
  Unit().Set(kFrameSize, FieldBits(16, 28), height);
}

// Width has 14 bits and height 13, which allows up to 16383 by 8191.
void CFEStatsDrvTq11::StatBESrcFrameSizeSet(std::uint16_t width, std::uint16_t height) {
  Unit().Set(kBackFrameSize, FieldBits(0, 13), width);
  Unit().Set(kBackFrameSize, FieldBits(16, 28), height);
}

// Gives both outputs their buffers but does not switch them on; TileMiscStatDMAOutputEnable does
// that. The row and column counts are in units of four: 1080 rows and 1920 columns become 270 and
// 480.
void CFEStatsDrvTq11::StatsDMATransfer(void* misc, void* tiles, std::uint32_t miscBytes, std::uint32_t tileBytes,
                                       std::uint32_t rows, std::uint32_t columns) {
  Target(kMiscOutput, DmaAddress(misc), miscBytes / 4);
  Target(kTileOutput, DmaAddress(tiles), tileBytes / 4);
  Dma().SetPair(kSumCounts, 13, rows / 4, columns / 4);
}

void CFEStatsDrvTq11::ThumbnailDMATransfer(void* address, std::uint32_t bytes) {
  Dma().Set(kThumbnailOutput, FieldBit(0), address != nullptr);
  Target(kThumbnailOutput, DmaAddress(address), bytes / 2);
}

// The address doubles as the switch: with null the output is turned off, with a buffer it is
// turned on, so no separate enable call is needed.
void CFEStatsDrvTq11::LocalHistogramDMATransfer(void* address, std::uint32_t bytes) {
  Dma().Set(kLocalHistOutput, FieldBit(0), address != nullptr);
  Target(kLocalHistOutput, DmaAddress(address), bytes / 2);
}

void CFEStatsDrvTq11::AFTileDMATransfer(std::uint32_t address, std::uint32_t bytes) {
  Target(kAFTileOutput, address, bytes / 4);
}

void CFEStatsDrvTq11::AFTileDMAOutputEnable(bool on) { Dma().Set(kAFTileOutput, FieldBit(0), on); }

// The two outputs are switched together, as StatsDMATransfer also sets them up together.
void CFEStatsDrvTq11::TileMiscStatDMAOutputEnable(bool on) {
  Dma().Set(kTileOutput, FieldBit(0), on);
  Dma().Set(kMiscOutput, FieldBit(0), on);
}

// Black level and shading regions are kept by their own drivers; the others are read from two
// adjacent words, start and then end. For a component not listed, the caller's rectangle is left
// unchanged.
void CFEStatsDrvTq11::RegionGet(eCFEStatComponent component, sBTRect* region) {
  const auto read = [&](std::uint32_t start) { *region = RegionOf(Unit().Read(start), Unit().Read(start + 4)); };
  switch (component) {
    case CFESTAT_COMPONENT_BLC:
      return blc_.RegionGet(region);
    case CFESTAT_COMPONENT_IBLC:
      return afIblc_.RegionGet(region);
    case CFESTAT_COMPONENT_LSC:
      return lsc_.RegionGet(region);
    case CFESTAT_COMPONENT_COLOR_HIST:
      return read(kColorHistRegion);
    case CFESTAT_COMPONENT_LUMA_SUMS:
      return read(kLumaSumRegion);
    case CFESTAT_COMPONENT_HIST0:
      return read(kHist0.region);
    case CFESTAT_COMPONENT_TILES:
      return read(kTileRegion);
    case CFESTAT_COMPONENT_THUMBNAIL:
      return read(kThumbnailRegion);
    case CFESTAT_COMPONENT_LOCAL_HIST:
      return read(kLocalHistRegion);
    case CFESTAT_COMPONENT_HIST0B:
      return read(kHist0B.region);
    default:
      return;
  }
}
