// The host's focus windows, and its requests to focus, to bracket and to capture from the frame history.

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/FocusHostRecords.h"
#include "camfirm/bases/sCIspCmdVorteChAFFocusNow.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/commands/BracketRecords.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

namespace {

constexpr std::uint32_t kWindows = sDSCStatistics::kFocusWindows;
constexpr std::uint32_t kPerMille = 1000;
constexpr std::int32_t kColorDisabled = 3, kColorFirstWindow = 4, kColorLastWindow = 1;
constexpr std::uint32_t kBusySession = 3;  // channels

// Values of the focus-now command.
constexpr std::uint32_t kObjectFocusFaces = 2;
constexpr std::int32_t kTypeVideo = 1, kTypeVideoAlternative = 2;

// Bracketing modes.
constexpr std::int32_t kFirstIRMode = 5, kLastIRMode = 7;

float Thousandths(std::uint32_t value, std::uint32_t whole) {
  return static_cast<float>(Quotient(value * kPerMille, whole)) / kPerMille;
}

// The flood illuminator is not among the patterns of a bracket for both front cameras.
std::uint32_t IRPatternCode(std::uint16_t pattern) {
  const std::uint32_t code = StrobePatternOf(pattern);
  return code == STROBE_FLOOD ? 0 : code;
}

}  // namespace

void CDSControllerTq8::DrawAFWindows(sDSCChannelInfo& info, std::uint32_t color, bool fromStatistics) {
  const CProcWindowService* geometry = CProcWindowService::instance;
  if (!geometry || !CROIService::instance) return;
  constexpr std::pair<eProcWindowDomain, eProcWindowSize> kShown[] = {
      {PROC_DOMAIN_MAIN, PROC_SIZE_MAIN}, {PROC_DOMAIN_SCL1, PROC_SIZE_SCL1}, {PROC_DOMAIN_YCC, PROC_SIZE_YCC}};
  const auto [domain, sizeIndex] = kShown[std::min<std::uint8_t>(info.reprocess.cropMode, CROP_YCC)];
  const auto channel = static_cast<std::uint8_t>(info.channel);
  const sRectSize sensor = *geometry->ProcWindowOutputSizeGet(channel, PROC_SIZE_SENSOR, 0);
  const sRectSize size = *geometry->ProcWindowOutputSizeGet(channel, sizeIndex, 0);

  sROIDisplayNode node = {.timeCode = IspTimeStampGet(channel), .count = kWindows, .entries = {}};
  for (std::uint32_t i = 0; i < kWindows; ++i) {
    sBTRect window = dsc::PartOf({0, 0, sensor.width, sensor.height}, info.statistics.focusWindow[i]);
    if (fromStatistics) Extension(info).statistics->AFWindowGet(static_cast<int>(i), &window);
    sROIDisplayNode::Entry& entry = node.entries[i];
    if (window.width != 0 && window.height != 0) {
      geometry->MapAbsoluteRect(channel, PROC_DOMAIN_SENSOR, domain, &window, &window, 0, false);
      entry.rect = {Thousandths(window.x, size.width), Thousandths(window.y, size.height),
                    Thousandths(window.width, size.width), Thousandths(window.height, size.height)};
    }
    entry.colour = i == 0 ? kColorFirstWindow : i == kWindows - 1 ? kColorLastWindow : static_cast<std::int32_t>(color);
    if (!info.statistics.focusEnable[i]) entry.colour = kColorDisabled;
  }
  CROIService::instance->DisplaySetNode(channel, DISPLAY_FOCUS_WINDOWS, node);
}

int CDSControllerTq8::ProcessAFWindowWeightSet(CmdContext& command) {
  sDSCChannelInfo& info = command.info;
  sDSCStatistics& settings = info.statistics;
  if (!info.af || !command.Holds(kNoPayload + kWindows)) return kFailed;
  std::ranges::copy(command.Value<std::array<std::uint8_t, kWindows>>(), settings.focusEnable);
  const int result = info.af->WindowWeightSet(info.channel, settings.focusEnable, kApplyNow);

  sCFEStatAFWindowsSet windows;
  for (std::uint32_t i = 0; i < kWindows; ++i) {
    if (settings.focusWindow[i].width == 0 || settings.focusWindow[i].height == 0) continue;
    sBTRect& window = windows.window[i];
    MapNormalizedRawRect2Stat(info, settings.focusWindow[i], &window);
    Print("[%s] CH = 0x%x   AF Window Set [#%d: %u, %u, %u, %u] %s\n\n", Name(), command.ChannelWord(), i, window.x,
          window.y, window.width, window.height, ResultText(result));
    windows.enable[i] = settings.focusEnable[i] != 0;
  }
  Extension(info).statistics->AFWindowsSet(&windows, kApplyNow);
  if (!PhaseDetects(info)) return result;
  return pdaf_->setUserDefinedROI(info.channel, settings.focusWindow, settings.focusEnable,
                                  HasTimeToWait(info) && session_.channels < kBusySession);
}

