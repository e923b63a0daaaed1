// Sends a frame to algorithm control as a still, with a copy of its record that says how to process it.

#include <algorithm>
#include <utility>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/PassesAndSteps.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/filters/Quorlith/QuorlithChannel.h"
#include "camfirm/filters/Quorlith/QuorlithHostMetaData.h"
#include "camfirm/service/StillLosses.h"

using quorlith::IsOfBracket;

namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlith";
constexpr Ticks kFocusMetaDataWait = 2;
constexpr std::uint64_t kTicksPerMicrosecond = 6;

// Bracketing modes.
constexpr std::uint8_t kHdrModes[] = {1, 6}, kLowLightModes[] = {3, 8}, kTunedModes[] = {15, 16, 17};
constexpr std::uint8_t kMeteredAnew = 2;  // A `bktKind` of the low-light modes: the frame is exposed for the night.

// Values of sFlashMetaData::commandValue: which cameras send the flash frame a second time.
constexpr std::uint32_t kEveryCameraTwice = 1, kMasterTwice = 2;

bool HasMode(const sMetaData& meta, std::span<const std::uint8_t> modes) {
  return std::ranges::count(modes, meta.ae.bktMode) != 0;
}

bool IsSentTwice(const sMetaData& meta) {
  return meta.flashActive &&
         (meta.flash.commandValue == kEveryCameraTwice || (meta.flash.commandValue == kMasterTwice && meta.prevMS));
}

sMultiPassProcessing PassesFor(const ChQuorlithDescr& channel, const sMetaData& meta) {
  sMultiPassProcessing passes = {.twoPassCapture = channel.captureMode == QUORLITH_CAPTURE_TWO_PASS};
  if (meta.flashActive && meta.prevMS) {
    if (channel.flashMultiPass) passes.mode = MULTI_PASS_FLASH;
  } else if (HasMode(meta, kHdrModes) && meta.ae.bktEV < 0 && !meta.IsFromIRCamera()) {
    passes.mode = MULTI_PASS_HELD_OUTPUT;
  } else if (HasMode(meta, kLowLightModes) && meta.ae.bktKind == kMeteredAnew) {
    passes.mode = MULTI_PASS_FLASH;
    passes.nightMode = true;
  } else if (passes.twoPassCapture) {
    passes.mode = MULTI_PASS_RAW_FIRST;
  }
  return passes;
}

std::uint32_t WordOf(const sMultiPassProcessing& passes) {
  using namespace algoctl;
  std::uint32_t word = 0;
  FieldSet(word, kPassCount, passes.count);
  FieldSet(word, kPassIndex, passes.index);
  FieldSet(word, kPassInputKind, passes.neutralInput);
  FieldSet(word, kPassMode, passes.mode);
  FieldSet(word, kStartAtPassZero, passes.twoPassCapture);
  FieldSet(word, kSaveWhiteBalance, passes.secondFlashOutput);
  FieldSet(word, kNightMode, passes.nightMode);
  return word;
}

// Makes both records describe the frame's second exposure.
void SifrExposureTake(sAEMetaData& ae, const HostMetaData& host, const sCIspMetaDataSharedSifr& sifr) {
  ae.bktRatio =
      Quotient(std::uint64_t{ae.exposure} * ae.analogGain << 8, std::uint64_t{ae.sifrExposure} * ae.sifrAnalogGain);
  ae.exposure = ae.sifrExposure;
  ae.exposureTime = ae.sifrExposureTime;
  ae.analogGain = ae.sifrAnalogGain;
  ae.sensorDigitalGain = ae.sifrSensorDigitalGain;
  ae.ispGain = ae.sifrIspGain;
  host.Header()->timestamp = host.Header()->timestamp + sifr.readoutOffset * kTicksPerMicrosecond;
  auto* section = host.Get<sCIspMetaDataSharedAE>();
  if (!section) return;
  section->bktRatio = ae.bktRatio;
  section->exposureTime = sifr.exposureTime;
  section->analogGain = sifr.analogGain;
  section->sensorDigitalGain = sifr.sensorDigitalGain;
  section->ispGain = section->ispGainWide = sifr.ispGainWide;
}

void HostMetaDataMark(const ChQuorlithDescr& channel, sMetaData& still, eCIspCaptureFrameType type,
                      const HostMetaData& host) {
  const auto* sifr = host.Get<sCIspMetaDataSharedSifr>();
  if (sifr && type == CISP_CAPTURE_FRAME_SIFR) SifrExposureTake(still.ae, host, *sifr);
  auto* input = host.Get<sCIspMetaDataSharedInput>();
  if (!input) return;
  if (sifr) input->sifrFrameType = type;
  input->syncTag = still.syncTag;
  input->requestedIndex = channel.requestedIndex;
}

// The frames of a bracket are merged later, so they all get the same colours.
void ReferenceColoursTake(const sMetaData& reference, sMetaData& still, const HostMetaData& host) {
  static_cast<sAWBSettings&>(still.awb) = reference.awb;
  std::ranges::copy(reference.wbGains, still.wbGains);
  if (auto* section = host.Get<sCIspMetaDataSharedAWB>()) section->bracketCapture = 1;
}

