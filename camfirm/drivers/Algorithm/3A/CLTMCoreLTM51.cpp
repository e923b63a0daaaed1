/*
 * Turns one frame's thumbnail, histograms and exposure data into the hardware's tone tables.
 * Process runs its steps in a fixed order, and they hand results on through members: the scene's
 * measurements yield slope limits, these bound the tone allocation, and the resulting curves are
 * filtered, converted to 16 bits and written for each block. Init must come first, because it
 * builds the display's brightness curve and its inverse, which later steps read. Single frames
 * neither read nor change the filtered curves.
 */
#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"
#include "camfirm/drivers/Algorithm/3A/LTMAllocation.h"
#include "camfirm/drivers/Algorithm/3A/TransferFunctions.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace ltm;

namespace {

constexpr std::uint32_t kBlockSizeMin = 32, kBlockSizeMax = 512, kBlockSizeUnit = 8;
constexpr std::uint32_t kHistogramCountLimit = 1 << 17;
constexpr float kRgbFlareCap = 16;  // bins

// The hardware's table. The grid is padded by one block before it and two after it, in both directions.
constexpr int kPaddingBefore = 1, kPadding = 3;
constexpr std::uint32_t kRowAlignment = 64;
constexpr int kCoefficientCopies = 3, kMatrixEntries = 9 * kCoefficientCopies;
constexpr std::uint16_t kCompStrength = 1024, kUnitCompGain = 4096, kUnityTableEntry = 0x4000;
constexpr std::int32_t kUnitCoefficient = 4096;

// Half a block more than the blocks themselves must fit, for the overlap of the histograms.
std::uint32_t BlocksIn(std::uint32_t length, std::uint32_t most) {
  // The test keeps the unsigned subtraction from wrapping. A length of 47 gives 31 / 32 = 0
  // blocks, 48 gives 1, and 1920 gives 59, which is cut to `most`.
  return length < kBlockSizeMin / 2 ? 0 : std::min((length - kBlockSizeMin / 2) / kBlockSizeMin, most);
}

sLTMBlockAxis AxisOf(std::uint32_t length, std::uint32_t blocks) {
  sLTMBlockAxis axis;
  axis.blocks = blocks;
  // Solves blockSize * (blocks + 1/2) <= length and rounds down to a multiple of 8. With 1920
  // pixels and 8 blocks, 3840 / 17 = 225 becomes 224, and the remainder of 1920 - 1792 = 128 gives
  // a margin of 64. Because the half block fits too, halfGridStart cannot wrap: (128 - 112 + 1) /
  // 2 = 8.
  axis.blockSize = std::min(2 * length / (2 * blocks + 1) / kBlockSizeUnit * kBlockSizeUnit, kBlockSizeMax);
  const std::uint32_t remainder = length - axis.AreaSize();
  axis.margin = (remainder + 1) / 2;
  axis.halfGridStart = (remainder - axis.blockSize / 2 + 1) / 2;
  axis.phase = kFixedOne<16> / 2 - FixedRatio<16>(axis.margin, axis.blockSize);
  return axis;
}

int EntriesPerBlock(bool withMatrix) { return kKnots + (withMatrix ? kMatrixEntries : 0); }

// Row and column count the padding.
std::uint16_t* BlockIn(std::uint16_t* table, const sLTMMetaData& layout, int row, int column) {
  // gridPitch is in bytes, so the row's offset is divided to count 16-bit entries. HeaderWrite
  // must have set the pitch and gridCcmOn before.
  return table + row * layout.gridPitch / sizeof *table + column * EntriesPerBlock(layout.gridCcmOn);
}

std::uint16_t ToEntry(float value) { return Saturate<std::uint16_t>(value * UINT16_MAX); }

// How much of a bin lies below a position that is given in bins.
float ShareBelow(float position, int bin) { return Clamp(position - bin, 0, 1); }

// The previous curve is first stretched by the change of exposure, so that it maps the same light to the same output.
void TemporalFilter(const Curve& current, float exposureChange, float keep, Curve& previous) {
  // The loop overwrites the curve it samples, so it reads from a copy. A `keep` of 0 gives the
  // current curve and 1 the stretched old one. Knots 0 and kBins are left as Init set them.
  const Curve before = previous;
  for (int k = 1; k < kBins; ++k) previous[k] = Lerp(current[k], SampleAt(before, exposureChange * k), keep);
}

}  // namespace