int CDSControllerTq8::ProcessFocusNow(sDSCChannelInfo& info, CHostCommand& command) {
  if (!info.af) return 1;
  auto request = command.Read<sCIspCmdVorteChAFFocusNow>();
  if (request.type == kTypeVideoAlternative) request.type = kTypeVideo;
  command.Write(request);
  std::memcpy(info.focus.focusNow, &request, sizeof request);
  ForFocusStatistics(info, [&](CFEStat& statistics) {
    return statistics.AF4FDEnableSet(request.objectFocus == kObjectFocusFaces, kApplyNow);
  });
  const sCIspCmdVorteChAFContinuousFocusEnable continuous = {{}, 1, Saturate<std::uint8_t>(request.contrastMethod)};
  info.af->ContinuousFocusEnable(info.channel, &continuous);
  if (request.usePhaseDetection && PhaseDetects(info)) pdaf_->focusNow(info.channel, &request);
  return info.af->FocusNow(info.channel, &request);
}

// The drivers act only on the modes for stills.
void CDSControllerTq8::StabiliserBracketingModeSend(const sDSCChannelInfo& info, std::uint64_t master,
                                                    bool rearPair) const {
  if (!lensController_) return;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (rearPair ? !IsInRearPair(channel) : channel != master) continue;
    lensController_->DriverPropertyAccess(channel, CLensCtrlDrv::PROPERTY_OIS_MODE_SWITCH,
                                          info.exposure.oisBracketingMode, true);
  }
}

int CDSControllerTq8::BracketingCaptureFocusHelper(const sDSCChannelInfo& info,
                                                   std::span<const sCIspAFBracketCaptureRect> windows,
                                                   bool multiChannel) {
  if (info.reprocess.mode == sDSCReprocess::kReplay) return 0;
  if (std::ranges::any_of(windows, [](const auto& window) { return window.index >= kWindows; })) return kFailed;
  const std::uint64_t master =
      switches_.masterSlaveSync ? CSystemConfigurator::instance->MasterChannelGet(info.channel) : info.channel;
  const std::uint64_t other = master == kWideChannel ? kTeleChannel : kWideChannel;
  const bool bothCameras = multiChannel && switches_.masterSlaveSync && Channel(other).multiCam.skipsFrames;
  // The focus filter answers with a frame, and gets none of a camera whose lens doesn't move.
  const bool focuses = info.af && info.module.hasFocus;
  int result = focuses ? info.af->FocusAndSuspendForBracket(info.channel, bothCameras) : 0;
  StabiliserBracketingModeSend(info, master < channels_ ? master : info.channel, multiChannel);
  for (const sCIspAFBracketCaptureRect& window : windows) {
    sBTRect rect;
    StatWindowMap(info, window.rect, &rect);
    result |= ForFocusStatistics(info, [&](CFEStat& statistics) {
      return statistics.AFWindow4BracketCaptureSet(static_cast<int>(window.index), &rect, kApplyNow);
    });
  }
  return result | ForFocusStatistics(info, [](CFEStat& statistics) {
           return statistics.AFWindow4BracketCaptureConfigured(kApplyNow);
         });
}

int CDSControllerTq8::BracketingStart(const CmdContext& command, const sAEBracketingParams& params) const {
  const int result = command.info.ae->BracketingParamsSet(command.info.channel, &params, kApplyNow);
  if (result == 0) StillCamerasAnnounce(command);
  return result;
}

int CDSControllerTq8::QuorlithCapture(CmdContext& command, const sCIspCmdChQuorlithCapture& request) {
  const sDSCChannelInfo& info = command.info;
  if (request.frames > sQuorlithSnapShot::kFramesMax || !frameHistory_) return kFailed;
  const sQuorlithSnapShot shot = SnapShotOf(request, info.exposure.bracketingMode, info.exposure.bracketSequence);
  Print("QL Capture: ch:0x%x num:%u retain:%u fstype:%u ts:%u mode:%u bktag:0x%x rqtype:%u\n", command.ChannelWord(),
        request.frames, request.retain, request.selection, request.timestamp[0], shot.bracketingMode, shot.captureTag,
        request.form);
  for (int i = 0; i < request.frames; ++i)
    Print("-- frameIdx[%d]:%u frameType[%d]:%u\n", i, request.frame[i].index, i, request.frame[i].type);
  info.capture->PropertyWrite(info.channel, IC_PROPERTY_STILL_CHANNELS, request.header.channelWord >> 16 & 0x7fff);
  const std::uint32_t master = CSystemConfigurator::instance->MasterChannelGet(info.channel);
  return frameHistory_->SnapShot(command.IsMultiChannel() ? command.ChannelWord()
                                 : master < channels_     ? master
                                                          : info.channel,
                                 &shot);
}