sFrameExtraInfo ContextOf(ChQuorlithDescr& channel, const sFrameDescriptor& frame, const sMetaData& still,
                          std::uint32_t stillMask) {
  using Info = sFrameExtraInfo;
  const bool asPreview = still.ae.bktStartsNext && quorlith::PreBracketIsPreview(channel.bracketingTuning);
  const bool retain = still.flashActive ? IsSentTwice(still) && !still.flashSecondOutput : channel.retainQueue;
  const bool replaceLtm =
      IsOfBracket(still) ? channel.captureTag & sQuorlithSnapShot::kReplaceLtm : still.takesReference;
  const int flags = (retain ? Info::kRetain : 0) | (replaceLtm ? Info::kReplaceLtm : 0) |
                    (frame.hueMap && !IsOfBracket(still) ? Info::kHueMapPresent : Info::kNoHueMap);
  return {.frameNumber = still.frameNumber,
          .width = frame.info.width,
          .height = frame.info.height,
          .bank = channel.BankNext(),
          .captureMode = static_cast<std::uint8_t>(channel.captureMode),
          .stillMask = static_cast<std::uint8_t>(stillMask),
          .kind = asPreview ? std::uint8_t{0} : Info::kKindStill,
          .flags = static_cast<std::uint8_t>(flags)};
}

CBufferRef Take(CBufferPool* pool) { return CBufferRef::Adopt(pool ? pool->Get(0) : nullptr); }

}  // namespace

void CQuorlith::CaptureProcess(ChQuorlithDescr& channel, sFrameDescriptor& frame, eCIspCaptureFrameType type,
                               const ChQuorlithDescr& output) {
  const sMetaData& meta = frame.Meta();
  sMultiPassProcessing passes = PassesFor(channel, meta);
  if (meta.flashActive) {
    StillOutput(channel, frame, passes, type, output);
    if (!IsSentTwice(meta)) return;
    if (meta.flash.commandValue == kMasterTwice) channel.channelsInSync = 1;
    passes.mode = MULTI_PASS_NONE;
    passes.secondFlashOutput = true;
  } else if (type == CISP_CAPTURE_FRAME_BOTH) {
    const bool retain = std::exchange(channel.retainQueue, true);
    StillOutput(channel, frame, passes, CISP_CAPTURE_FRAME_MAIN, output);
    channel.retainQueue = retain;
    passes.mode = frame.sifrImage ? MULTI_PASS_HELD_OUTPUT : MULTI_PASS_NONE;
    type = CISP_CAPTURE_FRAME_SIFR;
  } else if (type == CISP_CAPTURE_FRAME_SIFR && frame.sifrImage) {
    passes.mode = MULTI_PASS_HELD_OUTPUT;
  }
  StillOutput(channel, frame, passes, type, output);
}

// The tuning is used for one bracket only.
void CQuorlith::SetMultiPassPerBracket(ChQuorlithDescr& channel, const sMetaData& still,
                                       sMultiPassProcessing& passes) const {
  sCIspBracketingTuningInfo& tuning = channel.bracketingTuning;
  if (still.IsFromIRCamera() || tuning.count == 0 || !(HasMode(still, kTunedModes) || still.flashActive)) return;
  const std::uint8_t index = still.ae.bktIndex;
  if (index >= tuning.count || index >= tuning.kEntries) {
    if (LogsErrors())
      FFW_ERROR("uBracketingCount[%d] smaller total tuning bracketing count[%d]!!!", index, tuning.count);
    return;
  }
  const algoctl::BracketTuning& entry = tuning.entries[index];
  if (still.ae.bktEV < 0 && entry.toneCurveType != 0) passes.mode = MULTI_PASS_HELD_OUTPUT;
  if (entry.multiPass) passes.mode = entry.toneCurve709 ? MULTI_PASS_BRACKET : MULTI_PASS_HELD_OUTPUT;
  if (index == tuning.count - 1) tuning.count = 0;
}

// Returns nothing if no buffer is free.
CBufferRef CQuorlith::StillHostMetaDataMake(const ChQuorlithDescr& channel, const sFrameDescriptor& frame,
                                            const sMetaData& still) {
  CBufferRef buffer = Take(PoolOf(channel, CQUORLITH_POOL_HOST_META));
  if (!buffer) {
    if (LogsErrors())
      FFW_ERROR("ch=%d,frame=%d: Host Meta data buffer unavailable!\n", still.chIndex, still.frameNumber);
    return buffer;
  }
  const bool late = still.afMetaDataDone && KS_waitt(still.afMetaDataDone, kFocusMetaDataWait) != RC_GOOD;
  if (late && LogsErrors())
    FFW_ERROR("%s: %s: ch %u Timeout (2ms) waiting for AF meta", Name(), "Output", still.chIndex);
  quorlith::GenerateHostMetaData(still, buffer, frame.hostMetaData, channel.channelsInSync, quorlith::eCopy::Full);
  if (auto* input = late ? HostMetaDataOf(buffer).Get<sCIspMetaDataSharedInput>() : nullptr) input->focusFlag = 1;
  return buffer;
}