// What the steps of one Process call share besides the members. It refers to the caller's image
// data and histograms, so it must not outlive the call. SceneMeasure fills the fields that have
// defaults.
struct CLTMCoreLTM51::Frame {
  // The bin of the scene's range at which the exposed image reaches white.
  float WhiteBin() const { return kBins / overrange; }

  const sImageMetaData& image;
  const Thumbnail thumbnail;
  const Histograms& histograms;

  float exposure = 1;   // how far the scene's range exceeds the image's
  float overrange = 1;  // the same, but at least 1
  float kernelSide = 0;
  float level = 0;       // lux
  float brightness = 0;  // from 0 in the dark to 1 in daylight
  float highlight = 0;
  Flare flare = {};
};

sLTMBlockGeometry CLTMCoreLTM51::GetLTMBlockSize(std::uint32_t width, std::uint32_t height) {
  std::uint32_t columns = BlocksIn(width, kColumnsMax);
  // Turns 6 columns into 5 and 2 into 1, before the block size is derived from the count.
  if (columns % 4 == 2) --columns;
  sLTMBlockGeometry geometry = {AxisOf(width, columns), AxisOf(height, BlocksIn(height, kRowsMax))};
  // At 3840 x 2160 the blocks are 448 x 328, so a histogram block has 672 x 492 = 330624 pixels. A
  // shift of 1 leaves 165312, still above 131072, and a shift of 2 leaves 82656.
  const std::uint32_t pixels = geometry.x.HistogramBlockSize() * geometry.y.HistogramBlockSize();
  while (pixels >> geometry.shift >= kHistogramCountLimit) ++geometry.shift;
  return geometry;
}

std::uint16_t CLTMCoreLTM51::ComputeLUTOutAlignedWidth(std::uint32_t entries, std::uint32_t alignment) {
  return static_cast<std::uint16_t>(QuotientUp(entries, alignment / 2) * (alignment / 2));
}

int CLTMCoreLTM51::Init(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
  // A repeated call also returns 0 but ignores its arguments. A new size then has to go through
  // Reset and a new mode through SetMode, unless DeInit comes first.
  if (!initialised_) LTMInit_LTM51(width, height, mode);
  initialised_ = true;
  return 0;
}

int CLTMCoreLTM51::Reset(std::uint16_t width, std::uint16_t height) {
  if (initialised_) LTMReset_LTM51(width, height);
  return 0;
}

void CLTMCoreLTM51::Reset() {
  std::memset(fieldOfView_, 0, sizeof fieldOfView_);
  std::ranges::fill(blockCurves_, Curve{});
}

void CLTMCoreLTM51::setFOVCoordinates(const float corners[4][2]) {
  std::memcpy(fieldOfView_, corners, sizeof fieldOfView_);
}

void CLTMCoreLTM51::LTMInit_LTM51(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
  constexpr float kCentralHalf[4][2] = {{0.25f, 0.25f}, {0.75f, 0.25f}, {0.25f, 0.75f}, {0.75f, 0.75f}};
  mode_ = mode;
  // Has to precede perceptualAdp, which takes displayRange and displayBlack from the tuning
  // restored here.
  LTMReset_LTM51(width, height);
  knotWeights_.fill(1);

  Bins evenly;
  evenly.fill(1.0f / kBins);
  perceptualAdp(params_.displayRange, params_.displayBlack, evenly, perceptualCurve_, false);
  // Inverts the curve by lookup: baseCurve_ first gets evenly spaced brightnesses, and interpLTC
  // then replaces each with the output level that yields it. FullBrightness reads the end of
  // perceptualCurve_, which must be complete by now.
  for (int k = 0; k < kKnots; ++k) baseCurve_[k] = kKnotPositions[k] * FullBrightness();
  interpLTC(perceptualCurve_, kKnotPositions, baseCurve_, baseCurve_);

  std::ranges::fill(previousCurves_, kKnotPositions);
  previousMeanCurve_ = kKnotPositions;
  filteredGlobalLut_ = kGlobalPositions;
  heldRgbCurve_ = transfer_.bt709;
  setFOVCoordinates(kCentralHalf);
}