int CDSControllerTq8::BracketingDualRGBParamSet(CmdContext& command) { return BracketingDualParamSet(command, false); }
int CDSControllerTq8::BracketingDualRGBIRParamSet(CmdContext& command) { return BracketingDualParamSet(command, true); }

int CDSControllerTq8::BracketingDualParamSet(CmdContext& command, bool withIR) {
  sDSCChannelInfo& info = command.info;
  sDSCExposure& exposure = info.exposure;
  const auto request = command.Read<sCIspCmdChAEBracketingDualParamsSet>();
  if (request.count == 0) {
    command.Auxiliary(AUXILIARY_NOT_STREAMING);
    return 0;
  }
  if (const CmdResult refusal = RefusalOf(command)) return *refusal;
  if (request.count > kBrackets || request.windows > kWindows) return kFailed;
  if (!withIR && !exposure.TakesBracketLists()) return kFailed;

  auto mode = static_cast<std::int32_t>(exposure.BracketingMode());
  if (withIR && (mode < kFirstIRMode || mode > kLastIRMode)) mode = kLastIRMode;
  exposure.BracketSequenceAdvance(true, request.fromHistory);
  int result = 0;
  if (!withIR) result = BracketingCaptureFocusHelper(info, {request.window, request.windows}, command.IsMultiChannel());

  sAEBracketingParams params;
  params.settings = {.mode = static_cast<std::uint32_t>(mode),
                     .multiChannel = command.IsMultiChannel(),
                     .rgbIr = withIR,
                     .maxIntegrationTime = request.maxIntegrationTime,
                     .maxGain = request.maxGain,
                     .gainBias = request.gainBias,
                     .count = static_cast<std::uint8_t>(request.count)};
  for (int i = 0; i < request.count; ++i) {
    params.exposures.value[0][i] = request.first[i];
    if (withIR) {
      params.projector.illumination.strobePattern[i] = IRPatternCode(request.second[i]);
      Print("[%s] CH = 0x%x:RGB+IR BKT mode %d: IR pat[%i] = %d\n", Name(), command.ChannelWord(), mode, i,
            params.projector.illumination.strobePattern[i]);
    } else {
      params.exposures.value[1][i] = request.second[i];
    }
  }
  result |= BracketingStart(command, params);
  if (request.fromHistory) result |= QuorlithCapture(command, request.capture);
  BracketingDualTrace(command, request, mode, withIR, result);
  return result;
}

void CDSControllerTq8::BracketingDualTrace(const CmdContext& command,
                                           const sCIspCmdChAEBracketingDualParamsSet& request, std::uint32_t mode,
                                           bool withIR, int result) const {
  const sDSCChannelInfo& info = command.info;
  Print(withIR ? "[%s] CH = 0x%x %zu AE RGB+IR Bracketing Set [count #%d, mode %d, GB 0x%x, MaxInt %d, maxGain 0x%x], "
                 "afWin #%dQL %d [%d %d] %s\n"
               : "[%s] CH = 0x%x %zu AE DUAL Bracketing Set [count #%d, mode %d, GB 0x%x, MaxInt %d, maxGain 0x%x], "
                 "afWin #%dQL %d [%d %d] %s\n",
        Name(), command.ChannelWord(), std::size_t{CSystemConfigurator::instance->MasterChannelGet(info.channel)},
        request.count, mode, request.gainBias, request.maxIntegrationTime, request.maxGain, request.windows,
        request.fromHistory, request.capture.retain, request.capture.frames, ResultText(result));
}

void CDSControllerTq8::ReleaseGeneralProcessBuffers(sDSCChannelInfo& info) {
  const auto release = [](CBuffer* buffer) {
    if (buffer) buffer->Release();
  };
  const sDSCGeneralProcess held = std::exchange(info.generalProcess, {});
  for (CBuffer* buffer : {held.parameters, held.outputMeta, held.input}) release(buffer);
  std::ranges::for_each(held.output, release);
}
