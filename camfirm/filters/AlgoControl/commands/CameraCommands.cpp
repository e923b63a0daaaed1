// The controls of a camera as a whole, and of its part in a group of cameras.

#include <algorithm>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/service/StillLosses.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControlCmd";

// The stream then has a change of its outputs to come, or a frame with such a change is at the flow.
bool IsOutputChangePending(const sAlgoControlChDescr& ch) {
  return ch.out.outputConfigChanged || ch.out.yccOutDisabled || ch.frame.flushFrame != kNoFrame;
}

}  // namespace

int CAlgoControl::FDSuspend(bool suspend) {
  return Execute(Code::FDSuspend, [&] { fdSuspended_ = suspend; });
}

int CAlgoControl::VisionResEnable(std::uint64_t channel, bool enable, eAlgoControlVisionResID id) {
  if (id >= VisionFields::kVisionOutputs) return kFailed;
  return Execute(Code::VisionResEnable, channel, [&](Channel& ch) { ch.vision.visEnables[id] = enable; });
}

int CAlgoControl::VisionResCropSet(std::uint64_t channel, const sBTRect* crop, eAlgoControlVisionResID id) {
  if (id > VisionFields::kVisionOutputs) return kFailed;
  return Execute(Code::VisionResCropSet, channel, [&](Channel& ch) { ch.vision.visionResCrop[id] = *crop; });
}

int CAlgoControl::VisionResSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height,
                                   eAlgoControlVisionResID id) {
  if (id >= VisionFields::kVisionOutputs) return kFailed;
  return Execute(Code::VisionResSizeSet, channel, [&](Channel& ch) {
    ch.vision.visOutWidth[id] = width;
    ch.vision.visOutHeight[id] = height;
    ch.vision.visionResSizeSet = true;
  });
}

int CAlgoControl::PDEEnable(std::uint64_t channel, bool preview, bool still) {
  return Execute(Code::PDEEnable, channel, [&](Channel& ch) {
    // Of a photograph in work, one picture may have gone alone already. The other one doesn't wait for it.
    if (still && !ch.vision.pdeEnStill && IsInRearPair(ch.channel))
      for (const Channel& each : Channels())
        if (const sEntry* next = each.NextStill(); next && IsInRearPair(each.channel))
          StillLosses::AddOthers(MetaDataOf(*next));
    ch.vision.pdeEnPreview = preview;
    ch.vision.pdeEnStill = still;
    DepthDecimationSet(ch);
    PairingUpdate();
  });
}

// Each frame's record says whether its white balance was suspended, which a start of the filter ends, too.
int CAlgoControl::SuspendAWB(std::uint64_t channel, bool) {
  return Execute(Code::SuspendAWB, channel, [](Channel&) {});
}

int CAlgoControl::MSControlEnable(std::uint32_t channelMask) {
  return Execute(Code::MSControlEnable, [&] { CmdMSControlEnable(channelMask); });
}

void CAlgoControl::CmdMSControlEnable(std::uint32_t channelMask) {
  group_.msChannelMask = channelMask;
  group_.msControlEnabled = channelMask != 0;
  if (!channelMask) {
    group_.syncMasterChannel = group_.syncStatChannel = 0;
    group_.syncMasterSeen = false;
  }
  group_.slaveCount = 0;
  for (Channel& ch : Channels()) {
    const long number = ch.channel;
    ch.pair.msControl = channelMask >> ch.channel & 1;
    group_.slaveCount += ch.pair.msControl;
    if (ch.inputQueue->Count())
      CLogger::Error("WRN: ", kLogSource, __LINE__, "there are frames pending in the preview input queue, ch=%ld",
                     number);
    if (ch.stillQueue->Count())
      CLogger::Error("WRN: ", kLogSource, __LINE__, "there are frames pending in the still input queue,ch=%ld", number);
  }
  group_.stillDoneMask = 0;
  PairingUpdate();
}

int CAlgoControl::SlaveCameraProcessingConfig(std::uint64_t channel, eAlgoControlSlaveCamProcMode mode) {
  return Execute(Code::SlaveCameraProcessingConfig, channel,
                 [&](Channel& ch) { ch.pair.slaveCamProcModeRequest = mode; });
}

int CAlgoControl::CameraProcessingConfig(std::uint64_t channel, eCIspCamProcMode mode) {
  return Execute(Code::CameraProcessingConfig, channel, [&](Channel& ch) { ch.frame.camProcMode = mode; });
}

int CAlgoControl::FocusPixelEnable(std::uint64_t channel, bool statistics, bool extraction, bool correction,
                                   bool crosstalk, bool phaseExtraction, bool pixelOutput, bool phaseOutput) {
  return Execute(Code::FocusPixelEnable, channel, [&](Channel& ch) {
    for (StatInstance& stat : ch.stat) stat.statFocusPixelEnable = statistics;
    ch.defects.focusPixelEnable = {extraction, correction, crosstalk, phaseExtraction, pixelOutput, phaseOutput};
  });
}

int CAlgoControl::RawPDPEnable(std::uint64_t channel, std::uint8_t enable) {
  return Execute(Code::RawPDPEnable, channel, [&](Channel& ch) { ch.defects.rawPdpEnable = enable != 0; });
}

int CAlgoControl::KeyPointConfigSet(std::uint64_t channel, std::uint16_t stepX, std::uint16_t stepY,
                                    std::uint16_t width, std::uint16_t height) {
  return Execute(Code::KeyPointConfigSet, channel, [&](Channel& ch) {
    ch.vision.keyPointConfig = {width, height, stepX, stepY};
  });
}