void CLTMCoreLTM51::LTMReset_LTM51(std::uint16_t width, std::uint16_t height) {
  geometry_ = GetLTMBlockSize(width, height);
  // Even an image too small for a block gets a grid of 1 x 1, so that the mean over the blocks
  // never divides by zero and GridWrite's clamped indices stay valid.
  grid_ = {std::max<int>(geometry_.x.blocks, 1), std::max<int>(geometry_.y.blocks, 1)};
  params_ = {};
  // The next frame counts as the first again and gets a unity table. The filtered curves are kept,
  // and with previousExposure_ at 0 GridWrite will not stretch them.
  filtersPrimed_ = firstFrameDone_ = false;
  previousExposure_ = 0;
}

int CLTMCoreLTM51::Process(const sImageMetaData& image, const fdLTMMetaData& faces, const sLTMStatistics& statistics,
                           const sLensShadingMeta*, sLTMMetaData& out) {
  if (!initialised_) return kFailed;
  // Comes before the bypass test, so a bypassed frame still gets the grid's layout and, if it is
  // the first, the unity table, although the call returns kFailed.
  HeaderWrite(image, out);
  out.firstFrame = !std::exchange(firstFrameDone_, true);
  if (out.firstFrame) std::ranges::fill(out.unityTable, kUnityTableEntry);
  if (mode_ == LTM_MODE_BYPASS) return kFailed;

  Frame frame = {image,
                 {statistics.thumbnail, statistics.samplesPerPixel, grid_, image.thumbnailDoubling,
                  FixedToFloat<8>(image.thumbnailGain), FixedToFloat<8>(image.thumbnailLumaGain)},
                 statistics.histograms};
  if (image.gamutBoundaryEnable && !image.singleFrame) out.gamutBoundaryRatio = gamutBoundaryRatio(frame.thumbnail);
  SceneMeasure(frame);
  // Where a wide range leaves many pixels in the dark, the blocks' curves work in a partly encoded domain.
  const float dark = std::min(1.0f, 4 * scene_.luma[0]) * (frame.overrange - 1) / 8 * scene_.darkRatio;
  // With scene_.luma[0] at 0.25 or more, an overrange of 5 and a darkRatio of 0.5, `dark` is 1 * 4
  // / 8 * 0.5 = 0.25. At an overrange of 1 it is 0, and the global table starts out linear.
  makeScaleGlobLUT(std::min(1.0f, dark) * frame.brightness);
  SlopeLimitsModel(frame);
  // Needs the slope limits and the scale curve from the two steps above. It may also change
  // globalLut_, so the global curves are written only after it.
  ToneAllocate(frame);
  GlobalCurvesWrite(frame, out);
  if (image.spatialCcm) ColourPrepare(image, faces);
  GridWrite(image, out);
  // Copies the matrices that GridWrite has put into the first table, so it has to follow.
  calcBracketHDR_LTC(out);
  if (!image.singleFrame) filtersPrimed_ = true;
  return 0;
}

void CLTMCoreLTM51::HeaderWrite(const sImageMetaData& image, sLTMMetaData& out) const {
  out.gridCcmOn = image.spatialCcm;
  out.gridPitch = sizeof *out.gridData *
                  ComputeLUTOutAlignedWidth((grid_.columns + kPadding) * EntriesPerBlock(out.gridCcmOn), kRowAlignment);
  out.gridKind = mode_;
  out.blockWidth = geometry_.x.blockSize;
  out.blockHeight = geometry_.y.blockSize;
  out.phaseX = geometry_.x.phase;
  out.phaseY = geometry_.y.phase;
  out.gridCols = grid_.columns;
  out.gridRows = grid_.rows;
  out.compGainCount = kCompStrength;
  out.compGainMode = 0;
  std::ranges::fill(out.compGains, kUnitCompGain);
  out.gamutBoundaryRatio = 0;
  out.rgbToneCurveWritten = false;
}

