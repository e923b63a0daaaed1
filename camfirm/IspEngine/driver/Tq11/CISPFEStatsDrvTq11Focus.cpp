// The focus windows and their filters.
#include "camfirm/IspEngine/driver/Tq11/CISPFEStatsDrvTq11.h"
#include "camfirm/drivers/FE/StatsRegisters.h"

using namespace StatsRegisters;

namespace {

// Changes one field in the control word of each focus window and leaves the other fields to the
// setters that own them.
void AllWindowsSet(const BlockRegisters& regs, RegisterField field, bool on) {
  for (std::uint32_t window = 0; window < kAfWindows.count; ++window) regs.Set(kAfWindows.Control(window), field, on);
}

// The first register of a filter's coefficients, or 0 if there is no such filter.
std::uint32_t BayerFilter(std::span<const std::uint32_t> filters, eFEAF2DFitlerColorSpace space, std::uint16_t filter) {
  // Offset 0 can serve as "none" because no filter's coefficients start there. The setters and
  // getters below test for it, so an unknown filter or a wrong colour space makes a setter write
  // nothing and a getter leave the caller's array unchanged, without an error.
  return space == FE_AF_BAYER_LUMA && filter < filters.size() ? filters[filter] : 0;
}

std::uint32_t SquareFilter(eFEAF2DFitlerColorSpace space, std::uint16_t filter) {
  // A camera luma filter with too high an index falls through to BayerFilter, which rejects it
  // because of its colour space and returns 0.
  if (space == FE_AF_CAMERA_LUMA && filter < std::size(kAfCamera2D)) return kAfCamera2D[filter];
  return BayerFilter(kAfBayer2D, space, filter);
}

}  // namespace

// Windows

void CISPFEStatsDrvTq11::AFCongfig(std::uint32_t window, bool on) {
  // The window number is not checked; it must be below kAfWindows.count.
  regs_.Set(kAfWindows.Control(window), kWindowOn, on);
  // The kAfCounts field is cleared whether the window goes on or off, so any counting has to be
  // switched on again after this call.
  regs_.Set(kAfWindows.Control(window), kAfCounts, 0);
}

void CISPFEStatsDrvTq11::AFWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                                         std::uint16_t y1) {
  // Takes the two corners, not a corner and a size. Start and end lie in separate registers,
  // EndDistance apart; AFWindowGet reads them back with the same layout.
  regs_.RegionSet(kAfWindows.Start(window), {x0, y0, x1, y1}, BlockRegisters::kXY, kAfWindows.EndDistance());
}

// A window's control word is shared by several setters: bits 0 to 3 belong to this one, 4 and 5 to
// AFBayerYSumModeSet, 6 and 7 to AFCamYSumModeSet, and 12 to 15 to
// AFBayerY_FIRBP_HIIR_VIIR_SumModeSet. Each writes only its own bits, so their order does not
// matter.
void CISPFEStatsDrvTq11::AFHorzFiltSumModeSet(std::uint16_t windowMask, bool a, bool b, bool c, bool d) {
  // Bit w of the mask selects window w: a mask of 0x5 changes windows 0 and 2, and the others keep
  // their modes. Mask bits beyond the last window are ignored.
  for (std::uint32_t window = 0; window < kAfWindows.count; ++window)
    if (windowMask >> window & 1) regs_.BitsSet(kAfWindows.Control(window), {0, 1, 2, 3}, {a, b, c, d});
}