int CAlgoControl::KeyPointConfigGet(std::uint64_t channel, std::uint16_t* stepX, std::uint16_t* stepY,
                                    std::uint16_t* width, std::uint16_t* height) {
  return Execute(Code::KeyPointConfigGet, channel, [&](Channel& ch) {
    const KeyPointConfig& config = ch.vision.keyPointConfig;
    *stepX = config.stepX;
    *stepY = config.stepY;
    *width = config.targetWidth;
    *height = config.targetHeight;
  });
}

int CAlgoControl::KeyPointEnableSet(std::uint64_t channel, bool enable) {
  return Execute(Code::KeyPointEnableSet, channel, [&](Channel& ch) { ch.vision.keyPointEnable = enable; });
}

int CAlgoControl::KeyPointEnableGet(std::uint64_t channel, bool* enable) {
  return Execute(Code::KeyPointEnableGet, channel, [&](Channel& ch) { *enable = ch.vision.keyPointEnable; });
}

int CAlgoControl::SetMetaDataRequired(std::uint64_t channel, std::uint32_t section, bool required,
                                      eCIspMetaDataUseCase useCase) {
  return Execute(Code::SetMetaDataRequired, channel, [&](Channel& ch) {
    const std::uint64_t bit = ShiftLeft(std::uint64_t{1}, section);
    if (!bit || useCase >= ch.frame.metaDataRequired.size()) return kFailed;
    std::uint64_t& mask = ch.frame.metaDataRequired[useCase];
    mask = required ? mask | bit : mask & ~bit;
    return 0;
  });
}

int CAlgoControl::WaitOutputStreamChangeReady(std::uint64_t channel) {
  return Execute(Code::WaitOutputStreamChangeReady, channel, [&](Channel& ch) {
    if (!ch.sentQueue->Count() || !IsOutputChangePending(ch)) return;
    ch.frame.flushPending = true;
    ReplyDefer(Code::WaitOutputStreamChangeReady, ch);
  });
}

int CAlgoControl::ManualControlEnable(std::uint64_t channel, eControlType type, eControlMode mode) {
  if (type >= std::uint32_t{ManualFields::kControls}) return kFailed;
  return Execute(Code::ManualControlEnable, channel, [&](Channel& ch) { ch.paramManual.manualMode[type] = mode; });
}

int CAlgoControl::ManualControlConfigWB(std::uint64_t channel, const std::uint16_t gains[3], bool forFlash) {
  return Execute(Code::ManualControlConfigWB, channel, [&](Channel& ch) {
    auto& manual = ch.paramManual;
    (forFlash ? manual.wbGainManualFlash : manual.wbGainManual) = {gains[0], gains[1], gains[1], gains[2]};
  });
}

int CAlgoControl::ManualControlConfigCCM(std::uint64_t channel, const std::int16_t matrix[9]) {
  return Execute(Code::ManualControlConfigCCM, channel, [&](Channel& ch) {
    std::copy_n(matrix, ch.paramManual.ccmManual.size(), ch.paramManual.ccmManual.begin());
  });
}

int CAlgoControl::ManualControlConfigGTC(std::uint64_t channel, const std::uint16_t* curve) {
  return Execute(Code::ManualControlConfigGTC, channel,
                 [&](Channel& ch) { std::copy_n(curve, kCurvePoints, ch.paramManual.gtcManual.begin()); });
}

int CAlgoControl::ManualControlConfigLTM(std::uint64_t channel, bool withCcm, std::uint16_t pitch,
                                         const std::uint16_t* grid) {
  const std::uint32_t size = pitch * ManualFields::kLtmPaddedRows;
  if (size > kLtmGridBytesMax) return kFailed;
  return Execute(Code::ManualControlConfigLTM, channel, [&](Channel& ch) {
    auto& manual = ch.paramManual;
    if (size > manual.ltmDataCapacity) {
      auto* larger = static_cast<std::uint8_t*>(_ffwCalloc(size, 1));
      if (!larger) return kFailed;
      _ffwFree(std::exchange(manual.pLTMData, larger));
      manual.ltmDataCapacity = size;
    }
    if (manual.pLTMData) std::memcpy(manual.pLTMData, grid, size);
    manual.ltmDataFlag = withCcm;
    manual.ltmDataCount = pitch;
    manual.ltmDataValid = true;
    return 0;
  });
}

int CAlgoControl::ManualControlConfigLTMGTC(std::uint64_t channel, const std::uint16_t* curve) {
  return Execute(Code::ManualControlConfigLTMGTC, channel,
                 [&](Channel& ch) { std::copy_n(curve, kCurvePoints, ch.paramManual.ltmGtcManual.begin()); });
}

int CAlgoControl::BracketingTuningSet(std::uint64_t channel, const sCIspBracketingTuningInfo* tuning) {
  if (tuning->count > sCIspBracketingTuningInfo::kEntries) return kFailed;
  return Execute(Code::BracketingTuningSet, channel, [&](Channel& ch) { ch.bracketingTuning = *tuning; });
}

int CAlgoControl::BracketingTuningGet(std::uint64_t channel, sCIspBracketingTuningInfo* tuning) {
  return Execute(Code::BracketingTuningGet, channel, [&](Channel& ch) { *tuning = ch.bracketingTuning; });
}

int CAlgoControl::AEMasterSlaveRatioSet(std::uint64_t channel, float ratio) {
  return Execute(Code::AEMasterSlaveRatioSet, channel, [&](Channel& ch) { ch.ltm.ltmScale = ratio; });
}

int CAlgoControl::Reset(std::uint64_t channel) {
  return Execute(Code::Reset, channel, [&](Channel& ch) { ParamReset(ch); });
}

int CAlgoControl::VIOEnable(std::uint64_t channel, bool enable) {
  return Execute(Code::VIOEnable, channel, [&](Channel& ch) { ch.out.vioEnable = enable; });
}