void CLTMCoreLTM51::SceneMeasure(Frame& frame) {
  const sImageMetaData& image = frame.image;
  calculateThumbRGB(frame.thumbnail, perceptualCurve_, params_.highlightCompression, params_.blockToSceneMix, peaks_);

  const float exposure = image.exposureRatio * image.adaptationFactor * image.brightnessScale * image.sceneFactor;
  // A product that is zero, negative, infinite or not a number is replaced by 1.
  frame.exposure = exposure > 0 && std::isfinite(exposure) ? exposure : 1;
  frame.overrange = std::max(1.0f, frame.exposure);
  // Shrinks as the exposure grows: about 2^-1.8 = 0.29 at an exposure of 1, and 2^-4.85 = 0.035 at
  // 8.
  frame.kernelSide = std::exp2(-0.435f * frame.exposure - 1.3651f);
  generateGlobalHistFromThumbnail(frame.thumbnail, frame.exposure, frame.kernelSide, scene_);
  frame.level = std::max<float>(params_.levelFloor, image.sceneLevel);
  frame.brightness = Clamp((frame.level - params_.levelLow) / (params_.levelHigh - params_.levelLow), 0, 1);

  frame.highlight = HighlightLevel(frame.histograms);
  Flare& flare = frame.flare = calculateSceneFlare(frame.histograms, frame.highlight, params_.flareFraction,
                                                   params_.flareCap, image.genRGBToneCurve);
  // Caps the level itself first, and then its value relative to the exposure ratio. A level of 2
  // at a ratio of 0.25 becomes 8 bins, which stands for the RGB tone curve but is otherwise cut to
  // flareCap.
  flare.level = std::min<float>(flare.level, params_.flareCap);
  flare.effectiveLevel =
      std::min(Quotient(flare.level, image.exposureRatio), image.genRGBToneCurve ? kRgbFlareCap : params_.flareCap);
  if (image.genRGBToneCurve && image.flashLit) flare.strength *= std::min(1.0f, image.baseLevel / params_.levelHigh);
}

// The blocks' curves will be followed by the global table, so the scale curve undoes that.
void CLTMCoreLTM51::makeScaleGlobLUT(float encodedShare) {
  for (int i = 0; i <= kGlobalSteps; ++i) globalLut_[i] = Lerp(kGlobalPositions[i], transfer_.bt709[i], encodedShare);
  // Looks the table up backwards, for the position at which globalLut_ reaches each base value.
  // Flare is taken out of globalLut_ only later, so the blocks' curves do not undo that part.
  for (int k = 0; k < kKnots; ++k) scaleCurve_[k] = interpolate(globalLut_, kGlobalPositions, baseCurve_[k]);
}

void CLTMCoreLTM51::SlopeLimitsModel(const Frame& frame) {
  const float t = frame.brightness;
  float adaptation, black, gain, excessGain;
  if (frame.image.genRGBToneCurve) {
    adaptation = frame.level / 3.14f;
    black = params_.darkAdaptation * adaptation;
    gain = params_.shadowProtection * ((1 - frame.highlight) * params_.highlightWeight + 1) * t + 1;
    excessGain = (0.5f * t + 1) / frame.overrange;
  } else {
    // In the dark the scene is taken to look like the display.
    const Flare& flare = frame.flare;
    const float glare = std::min(1.0f, flare.level * flare.strength) * flare.level / kBins * frame.level;
    adaptation = Lerp(params_.displayRange, frame.level, t);
    black = Lerp(params_.displayBlack, std::min(glare, frame.highlight * params_.highlightLevelScale), t);
    // The boost falls from 1.1 without highlights to 1 with full ones. With the default
    // highlightGain, the gain is 1.1 at a highlight of 0, 1.05 at 0.5 and 1.2 at 1.
    const float highlight = std::min(1.0f, frame.highlight * frame.overrange), boost = (1 - highlight) / 10 + 1;
    gain = std::max(1.0f, params_.highlightGain * highlight) * boost;
    excessGain = std::max(1.0f, params_.shadowGain * highlight) / frame.overrange * boost;
  }
  // Writes the scene's limits, which the next call needs to derive those of the blocks.
  perceptualAdp2(adaptation * frame.exposure, black, adaptation / kBins, scene_.exposedLuma, scene_.curve,
                 params_.slopeLimitFactor, sceneLimits_);
  calculateHighlightSceneModel(adaptation, frame.exposure, gain, excessGain, sceneLimits_, blockLimits_);
  for (int k = 0; frame.image.hdr && k < kBins; ++k) {
    sceneLimits_[k] *= knotWeights_[k];
    blockLimits_[k] *= knotWeights_[k];
  }
  if (frame.image.genRGBToneCurve) return;
  const float light = std::min(1.0f, std::pow(frame.level / params_.referenceLevel, params_.adaptationExponent));
  SlopeLimitsSoften(frame, ContrastWeight(scene_.luma) * gain * light);
}