void CISPFEStatsDrvTq11::AFBayerYSumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b) {
  // Only the lowest bit of each argument counts, so 1 and 3 switch on, while 2 switches off.
  regs_.BitsSet(kAfWindows.Control(window), {4, 5}, {a & 1, b & 1});
}
void CISPFEStatsDrvTq11::AFCamYSumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b) {
  regs_.BitsSet(kAfWindows.Control(window), {6, 7}, {a & 1, b & 1});
}
void CISPFEStatsDrvTq11::AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b,
                                                             std::uint8_t c, std::uint8_t d) {
  regs_.BitsSet(kAfWindows.Control(window), {12, 13, 14, 15}, {a & 1, b & 1, c & 1, d & 1});
}
// This switch and the next three act on all focus windows at once, unlike the sum modes above.
// StatsAFHdrUpdate later reads kAfSum and kAfSum2 back from the control words to report which
// windows deliver these sums.
void CISPFEStatsDrvTq11::AFSumEnableSet(bool on) { AllWindowsSet(regs_, kAfSum, on); }
void CISPFEStatsDrvTq11::AFSum2EnableSet(bool on) { AllWindowsSet(regs_, kAfSum2, on); }
void CISPFEStatsDrvTq11::AFCountValidPixEnableSet(bool on) { AllWindowsSet(regs_, kAfCount, on); }
void CISPFEStatsDrvTq11::AFCountCamYValidPixEnableSet(bool on) { AllWindowsSet(regs_, kAfCameraCount, on); }

// The tiles' control word has the layout of a window's.
void CISPFEStatsDrvTq11::AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d) {
  regs_.BitsSet(kAfTileControl, {0, 1, 2, 3}, {a, b, c, d});
}
void CISPFEStatsDrvTq11::AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f) {
  // Covers in one call what takes two for a window: the first two switches match
  // AFBayerYSumModeSet, the last four AFBayerY_FIRBP_HIIR_VIIR_SumModeSet.
  regs_.BitsSet(kAfTileControl, {4, 5, 12, 13, 14, 15}, {a, b, c, d, e, f});
}
void CISPFEStatsDrvTq11::AFTileConfigCamYSumModeSet(bool a, bool b) { regs_.BitsSet(kAfTileControl, {6, 7}, {a, b}); }
void CISPFEStatsDrvTq11::AFTileCountValidPixEnableSet(bool on) { regs_.Set(kAfTileControl, kAfCount, on); }
void CISPFEStatsDrvTq11::AFTileCountCamYValidPixEnableSet(bool on) { regs_.Set(kAfTileControl, kAfCameraCount, on); }

// Modes of the filters

void CISPFEStatsDrvTq11::AFInSelSet(std::uint32_t input) { regs_.Set(kAfInput, FieldBit(8), input); }
// The register holds a bypass bit, hence the negation.
void CISPFEStatsDrvTq11::AFLutEnable(bool on) { regs_.Set(kAfLutControl, kBypass, !on); }
// The filters share one enable register: bits 4 to 7 are set here, 8 and 9 for camera luma, 10 and
// 11 for Bayer luma, 12 and 13 for the band passes, and 14 and 15 for the two IIR filters. A bit
// set by one setter survives calls of the others.
void CISPFEStatsDrvTq11::AFHorzFiltEnableSet(bool a, bool b, bool c, bool d) {
  regs_.BitsSet(kAfFilterEnables, {4, 5, 6, 7}, {a, b, c, d});
}
void CISPFEStatsDrvTq11::AFCamYFiltEnableSet(bool a, bool b) { regs_.BitsSet(kAfFilterEnables, {8, 9}, {a, b}); }
void CISPFEStatsDrvTq11::AFBayerYFiltEnableSet(bool a, bool b) { regs_.BitsSet(kAfFilterEnables, {10, 11}, {a, b}); }
void CISPFEStatsDrvTq11::AFBayerYBPFiltEnableSet(bool a, bool b) { regs_.BitsSet(kAfFilterEnables, {12, 13}, {a, b}); }
void CISPFEStatsDrvTq11::AFBayerYHIIRFiltEnableSet(bool on) { regs_.Set(kAfFilterEnables, FieldBit(14), on); }
void CISPFEStatsDrvTq11::AFBayerYVIIRFiltEnableSet(bool on) { regs_.Set(kAfFilterEnables, FieldBit(15), on); }
void CISPFEStatsDrvTq11::AFFiltIIRBoundarySet(std::uint8_t mode) { regs_.Set(kAfIirBoundary, FieldBit(0), mode); }
void CISPFEStatsDrvTq11::AFCamYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
  regs_.BitsSet(kAfCameraOutput, {0, 1, 4, 5}, {a, b, c, d});
}
void CISPFEStatsDrvTq11::AFBayerYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d,
                                                   std::uint8_t e, std::uint8_t f) {
  // The bits left out here, 2, 3, 5, 10, 11 and 13, belong to
  // AFBayerY_FIRBP_VIIR_OutputFunctionSet. The two sets do not overlap, so the setters can be
  // called in either order.
  regs_.BitsSet(kAfBayerOutput, {0, 1, 4, 8, 9, 12}, {a, b, c, d, e, f});
}
void CISPFEStatsDrvTq11::AFBayerY_FIRBP_VIIR_OutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                                               std::uint8_t d, std::uint8_t e, std::uint8_t f) {
  regs_.BitsSet(kAfBayerOutput, {2, 3, 5, 10, 11, 13}, {a, b, c, d, e, f});
}

