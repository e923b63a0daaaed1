/*
 * Checks a host's description of a frame and turns it into an sMetaData record. HostFrame::Parse
 * runs first, to find the capture and processing sections and check the bit depth and levels.
 * GenerateMetaData then builds the record in layers: a clear, neutral defaults, the capture
 * values, the processing options, and last the white balance figures derived from the gains then
 * in place. The order matters, as the default exposure option divides by the range gain that the
 * capture step sets. Where a section is absent, the defaults beneath it stand.
 */
#include "camfirm/filters/Quorlith/HostFrame.h"

#include <algorithm>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/RangeExpansion.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/HostPictures.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/CNoiseModel.h"
#include "camfirm/service/CTuningParamService.h"

namespace quorlith {
namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlith";
constexpr std::uint32_t kFullBits = 16;
constexpr std::uint32_t kFullScale = 0xffff;
constexpr std::uint16_t kUnityWhiteBalance = kFixedOne<12>;
constexpr std::uint8_t kNeutralKnob = 128;

// Sets `section` to null when it is absent, and returns false when it is misplaced.
template <typename Section>
bool Locate(const CBuffer& buffer, std::uint64_t offset, const Section*& section) {
  // Set before the checks, so the caller's pointer has a value even when the result is false.
  section = nullptr;
  if (offset == 0) return true;
  const std::uint64_t address = buffer.address[0] + offset;
  // The offsets passed in are widened from 32 bits, so the sum cannot wrap. A 40-byte capture
  // section at offset 16 needs a buffer of 56 bytes or more.
  if (address % alignof(Section) != 0 || offset + sizeof(Section) > buffer.size[0]) return false;
  section = reinterpret_cast<const Section*>(address);
  return true;
}

// Gives each gain the value one in its own fixed-point format, so that scaling by it changes
// nothing until CaptureApply or ProcessingApply replaces it.
void DefaultsFill(sMetaData& meta) {
  constexpr std::uint32_t kDefaultKelvin = 4000;
  meta.outputMode = sMetaData::kOutputBoth;
  meta.engineSourceMode = Number(eDataSource::SensorInterface0);
  meta.rawPixelInfo.frameOrigin = sRawPixelInfo::kOriginMemory;
  meta.rawPixelInfo.pixelFormat = FE_RAW14;
  meta.rawPixelInfo.startMemoryInput = true;
  meta.statMS = meta.prevMS = true;
  meta.shadingGain = meta.lscGainSaved = meta.wbGainScale = sMetaData::kUnityShadingGain;
  meta.exposureGainA = meta.exposureGainB = meta.postGain = meta.hdrRatio = meta.blcRangeGain = kUnityGain;
  meta.ae.analogGain = meta.ae.sensorDigitalGain = meta.ae.ispGain = meta.ae.rangeGain = kUnityGain;
  meta.ae.gainRatio = kUnityGain;

  sAWBMetaData& awb = meta.awb;
  std::ranges::fill(awb.gains, kUnityWhiteBalance);
  // Entries 0, 4 and 8 are the diagonal; with the rest cleared beforehand by RecordClear, the
  // matrix is the identity.
  awb.ccm[0] = awb.ccm[4] = awb.ccm[8] = kUnityWhiteBalance;
  awb.cct = awb.reportedCct = kDefaultKelvin;
  awb.calGainR = awb.calGainB = awb.gainScale = kFixedOne<14>;
  sRecordedSettings& recorded = meta.recorded;
  recorded.rnfKnob = recorded.nfLuxKnob = recorded.shKnob = recorded.cnfKnob = recorded.lceKnob = kNeutralKnob;
}

// Scales the black level to 16 bits and derives the gains that restore the range it takes up. With
// 10 bits and a black level of 64, `levels` is 1024, `black` is 64 << 6 = 4096, and the range gain
// is 1024 / 960, or 273 in 8.8.
void LevelsFill(const HostFrameCapture& capture, sMetaData& meta) {
  constexpr std::uint32_t kRangeAboveBias = 57087;  // of the 16-bit range, in the pipeline
  const std::uint32_t levels = 1u << capture.bitDepth;
  const std::uint32_t black = capture.blackLevel << (kFullBits - capture.bitDepth);
  meta.blackLevel = black;
  meta.ae.rangeGain = Saturate<std::uint16_t>(FixedRatio<8>(levels, levels - capture.blackLevel));
  meta.blcRangeGain = Saturate<std::uint16_t>(FixedRatio<8>(kRangeAboveBias, kFullScale - black));
  meta.slinWhiteLevel = capture.whiteLevel;
  meta.slinEnable = capture.rangeExpansion != 0;
  // The divisor below is positive because Parse demands a white level above the black level
  // whenever expansion is requested. With 10 bits, white 576 and black 64, the slope is 1024 / 512
  // = 2.0, stored as 512. Without expansion the curve is not generated, and the black level goes
  // into the recorded settings instead.
  if (meta.slinEnable) {
    const float slope = static_cast<float>(levels) / static_cast<float>(capture.whiteLevel - capture.blackLevel);
    GenerateRangeExpansionCurve(meta.slin.lut, sLinearisationCurve::kPoints, black, slope);
    meta.slin.gain = FloatToFixed<8, std::int16_t>(slope);
  } else {
    meta.slin.gain = kUnityGain;
    std::ranges::fill(meta.recorded.blcLevel, black);
    meta.recorded.blcEnable = true;
  }
}

void CaptureApply(const HostFrameCapture& capture, sMetaData& meta) {
  constexpr std::uint16_t kBayerOrders = 4;
  LevelsFill(capture, meta);
  // Only 0 to 3 are valid orders; a larger number from the host becomes 1 before it is cast to the
  // enumeration.
  const std::uint8_t order = capture.bayerOrder < kBayerOrders ? capture.bayerOrder : 1;
  meta.rawPixelInfo.sensorFirstPixel = order;
  meta.rawPixelInfo.firstPixel = BayerFirstPixelConvert(eFEFirstPixelType{order});
  meta.ae.analogGain = capture.analogGain;
  meta.ae.sensorDigitalGain = capture.sensorDigitalGain;
  meta.sensorId = capture.sensorId;
  meta.configIndex = capture.sensorMode;

  // Initialised by position: the high-gain read noise comes before the unit-gain one, the reverse
  // of their order in HostFrameCapture.
  const sSensorNoiseModel model = {capture.noiseModelSet, capture.conversionGain, capture.readNoiseHighGain,
                                   capture.readNoiseUnitGain};
  // Uses meta.chIndex, so GenerateMetaData must set the channel before it calls this function.
  if (CNoiseModel::instance)
    CNoiseModel::instance->SensorNoiseModelSet(meta.chIndex, capture.sensorId, &model, SENSOR_MODE_FULL, true);
  // Without the service, or without tuning for this sensor, recordedDpcValid keeps its cleared
  // value.
  const CTuningParamService* tunings = CTuningParamService::instance;
  if (CSensorTuningParam* tuning = tunings ? tunings->TuningParamsByID(capture.sensorId) : nullptr)
    meta.recordedDpcValid = tuning->IsStaticDPCRequireForGeneralProcessing(capture.sensorMode);
}

// Only reports. The defaults apply because ProcessingApply has no branch for these options.
void UnsupportedLog(const CObject& filter, const HostFrameProcessing& processing) {
  using enum HostFrameProcessing::eOption;
  if (!filter.LogsErrors()) return;
  const char* name = filter.Name();
  if (processing.exposure == kRegenerate) FFW_ERROR("%s: AE stat regeneration not supported.\n", name);
  if (processing.whiteBalance == kRegenerate) FFW_ERROR("%s: AWB stat regeneration not supported.\n", name);
  if (processing.toneCurve == kRegenerate) FFW_ERROR("%s: ToneCurve stat regeneration not supported.\n", name);
  if (processing.ltm == kRegenerate) FFW_ERROR("%s: LTM stat regeneration not supported.\n", name);
  if (processing.ltm == kManual) FFW_ERROR("%s: Manual LTM setting not supported.\n", name);
}

void ProcessingApply(const HostFrameProcessing& processing, sMetaData& meta) {
  using enum HostFrameProcessing::eOption;
  constexpr std::uint16_t kNominalLevel = 200;
  // With kRegenerate the gain stays at unity. For kDefault, a host gain of 546 and a range gain of
  // 273 give 546 * 256 / 273 = 512, which is 2.0 in 8.8; kManual takes the host's number as it is.
  if (processing.exposure == kDefault || processing.exposure == kManual) {
    // By default the host's gain includes the range gain.
    meta.ae.ispGain =
        processing.exposure == kManual ? processing.ispGain : FixedRatio<8>(processing.ispGain, meta.ae.rangeGain);
    meta.ae.curSceneBrightnessEstimate = meta.ae.targetSceneBrightness = meta.ae.luxMean = kNominalLevel;
  }
  // The host gives one green gain and the record holds two, in the middle: {8192, 4096, 6144}
  // becomes {8192, 4096, 4096, 6144}. For the other options the unity gains and identity matrix
  // remain.
  if (processing.whiteBalance == kManual) {
    meta.awb.gains[0] = processing.wbGains[0];
    meta.awb.gains[1] = meta.awb.gains[2] = processing.wbGains[1];
    meta.awb.gains[3] = processing.wbGains[2];
    std::ranges::copy(processing.ccm, meta.awb.ccm);
  }
  // From here on the values are taken whatever the options say, so the neutral knobs survive only
  // when the processing section is absent.
  meta.recorded.rnfKnob = processing.rnfKnob;
  meta.recorded.nfLuxKnob = processing.nfLuxKnob;
  meta.recorded.shKnob = processing.shKnob;
  meta.recorded.cnfKnob = processing.cnfKnob;
  meta.recorded.lceKnob = processing.lceKnob;
  meta.recorded.cnfEnable = processing.cnfEnable != 0;
  meta.ae.gainRatio = processing.gainRatio;
  meta.ae.bktValid = processing.bracketCapture != 0;
  meta.ae.bktMode = processing.bracketingMode;
}

// Must follow every change to awb.gains. The calibration gains apply to red and blue alone, and
// meta.wbGains receives the calibrated values, not the raw ones.
void WhiteBalanceDerive(sMetaData& meta) {
  sAWBMetaData& awb = meta.awb;
  std::ranges::copy(awb.gains, awb.calibratedGains);
  awb.calibratedGains[0] = Saturate<std::uint16_t>(FixedMultiply<14, std::uint32_t>(awb.gains[0], awb.calGainR));
  awb.calibratedGains[3] = Saturate<std::uint16_t>(FixedMultiply<14, std::uint32_t>(awb.gains[3], awb.calGainB));
  std::ranges::copy(awb.calibratedGains, meta.wbGains);
  // Dividing by the ratio of greatest to least brings the greatest gain down to the least. {8192,
  // 4096, 4096, 6144} has the ratio 2.0, stored as 8192, and normalises to {4096, 2048, 2048,
  // 3072}.
  const auto [least, greatest] = std::ranges::minmax(awb.calibratedGains);
  awb.gainRatio = Saturate<std::uint16_t>(FixedRatio<12>(greatest, least));
  for (std::size_t i = 0; i < std::size(awb.gains); ++i)
    awb.normalizedGains[i] = FixedRatio<12>(awb.calibratedGains[i], awb.gainRatio);
}

}  // namespace