// A flat or dim scene gives the model little to go by, so the limits move towards those of plain exposure.
void CLTMCoreLTM51::SlopeLimitsSoften(const Frame& frame, float weight) {
  if (weight >= 1) return;
  const float white = frame.WhiteBin();
  const auto exposed = [&](int knot) { return SampleAt(perceptualCurve_, knot * frame.overrange); };
  for (int k = 0; k < kBins; ++k) {
    float slope = perceptualCurve_[k + 1] - perceptualCurve_[k];
    // With white at 21.3, bins 0 to 21 take the steeper of the plain and the exposed slope, bin 22
    // keeps 0.7 of its plain slope, and the bins above keep all of theirs.
    if (k < white) slope = std::max(slope, exposed(k + 1) - exposed(k));
    if (k == static_cast<int>(white) + 1) slope *= 1 - (white - std::floor(white));
    sceneLimits_[k] = Lerp(slope, sceneLimits_[k], weight);
    blockLimits_[k] = Lerp(slope, blockLimits_[k], weight);
  }
}

void CLTMCoreLTM51::ToneAllocate(const Frame& frame) {
  const bool rgb = frame.image.genRGBToneCurve;
  const float exponent =
      rgb ? Lerp(params_.highlightSplitDark, params_.highlightSplitBright, frame.brightness) : params_.highlightSplit;
  const AllocationModel model = {frame.exposure, frame.kernelSide, params_.smoothingPasses,
                                 exponent,       FullBrightness(), scaleCurve_};

  // The bins up to white keep their contrast if the budget allows, and the shadows among them in any case, except for
  // what flare takes.
  const float shadows = frame.WhiteBin() * (rgb ? params_.shadowProtectionRgb : params_.shadowProtection);
  // With an effective level of 1.5 and a strength of 0.8, bin 0 keeps 0.2, bin 1 keeps 1 - 0.5 *
  // 0.8 = 0.6, and higher bins keep everything.
  const auto withoutFlare = [&](int k) { return 1 - ShareBelow(frame.flare.effectiveLevel, k) * frame.flare.strength; };
  Bins highlightMask, mask, globalGains, unusedGains;
  for (int k = 0; k < kBins; ++k) {
    highlightMask[k] = ShareBelow(frame.WhiteBin(), k);
    mask[k] = highlightMask[k] * ShareBelow(shadows, k) * (rgb ? 1 : withoutFlare(k));
  }
  Curve global;
  brightnessAllocTone(model,
                      {scene_.luma, peaks_.scene.brightness, peaks_.scene.luma, sceneLimits_, highlightMask, mask},
                      false, global, globalGains);

  // The mask is reused for the blocks. For the RGB tone curve it is scaled by the ratio of the
  // scene's limits to the blocks'. Otherwise only the lowest flareCap bins change, to the whole
  // image's gains less the flare.
  if (rgb) {
    for (int k = 0; k < kBins; ++k) mask[k] *= Quotient(sceneLimits_[k], blockLimits_[k]);
  } else {
    for (int k = 0; k < params_.flareCap; ++k) mask[k] = globalGains[k] * withoutFlare(k);
    updateGlobalLUTWithFlareSubtraction(frame, global);
  }

  // Cleared because the loop adds to it. The mean is taken before levelSmooth, so it averages the
  // unsmoothed curves.
  meanCurve_ = {};
  for (int block = 0; block < grid_.Blocks(); ++block) {
    const Peak& peak = peaks_.blocks[block];
    brightnessAllocTone(model,
                        {frame.histograms.blocks[block], peak.brightness, peak.luma, blockLimits_, globalGains, mask},
                        true, blockCurves_[block], unusedGains);
    for (int k = 0; k < kKnots; ++k) meanCurve_[k] += blockCurves_[block][k];
  }
  for (float& value : meanCurve_) value /= grid_.Blocks();
  levelSmooth(BlockCurves(), grid_, false);
  Compensate(meanCurve_, frame.image.exposureBias);
  for (Curve& curve : BlockCurves()) Compensate(curve, frame.image.exposureBias);
}