void CISPFEStatsDrvTq11::AFYBPConfigSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
  // The first two arguments go to the lower half of the word and the last two to the same places
  // 16 bits higher. With a = 1, b = 2, c = 0 and d = 1 the fields add up to 0x20005.
  regs_.PairSet(kAfBandPassConfig, a, c, {FieldBit(0), FieldBit(16)});
  regs_.PairSet(kAfBandPassConfig, b, d, {FieldBits(1, 2), FieldBits(17, 18)});
}

// Coefficients

void CISPFEStatsDrvTq11::AFbayerYCSCCoeffSet(const std::int16_t weights[3]) {
  regs_.ArraySet(kAfBayerWeights, weights, 3);
}
void CISPFEStatsDrvTq11::AFbayerYCSCCoeffGet(std::int16_t weights[3]) { regs_.ArrayGet(kAfBayerWeights, weights, 3); }

void CISPFEStatsDrvTq11::AFHorzFiltCoefSet(const std::int16_t coefficients[4][4]) {
  // Each coefficient has a 4-byte register of its own, so a row takes 16 bytes. Coefficient 3 of
  // row 2 lies 32 + 12 = 44 bytes after the first.
  for (std::uint32_t row = 0; row < 4; ++row) regs_.ArraySet(kAfHorizontal + 4 * 4 * row, coefficients[row], 4);
}

void CISPFEStatsDrvTq11::AFHorzFiltCoefGet(std::int16_t coefficients[4][4]) {
  for (std::uint32_t row = 0; row < 4; ++row) regs_.ArrayGet(kAfHorizontal + 4 * 4 * row, coefficients[row], 4);
}

void CISPFEStatsDrvTq11::SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                           const std::int16_t coefficients[9]) {
  // Nine coefficients fill a 3 x 3 filter. This is the one filter kind here that also exists for
  // camera luma; the band-pass and IIR setters accept Bayer luma only.
  if (const std::uint32_t offset = SquareFilter(space, filter)) regs_.ArraySet(offset, coefficients, 9);
}

void CISPFEStatsDrvTq11::GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                           std::int16_t coefficients[9]) {
  if (const std::uint32_t offset = SquareFilter(space, filter)) regs_.ArrayGet(offset, coefficients, 9);
}

void CISPFEStatsDrvTq11::SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                            const std::int16_t coefficients[8]) {
  // A band pass is split into 8 horizontal coefficients and 3 vertical ones, which
  // SetAFYBPVertCoeff writes separately. Both calls need the same filter number to describe one
  // filter.
  if (const std::uint32_t offset = BayerFilter(kAfBandPassHorizontal, space, filter))
    regs_.ArraySet(offset, coefficients, 8);
}

void CISPFEStatsDrvTq11::GetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                            std::int16_t coefficients[8]) {
  // Reads the settings back from the image being set up, not from the finished job.
  if (const std::uint32_t offset = BayerFilter(kAfBandPassHorizontal, space, filter))
    regs_.ArrayGet(offset, coefficients, 8);
}

void CISPFEStatsDrvTq11::SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                           const std::int16_t coefficients[3]) {
  if (const std::uint32_t offset = BayerFilter(kAfBandPassVertical, space, filter))
    regs_.ArraySet(offset, coefficients, 3);
}