void CQuorlith::StillRecordPrepare(ChQuorlithDescr& channel, sMetaData& still, sMultiPassProcessing& passes) {
  const bool ofSequence = still.flashActive || IsOfBracket(still);
  const bool counted = ofSequence || (channel.captureTag & sQuorlithSnapShot::kReplaceLtm);
  still.ae.bktIndex = channel.bracketingTuning.count != 0 && counted ? channel.outputCount++ : 0;
  SetMultiPassPerBracket(channel, still, passes);

  if (ofSequence) channel.requestedIndex = ChQuorlithDescr::kNoRequestedIndex;
  // Later filters wait for as many stills as this says, whatever capture had expected.
  still.syncTag = still.SyncWordWith(channel.channelsInSync);
  if (still.flashActive) {
    still.hrActive = false;
    still.flashSecondOutput = passes.secondFlashOutput;
  }
  still.rawPixelInfo.frameOrigin = sRawPixelInfo::kOriginMemory;
  still.passStepModes = WordOf(passes);
  still.rawOutputOnFirstPass = passes.twoPassCapture;
  still.syncSolo = true;
}

int CQuorlith::StillOutput(ChQuorlithDescr& channel, sFrameDescriptor& frame, sMultiPassProcessing& passes,
                           eCIspCaptureFrameType type, const ChQuorlithDescr& output) {
  const sMetaData& meta = frame.Meta();
  if (type > CISP_CAPTURE_FRAME_BOTH) {
    if (LogsErrors()) FFW_ERROR("invalid captureFrameType!!!! %d, change to capture main frame", type);
    type = CISP_CAPTURE_FRAME_MAIN;
  }
  const CBufferRef record = Take(PoolOf(channel, CQUORLITH_POOL_META));
  auto* still = BufferRecord<sMetaData>(record);
  if (!still) {
    if (LogsErrors()) FFW_ERROR("ch=%d,frame=%d Meta data buffer unavailable!\n", meta.chIndex, meta.frameNumber);
    StillLosses::Add(meta);
    return kFailed;
  }
  *still = meta;
  StillRecordPrepare(channel, *still, passes);
  if (type == CISP_CAPTURE_FRAME_SIFR && !frame.sifrImage) {
    if (LogsWarnings())
      FFW_WARNING("Request capture frame type is sifr but sifr is off, send the main frame for capture instead\n");
    type = CISP_CAPTURE_FRAME_MAIN;
  }
  still->sifrFrameType = type;

  // The frame's own host metadata leaves with the frame's last output, or with the first one of a flash frame.
  const bool firstOfBoth = type == CISP_CAPTURE_FRAME_MAIN && meta.captureFrameType == CISP_CAPTURE_FRAME_BOTH;
  const bool staysForMore = channel.retainQueue && (!quorlith::IsCaptureTrigger(meta) || firstOfBoth);
  CBufferRef host = frame.hostMetaData;
  if (host && (passes.secondFlashOutput || staysForMore)) {
    host = StillHostMetaDataMake(channel, frame, *still);
    if (!host) {
      StillLosses::Add(*still);
      return kFailed;
    }
  }
  HostMetaDataMark(channel, *still, type, HostMetaDataOf(host));

  const sFrameExtraInfo info = ContextOf(channel, frame, *still, stillChannelMask_);
  const auto isSet = [&](std::uint8_t flag) { return (info.flags & flag) != 0; };
  if (const auto* reference = BufferRecord<sMetaData>(channel.referenceMetaData); reference && isSet(info.kReplaceLtm))
    ReferenceColoursTake(*reference, *still, HostMetaDataOf(host));
  CLogger::Log("TM Output: frame=%d ch=%ld retain %d repLTMBuf %d tag 0x%x %x HM %d FT %d sifr %d %d %d %d mask %x\n",
               still->frameNumber, channel.channel, isSet(info.kRetain), isSet(info.kReplaceLtm), channel.captureTag,
               still->SyncTag(), isSet(info.kHueMapPresent), type, still->sideData, still->hrActive, still->ae.bktIndex,
               still->ae.bktMode, stillChannelMask_);
  if (!host && LogsErrors())
    FFW_ERROR("ch=%zu,frame=%d:hostMeta buf unavailable for still capture.", channel.channel, still->frameNumber);
  const int result =
      BuffersPost(OutputOf(output, CQUORLITH_OUTPUT_FRAME),
                  {type == CISP_CAPTURE_FRAME_SIFR ? frame.sifrImage : frame.image, record, host, frame.hueMap,
                   frame.shading, nullptr, frame.image, frame.secondRaw, channel.referenceLtm, frame.sifDmaShading},
                  info);
  if (result != 0) StillLosses::Add(*still);

  const bool endsBracket = meta.ae.bktValid && meta.ae.bktLast;
  if (endsBracket && (channel.captureTag & sQuorlithSnapShot::kKeepParams)) ResetCaptureParams(channel);
  if (endsBracket || (meta.flashActive && !isSet(info.kRetain))) {
    stillChannelMask_ &= ~(1u << channel.channel);
    channel.outputCount = 0;
  }
  return result;
}