void CLTMCoreLTM51::updateGlobalLUTWithFlareSubtraction(const Frame& frame, const Curve& globalBrightness) {
  const float brightness = SampleAt(globalBrightness, frame.flare.effectiveLevel);
  // Turns the brightness that flare has on the whole image's curve back into an output level, by
  // way of scaleCurve_.
  const float output = SampleAt(scaleCurve_, kBins * brightness / FullBrightness());
  const float level = (std::sqrt(frame.overrange - 1) * frame.brightness + 1) * output * frame.image.exposureBias;
  makeScaleGTC(globalLut_, std::min(level, 0.5f), frame.flare.strength);
}

void CLTMCoreLTM51::GlobalCurvesWrite(const Frame& frame, sLTMMetaData& out) {
  const sImageMetaData& image = frame.image;
  if (image.genRGBToneCurve) {
    generateRGBToneCurve(frame.flare, frame.brightness, BlockCurves(), globalLut_, rgbCurve_);
    if (image.hlg) modifyGlobalCurvesForHLGEncoding(transfer_, globalLut_, rgbCurve_);
  }

  // A strength of 192 keeps 0.75 of the filtered curve. The limit stops the weight from passing 1.
  const float keep = FixedToFloat<8>(std::min(image.temporalStrength, kFullStrength));
  for (int i = 0; !image.singleFrame && i <= kGlobalSteps; ++i)
    filteredGlobalLut_[i] = Lerp(globalLut_[i], filteredGlobalLut_[i], keep);
  std::ranges::transform(image.singleFrame ? globalLut_ : filteredGlobalLut_, out.globalCurve, ToEntry);
  if (!image.genRGBToneCurve) return;

  out.rgbToneCurveWritten = true;
  // In the held state the curve stored last goes on being written. In the stopped state the
  // written entries are replaced below, but the stored curve still follows the frames.
  if (!image.singleFrame && image.rgbToneCurveState != RGB_TONE_CURVE_HELD) heldRgbCurve_ = rgbCurve_;
  std::ranges::transform(image.singleFrame ? rgbCurve_ : heldRgbCurve_, out.rgbToneCurve, ToEntry);
  if (image.rgbToneCurveState != RGB_TONE_CURVE_STOPPED) return;
  for (int i = 0; i < kGlobalSteps; ++i)
    out.rgbToneCurve[i] = ToEntry(image.hlg ? HlgEncode(kGlobalPositions[i]) : transfer_.bt709[i]);
  out.rgbToneCurve[kGlobalSteps] = UINT16_MAX;
}

void CLTMCoreLTM51::ColourPrepare(const sImageMetaData& image, const fdLTMMetaData& faces) {
  Matrix ccm;
  std::ranges::transform(image.ccm, ccm.begin(),
                         [](std::uint16_t bits) { return FixedToFloat<12>(FromOnesComplement(bits)); });
  const sImageMetaData::Gains& target = image.slowSyncFlash ? image.flashGains : image.targetGains;
  // A gain that is not positive gives a neutral ratio of 1, which also avoids dividing by zero.
  const auto ratio = [](float to, float from) { return to > 0 && from > 0 ? to / from : 1; };
  matrix_ =
      ccmWithNewWhitePoint(ccm, ratio(target.front(), image.gains.front()), ratio(target.back(), image.gains.back()));
  // The flash map replaces the faces as the source of the weights, and ccmStrength is not applied.
  if (image.slowSyncFlash) return calculateSpatialCCMWeightMapForSlowSyncFlash(image.flashMap, grid_, matrixWeights_);

  const sBTRect area = {geometry_.x.margin, geometry_.y.margin, geometry_.x.AreaSize(), geometry_.y.AreaSize()};
  // The descriptor's count can exceed the array, since CLTMDrv copies it unchanged, so the span is
  // limited here.
  calculateSpatialCCMWeightMap({faces.faces, std::min(faces.descriptor.faceCount, faces.kFacesMax)}, area, grid_,
                               matrixWeights_);
  for (float& weight : matrixWeights_) weight *= FixedToFloat<8>(image.ccmStrength);
}