void CISPFEStatsDrvTq11::GetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                           std::int16_t coefficients[3]) {
  if (const std::uint32_t offset = BayerFilter(kAfBandPassVertical, space, filter))
    regs_.ArrayGet(offset, coefficients, 3);
}

void CISPFEStatsDrvTq11::AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                        const std::int16_t coefficients[6]) {
  // For filter 0 this replaces the one coefficient that Reset leaves other than 0.
  if (const std::uint32_t offset = BayerFilter(kAfHorizontalIir, space, filter))
    regs_.ArraySet(offset, coefficients, 6);
}

void CISPFEStatsDrvTq11::AFHIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                        std::int16_t coefficients[6]) {
  if (const std::uint32_t offset = BayerFilter(kAfHorizontalIir, space, filter))
    regs_.ArrayGet(offset, coefficients, 6);
}

void CISPFEStatsDrvTq11::AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                        const std::int16_t coefficients[6]) {
  if (const std::uint32_t offset = BayerFilter(kAfVerticalIir, space, filter)) regs_.ArraySet(offset, coefficients, 6);
}

void CISPFEStatsDrvTq11::AFVIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                        std::int16_t coefficients[6]) {
  // As in the other getters, the array keeps its old contents if the filter does not exist, so a
  // caller that cannot rule this out should initialise it.
  if (const std::uint32_t offset = BayerFilter(kAfVerticalIir, space, filter)) regs_.ArrayGet(offset, coefficients, 6);
}

// Thresholds

void CISPFEStatsDrvTq11::AFThdModeSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e,
                                      std::uint8_t f) {
  // Six independent one-bit modes in one register; as with the sum modes, only the lowest bit of
  // each argument is used.
  regs_.BitsSet(kAfThresholdModes, {0, 1, 2, 3, 4, 5}, {a & 1, b & 1, c & 1, d & 1, e & 1, f & 1});
}
void CISPFEStatsDrvTq11::AFbayerYThdF0Set(std::uint32_t threshold) { regs_.Set(kAfBayerThreshold[0], threshold); }
void CISPFEStatsDrvTq11::AFbayerYThdF1Set(std::uint32_t threshold) { regs_.Set(kAfBayerThreshold[1], threshold); }
void CISPFEStatsDrvTq11::AFcamYThdF0Set(std::uint32_t threshold) { regs_.Set(kAfCameraThreshold[0], threshold); }
void CISPFEStatsDrvTq11::AFcamYThdF1Set(std::uint32_t threshold) { regs_.Set(kAfCameraThreshold[1], threshold); }
void CISPFEStatsDrvTq11::AFhiirBayerYThdSet(std::uint32_t threshold) {
  regs_.Set(kAfHorizontalIirThreshold, threshold);
}
void CISPFEStatsDrvTq11::AFviirBayerYThdSet(std::uint32_t threshold) { regs_.Set(kAfVerticalIirThreshold, threshold); }
// Replaces the clip value that Reset loads; a later Reset brings that value back.
void CISPFEStatsDrvTq11::AFCamYFiltClipThresSet(std::uint16_t threshold) { regs_.Set(kAfCameraClip, threshold); }
void CISPFEStatsDrvTq11::AFBayerYFiltClipThresSet(std::uint16_t threshold) { regs_.Set(kAfBayerClip, threshold); }

void CISPFEStatsDrvTq11::AFHorzFiltThdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) {
  const std::uint16_t thresholds[] = {a, b, c, d};
  regs_.ArraySet(kAfHorizontalThresholds, thresholds, std::size(thresholds));
}

void CISPFEStatsDrvTq11::AFHorzClipThresSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
  // There are four registers for three colours, because a Bayer mosaic has two green pixels in
  // each 2 x 2 block. Green goes first and last: red 10, green 20 and blue 30 are written as 20,
  // 10, 30, 20.
  const std::uint16_t thresholds[] = {green, red, blue, green};
  regs_.ArraySet(kAfHorizontalClips, thresholds, std::size(thresholds));
}