bool HostFrame::Parse(const CBuffer* parameters) {
  const auto* header = BufferRecord<HostFrameHeader>(parameters);
  const HostFrameCapture* found;
  // The header is tested first, so `parameters` is not dereferenced when no header was found.
  // `processing` keeps pointing into this buffer, which must therefore stay valid until
  // GenerateMetaData has run.
  if (!header || !Locate(*parameters, header->captureOffset, found) ||
      !Locate(*parameters, header->processingOffset, processing))
    return false;
  // A missing capture section is not an error; the default levels and gains then apply.
  hasCapture = found != nullptr;
  if (!hasCapture) return true;
  capture = *found;
  // The depth is tested first to keep this shift, and the one by kFullBits - bitDepth in
  // LevelsFill, within range.
  if (capture.bitDepth > kFullBits || capture.blackLevel > 1u << capture.bitDepth) return false;
  // The white level is checked only for expansion, the one case where LevelsFill divides by its
  // distance from black.
  return !capture.rangeExpansion || capture.whiteLevel > capture.blackLevel;
}

void GenerateMetaData(const CObject& filter, std::uint8_t channel, const HostFrame& frame,
                      const sGeneralProcessDescr& request, sMetaData& meta) {
  constexpr std::uint16_t kFirstRawFormat = 4, kLastRawFormat = 8;
  RecordClear(meta);
  DefaultsFill(meta);
  meta.chIndex = channel;
  meta.timestamp = IspTimeCodeGet();
  meta.frameWidth = request.width;
  meta.frameHeight = request.height;
  meta.zoomCrop = {0, 0, request.width, request.height};
  meta.inputRect = {0, 0, request.width, request.height};
  meta.rawPixelInfo.packing = request.unpacked ? FE_UNPACKED : FE_PACKED;
  // Both ends are included. A raw frame keeps the FE_RAW14 set by DefaultsFill, whichever of the
  // five numbers it has.
  const bool isRaw = request.inputFormat >= kFirstRawFormat && request.inputFormat <= kLastRawFormat;
  meta.processingScope = Number(isRaw ? RawInputSource(2) : eDataSource::BesInput);
  // No raw format has the number of a picture's.
  if (!isRaw) meta.rawPixelInfo.pixelFormat = static_cast<std::uint8_t>(HostPictureFormat(request.inputFormat));
  meta.generalProcess.requestCount = request.requestCount;

  if (frame.hasCapture) CaptureApply(frame.capture, meta);
  if (frame.processing) {
    UnsupportedLog(filter, *frame.processing);
    ProcessingApply(*frame.processing, meta);
  }
  // Runs even without a processing section, so that the derived gains are filled in from the unity
  // defaults.
  WhiteBalanceDerive(meta);
}

}  // namespace quorlith