void CLTMCoreLTM51::BlockMatrixWrite(int block, std::uint16_t* out) const {
  for (std::size_t i = 0; i < matrix_.size(); ++i) {
    // Indices 0, 4 and 8 are the diagonal, so a weight of 0 gives the identity matrix. At a weight
    // of 0.5, a diagonal entry of 6000 becomes (4096 + 6000) / 2 = 5048.
    const float coefficient = Lerp<float>(i % 4 == 0 ? kUnitCoefficient : 0, matrix_[i], matrixWeights_[block]);
    out = std::fill_n(out, kCoefficientCopies, ToOnesComplement(Saturate<std::int16_t>(coefficient)));
  }
}

void CLTMCoreLTM51::GridWrite(const sImageMetaData& image, sLTMMetaData& out) {
  if (!image.singleFrame) {
    const auto exposure = static_cast<float>(image.exposureProduct);
    // If the exposure doubles from 100 to 200, the change is 0.5 and knot k takes the old value at
    // k / 2, where the same light used to fall. Without a previous exposure, as after a reset,
    // nothing is stretched.
    const float change = exposure > 0 && previousExposure_ > 0 ? previousExposure_ / exposure : 1;
    const float keep = FixedToFloat<8>(std::min(image.temporalStrength, kFullStrength));
    previousExposure_ = exposure;
    // Outside bracketed HDR a `keep` of 0 makes the stored mean follow the current frame, so that
    // a switch to bracketed HDR starts from a recent curve. During bracketed HDR the blocks'
    // filters pause.
    TemporalFilter(meanCurve_, change, image.bracketedHdr ? keep : 0, previousMeanCurve_);
    for (int block = 0; !image.bracketedHdr && block < grid_.Blocks(); ++block)
      TemporalFilter(blockCurves_[block], change, keep, previousCurves_[block]);
  }

  const Curve& mean = image.singleFrame ? meanCurve_ : previousMeanCurve_;
  const Curve* curves = image.singleFrame ? blockCurves_ : previousCurves_;
  for (int row = 0; row < grid_.rows + kPadding; ++row) {
    for (int column = 0; column < grid_.columns + kPadding; ++column) {
      // The padding repeats the nearest edge block. With 8 columns the table has 11: columns 0 and
      // 1 take block column 0, and columns 8, 9 and 10 take block column 7.
      const int block = Clamp(row - kPaddingBefore, 0, grid_.rows - 1) * grid_.columns +
                        Clamp(column - kPaddingBefore, 0, grid_.columns - 1);
      std::uint16_t* entries = BlockIn(out.gridData, out, row, column);
      std::ranges::transform(image.bracketedHdr ? mean : curves[block], entries, ToEntry);
      if (out.gridCcmOn) BlockMatrixWrite(block, entries + kKnots);
    }
  }
  std::ranges::transform(meanCurve_, out.curveParams, ToEntry);
}

// The second table, for bracketed exposures, has the same matrices but leaves the tones alone.
void CLTMCoreLTM51::calcBracketHDR_LTC(sLTMMetaData& out) const {
  for (int row = 0; row < grid_.rows + kPadding; ++row) {
    for (int column = 0; column < grid_.columns + kPadding; ++column) {
      std::uint16_t* entries = BlockIn(out.gridData2, out, row, column);
      // The ramp is linear. Saturation is needed because 2^16 is one more than an entry can hold.
      for (int k = 0; k < kKnots; ++k) entries[k] = Saturate<std::uint16_t>(k * (kFixedOne<16> / kBins));
      if (out.gridCcmOn)
        std::copy_n(BlockIn(out.gridData, out, row, column) + kKnots, kMatrixEntries, entries + kKnots);
    }
  }
}
