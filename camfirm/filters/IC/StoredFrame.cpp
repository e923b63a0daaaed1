/*
 * Copies the sections of a stored frame's host metadata into a frame record, converting scales and
 * widths where the two differ. StoredSettingsTake runs first and sets the common part;
 * StoredReplaySettingsTake then adds to it, replaces the ISP gain and relies on the flash state
 * that the first call has left in the frame. Both take the black level's range gain out of the
 * stored ISP gains. ReplayHostMetaDataConvert works apart from them, between two sets of host
 * metadata, and is driven mostly by a table of byte runs.
 */
#include "camfirm/filters/IC/StoredFrame.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/PixelFormats.h"

namespace ic {
namespace {

using Input = sCIspMetaDataSharedInput;
using RawProc = sCIspMetaDataSharedRawProc;

constexpr std::uint16_t kVersionWithCompanding = 2330;
constexpr std::uint16_t kVersionWithWideGain = 2332;
constexpr std::uint16_t kUnityGainRatio = 0x1000;
constexpr std::uint16_t kUnityGainScale = 0x4000;
constexpr std::int32_t kBlackLevelLimit = 128;
// A pattern in this list leaves `projectorActive` false; any other value makes it true.
constexpr std::uint32_t kProjectorDark[] = {0, 5, 0x1000};

// A run of bytes that goes from a stored record into the replayed frame's.
struct Carried {
  eCISPMetaDataField section;
  std::uint16_t offset;
  std::uint16_t bytes;
  bool versioned = false;  // Only if both sections begin with the same version word.
};

// Each run must lie within its section in both records. The focus report and its words go as one
// run, so those two fields must stay adjacent in RawProc.
constexpr Carried kCarried[] = {
    {kHostMetaProjector, 0, sizeof(sCIspMetaDataSharedProjector)},
    {kHostMetaDepthFace, 28, 16},
    {kHostMetaDepthFace, 56, 18},
    {kHostMetaFaces, 9008, 252, true},
    {kHostMetaFaces, 9272, 8, true},
    {kHostMetaFaces, 9288, 12, true},
    {kHostMetaAttention, 764, 208, true},
    {kHostMetaRawProc, offsetof(RawProc, focusReport), sizeof RawProc::focusReport + sizeof RawProc::focusReportWords},
    {kHostMetaSifr, offsetof(sCIspMetaDataSharedSifr, lensPosition), sizeof sCIspMetaDataSharedSifr::lensPosition},
    {kHostMetaInput, offsetof(Input, lensState), sizeof Input::lensState},
    {kHostMetaInput, offsetof(Input, pairWord), sizeof Input::pairWord},
    {kHostMetaInput, offsetof(Input, syncTag), sizeof Input::syncTag},
    {kHostMetaInput, offsetof(Input, focalLength), sizeof Input::focalLength},
    {kHostMetaInput, offsetof(Input, distortionWord), sizeof Input::distortionWord},
    {kHostMetaInput, offsetof(Input, principalPoint), sizeof Input::principalPoint},
    {kHostMetaInput, offsetof(Input, lensScale), sizeof Input::lensScale},
    {kHostMetaInput, offsetof(Input, pairState), sizeof Input::pairState},
    {kHostMetaInput, offsetof(Input, focusFlag), sizeof Input::focusFlag},
};

// The product is formed in 64 bits before the division, and the result is limited to 16. A range
// gain of twice kUnityGain halves the gain; one equal to kUnityGain leaves it as it is.
std::uint16_t WithoutRangeGain(std::uint64_t gain, std::uint16_t rangeGain) {
  return Saturate<std::uint16_t>(Quotient<std::uint64_t>(gain * kUnityGain, rangeGain));
}

// The middle gain goes into two places, so {a, b, c} becomes {a, b, b, c}.
void BayerGains(const std::uint16_t (&rgb)[3], std::uint16_t (&bayer)[4]) {
  std::ranges::copy(std::initializer_list{rgb[0], rgb[1], rgb[1], rgb[2]}, bayer);
}

void InputTake(const Input& input, sMetaData& frame) {
  frame.rawPixelInfo.sensorFirstPixel = input.firstPixel;
  frame.rawPixelInfo.firstPixel = BayerFirstPixelConvert(eFEFirstPixelType{input.firstPixel});
  frame.readoutTime = input.readoutTime;
  std::ranges::copy(input.oisMeanPosition, frame.ois.meanPosition);
  frame.hdrRatio = frame.ae.hdrExposureRatio = input.hdrRatio;
  // Scales the level to 16 bits: 64 at a raw depth of 10 is shifted by 6 and becomes 4096.
  frame.blackLevel = ShiftLeft(input.blackLevel, 16 - input.rawBitDepth);
  frame.ae.binningFactor = input.binningFactor;
  frame.flashActive = input.flashActive;
  frame.flash.frameCount = input.flashValue;
  frame.flash.option = input.flashOption;
  frame.unscaledInput = input.cropMode == Input::kCropUnscaled;
}

void ExposureTake(const sCIspMetaDataSharedAE& stored, sMetaData& frame) {
  sAEMetaData& ae = frame.ae;
  ae.exposureTime = stored.exposureTime;
  ae.analogGain = stored.analogGain;
  ae.sensorDigitalGain = stored.sensorDigitalGain;
  ae.avgBrightness = stored.avgBrightness;
  ae.evMinusGain = stored.evMinusGain;
  ae.exposureBias = stored.exposureBias;
  ae.flickerFreq = stored.flickerFreq;
  ae.minTileBrightness = stored.minTileBrightness;
  ae.maxTileBrightness = stored.maxTileBrightness;
  ae.luxMean = Saturate<std::uint16_t>(stored.luxMean);
  ae.curSceneBrightnessEstimate = stored.curSceneBrightnessEstimate;
  ae.targetSceneBrightness = stored.targetSceneBrightness;
  ae.bktValid = stored.bktValid;
  ae.bktIndex = stored.bktIndex;
  ae.bktFirst = stored.bktFirst;
  ae.bktLast = stored.bktLast;
  ae.bktMode = stored.bktMode;
  ae.bktEV = stored.bktEV;
  ae.bktRatio = stored.bktRatio;
  ae.bktHostByte = stored.bktHostByte;
  ae.bktStartsNext = 0;
  // The index counts only when bktValid is set, so a leftover index cannot mark the frame.
  frame.bracketNotFirst = stored.bktValid && stored.bktIndex != 0;
}

void ColourTake(const RawProc& raw, sMetaData& frame, bool normalise) {
  sAWBSettings& awb = frame.awb;
  BayerGains(raw.gains, awb.gains);
  BayerGains(raw.calibratedGains, awb.calibratedGains);
  BayerGains(raw.normalizedGains, frame.wbGains);
  const auto [least, greatest] = std::ranges::minmax(awb.calibratedGains);
  // The ratio has 12 fractional bits, so 0x1000 leaves the gains unchanged. With calibrated gains
  // from 4096 to 8192 and `normalise` set, the ratio is 0x2000, and 8192 becomes 4096 while 4096
  // becomes 2048.
  awb.gainRatio = normalise ? Saturate<std::uint16_t>(FixedRatio<12>(greatest, least)) : kUnityGainRatio;
  awb.gainScale = kUnityGainScale;
  for (std::size_t i = 0; i < std::size(awb.gains); ++i)
    awb.normalizedGains[i] = Saturate<std::uint16_t>(FixedRatio<12>(awb.calibratedGains[i], awb.gainRatio));
  awb.calGainR = raw.calGainR;
  awb.calGainB = raw.calGainB;
  std::ranges::copy(raw.ccm, awb.ccm);
  std::ranges::copy(raw.blackAverage, frame.blackLevelPerChannel.average);
  frame.blcRangeGain = raw.blcRangeGain;
}

void BlackLevelsTake(const RawProc& raw, sBlackLevels& levels) {
  for (std::size_t c = 0; c < std::size(levels.average); ++c) {
    // Levels from -128 to 128 are kept. One outside, such as 129, is replaced by the stored
    // average of the same channel.
    const auto plausible = [&](std::int32_t level) {
      return level >= -kBlackLevelLimit && level <= kBlackLevelLimit ? level : raw.blackAverage[c];
    };
    levels.averageSecond[c] = plausible(raw.blackAverageSecond[c]);
    levels.current[c] = plausible(raw.blackCurrent[c]);
    levels.currentSecond[c] = plausible(raw.blackCurrentSecond[c]);
  }
}

}  // namespace

sRawPixelInfo StoredFormatOf(const HostMetaData& stored) {
  sRawPixelInfo format = {};
  if (const auto* input = stored.Get<Input>()) {
    format.pixelFormat = input->pixelFormat;
    format.packing = input->packing;
    format.compressed = input->compressed != 0;
    // In a record of version 2329 or older the field is not read and the type is 0.
    format.compandType = stored.Header()->version >= kVersionWithCompanding ? input->compandType : 0;
  }
  return format;
}

void StoredSettingsTake(const HostMetaData& stored, sMetaData& frame, std::uint16_t rangeGain, bool normalise) {
  if (const auto* input = stored.Get<Input>()) InputTake(*input, frame);
  if (const auto* ae = stored.Get<sCIspMetaDataSharedAE>()) ExposureTake(*ae, frame);
  // ExposureTake leaves the ISP gain alone, as the range gain has to be taken out of it; this call
  // does that and notes the range gain used.
  StoredIspGainTake(stored, frame, rangeGain);
  if (const auto* raw = stored.Get<RawProc>()) ColourTake(*raw, frame, normalise);
  if (const auto* af = stored.Get<sCIspMetaDataSharedAF>()) {
    frame.af.targetPosition = af->lensPosition;
    frame.af.logicalPosition = af->logicalPosition;
    std::ranges::copy(af->windowScores, frame.af.usedWindowScores);
  }
  if (const auto* projector = stored.Get<sCIspMetaDataSharedProjector>()) {
    frame.projectorMode = projector->pattern;
    frame.projectorProbeMode = projector->auxiliary;
    // The stored reading is fixed point with kTemperatureBits fractional bits; the cast comes
    // before the division so that the fraction survives.
    frame.projectorTemperature = static_cast<float>(projector->ntcActive) / (1 << projector->kTemperatureBits);
    frame.projectorActive = std::ranges::count(kProjectorDark, frame.projectorMode) == 0;
  }
}

void StoredIspGainTake(const HostMetaData& stored, sMetaData& frame, std::uint16_t rangeGain) {
  const auto* ae = stored.Get<sCIspMetaDataSharedAE>();
  if (!ae) return;
  frame.ae.ispGain = WithoutRangeGain(ae->ispGainWide, rangeGain);
  frame.ae.rangeGain = rangeGain;
}

void StoredReplaySettingsTake(const HostMetaData& stored, sMetaData& frame, std::uint16_t rangeGain) {
  const bool wide = stored.Header()->version >= kVersionWithWideGain;
  sAEMetaData& ae = frame.ae;
  if (const auto* from = stored.Get<sCIspMetaDataSharedAE>()) {
    ae.gainRatio = wide ? from->gainRatio : kUnityGain;
    // A wide gain is divided by the ratio and then by the range gain, so with both at twice
    // kUnityGain a quarter is left. Older records take the narrow gain with a ratio of one. Either
    // way this replaces what StoredIspGainTake wrote.
    ae.ispGain = WithoutRangeGain(
        wide ? Quotient<std::uint64_t>(std::uint64_t{from->ispGainWide} * kUnityGain, ae.gainRatio) : from->ispGain,
        rangeGain);
    // Raised to kUnityGain first, so the float is never below 1, even where the record holds 0.
    ae.fdExposureRatio = static_cast<float>(std::max(from->fdExposureRatio, kUnityGain)) / kUnityGain;
    std::ranges::copy(from->flashFractionMap, ae.flashFractionMap);
    ae.flashValue = from->flashValue;
    if (frame.flashActive) ae.flashWords[0] = from->flashResults[0];
  }
  if (const auto* awb = stored.Get<sCIspMetaDataSharedAWB>()) {
    frame.awb.ambientLux[0] = awb->ambientLuxMean;
    frame.awb.ambientLux[1] = awb->ambientLuxP25;
    frame.awb.ambientLux[2] = awb->ambientLuxP75;
  }

  const auto* second = stored.Get<sCIspMetaDataSharedSifr>();
  // A section that is there with `present` clear still has its values copied; only `sifrOn` tells
  // the difference.
  ae.sifrOn = second && second->present;
  if (second) {
    ae.sifrExposureTime = second->exposureTime;
    ae.sifrAnalogGain = second->analogGain;
    ae.sifrSensorDigitalGain = second->sensorDigitalGain;
    ae.sifrIspGain = WithoutRangeGain(wide ? second->ispGainWide : second->ispGain, rangeGain);
    frame.hrGain = second->hrGain;
  }

  if (const auto* raw = stored.Get<RawProc>()) BlackLevelsTake(*raw, frame.blackLevelPerChannel);
  if (const auto* lens = stored.Get<sCIspMetaDataSharedLensCalibration>()) {
    frame.pdeCrop = lens->crop;
    frame.visionRect = lens->crop.Wide();
    // The crop's 16-bit origin may be negative. The sign extension of x and y turns 0xfff0 into
    // 0xfffffff0, which is -16 as a signed number.
    frame.visionRect.x = static_cast<std::uint32_t>(SignExtend<16>(lens->crop.x));
    frame.visionRect.y = static_cast<std::uint32_t>(SignExtend<16>(lens->crop.y));
  }
  if (const auto* ltm = stored.Get<sCIspMetaDataSharedLtm>(); ltm && frame.flashActive)
    frame.ltmReportValue = ltm->reportD;
}

void ReplayHostMetaDataConvert(const HostMetaData& from, const HostMetaData& to) {
  for (const Carried& run : kCarried) {
    const std::uint8_t* source = from.Bytes(run.section);
    std::uint8_t* target = to.Bytes(run.section);
    if (!source || !target || (run.versioned && std::memcmp(source, target, sizeof(std::uint32_t)) != 0)) continue;
    std::memmove(target + run.offset, source + run.offset, run.bytes);
  }
  const auto* input = from.Get<Input>();
  const auto* source = from.Get<sCIspMetaDataSharedAE>();
  auto* target = to.Get<sCIspMetaDataSharedAE>();
  if (!input || !source || !target) return;
  // Without an active flash in the source the target's value is set to 0 rather than left, so that
  // no earlier result remains in it.
  target->flashResults[0] = input->flashActive ? source->flashResults[0] : 0;
  target->fdExposureRatio = source->fdExposureRatio;
}

}  // namespace ic
