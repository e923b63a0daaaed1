// Starts and stops a channel's stream. The order of the calls is what the hardware and the filters rely on.

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/OutputPlanes.h"
#include "camfirm/common/controller/target/commands/ManualExposure.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/service/CPipelineDecimationService.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8";

constexpr std::uint32_t kFromTheFirstFrame = 0;

// The format of the output from which the pyramid is made.
std::uint32_t PyramidSourceFormat(const sDSCChannelInfo& info) {
  const bool showsSCL1 = info.preview.stream == 1 || info.preview.stream == 3;
  const sDSCOutput& scl1 = info.output[OUTPUT_SCL1];
  if (showsSCL1 && (scl1.configured || info.output[OUTPUT_MAIN].configured)) return scl1.pixelFormat;
  return !showsSCL1 && info.ycc.configured ? info.ycc.pixelFormat : 0;
}

void ModulePowerSet(const sDSCChannelInfo& info, bool on) {
  CPowerSupply* supply = CPowerSupply::instance;
  if (!supply) return;
  if (on) {
    supply->TurnOnPower(info.channel, RAIL_ALL);
    supply->WaitHWReady();
  } else {
    supply->TurnOffPower(info.channel, RAIL_ALL);
  }
  info.capture->ModulePoweredSet(on);
}

void RealTimeDmaSet(std::uint64_t channel, bool active) {
  if (TunableManager* tunables = TunableManager::GetInstance()) tunables->InitRTDmaConfig(channel, !active);
}

// The IR camera's exposure control needs the period of the flood illuminator.
void ProjectorAnnounce(const sDSCChannelInfo& info) {
  constexpr std::uint32_t kEmitters = 5;
  constexpr std::uint32_t kFlood = 2;
  std::uint16_t id = 0, version = 0, flags = 0;
  std::uint32_t calibratedCurrents[kEmitters] = {}, maxCurrents[kEmitters] = {}, periods[kEmitters] = {};
  if (info.capture->ProjectorSpecGet(info.channel, &id, &version, calibratedCurrents, maxCurrents, periods, &flags) ==
      0)
    info.ae->CaptureStartInit(info.channel, periods[kFlood]);
}

}  // namespace

int CDSControllerTq8::ChannelStart(std::uint64_t channel) {
  TracePoint(KTRACE_EVENT_CDSControllerTq8_ChannelStart);
  currentChannel_ = channel;
  sDSCChannelInfo& info = Channel(channel);
  const std::uint16_t last = info.configuration.requested;
  if (info.reprocess.IsRaw()) return kFailed;  // Its flow runs, but the sensor's frames wouldn't come.
  if (!ChannelSensorAvailableGet(channel)) {
    if (LogsErrors()) FFW_ERROR("%s: ch[%zu] has no sensor", Name(), info.channel);
    return kFailed;
  }
  if (!info.IsConfigured() && ChannelReset(channel, last != kNoConfiguration ? last : 0) != 0) return kFailed;
  if (!SlotIsFree(info)) {
    if (LogsErrors()) FFW_ERROR("%s: ch[%zu] needs the statistics unit of a camera that streams", Name(), info.channel);
    return kFailed;
  }
  TracePoint(KTRACE_EVENT_CaptureStart);

  if (BackEndBuffersRequest(info) != 0) return kFailed;
  ModulePowerSet(info, true);
  UpdateDecimationConfig(channel);
  PerformanceBlockInit(info);
  RealTimeDmaSet(channel, true);

  if (lensController_) lensController_->ChannelStart(channel);
  if (motionCapture_) motionCapture_->StartCapture();
  if (lensController_) lensController_->ApsMotionProcessStart(channel, true);
  if (info.lensShading.configured && info.tone.localStarted) {
    info.ltm->Start();
    // The end of a stream takes this switch from algorithm control, while the tone-curve filter stays suspended.
    if (info.tone.rgbCurve) LTMRGBToneCurveEnable(channel, true);
  } else {
    info.ltm->Stop();
  }
  // It takes the stills' output, too, and they would come unwritten. Those of colour processing don't need it.
  if (info.output[OUTPUT_CAPTURE].configured && !info.ycc.configured)
    algoControl_->OutputStreamEnable(channel, OUTPUT_CAPTURE, true, kFromTheFirstFrame);
  if (info.awb) info.awb->SetFileVersionUpdate(channel, info.setFileVersion, info.setFileSubVersion);

  PreCameraStartConfig(info);
  SensorInterfacesConfig(info);
  // The last stream has used up what capture had been given for the first frames.
  if (!info.flow.inStandby) dsc::ManualExposureFollow(info);
  info.flow.streaming = true;
  PipelineFrequencyRequest(info);
  UpdateSetFileParams(channel);
  NoiseModelsInstall(info);
  ProjectorAnnounce(info);
  info.ae->PropertyWrite(channel, AE_PROPERTY_INTERMEDIATE_GAIN, 0, kForEver);
  MasterExposureHold(channel);

  const int result = CaptureAndFlowStart(info);
  if (lensController_) lensController_->OisMotionProcessStart(channel, true);
  // After a failure the host's channel does not count as streaming, so no stop will come.
  if (result != 0) ChannelStop(channel, false);
  return result;
}

// After a failure neither runs.
int CDSControllerTq8::CaptureAndFlowStart(const sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  info.capture->CaptureStart(channel);
  int result = ImageCaptureInit(channel);
  if (result == 0) result = SlotStart(info);
  // The slots' machine doesn't tell whether the flow has started.
  if (!flow_->ChannelStreams(channel)) result = kFailed;
  if (result == 0) return 0;

  // The flow only stops what it has started.
  info.capture->CaptureStop(channel, kForEver);
  flow_->ImageCaptureLocalRawOutDisable(channel);
  return result;
}

// The pyramids' buffers are shared like those for distortion correction.
int CDSControllerTq8::BackEndBuffersRequest(const sDSCChannelInfo& info) {
  int result = 0;
  const sDSCPyramid& pyramid = info.pyramid;
  if (pyramid.enable && !(info.channel == CIMAGEFLOW_FCAM_IR && session_.frontSyncGroup)) {
    std::uint64_t width = 0, height = 0;
    GetMaxFESOutputSize(&width, &height);
    sSharedFrames frames{info.channel, static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height),
                         PyramidSourceFormat(info)};
    std::uint32_t levels = pyramid.level;
    for (std::uint64_t channel = 0; channel < channels_; ++channel) {
      const sDSCChannelInfo& camera = Channel(channel);
      if (!camera.IsConfigured() || !camera.pyramid.enable) continue;
      frames.Add(camera, PyramidSourceFormat(camera));
      levels = std::max<std::uint32_t>(levels, camera.pyramid.level);
    }
    const auto request = [&](std::uint32_t source) {
      return flow_->RequestAuxsclPYRBuffers(info.channel, frames.width, frames.height, pyramid.option, levels,
                                            eCIspOutputFormats{source}, 0);
    };
    const std::uint32_t widest = SharedFormat(frames.format, frames.withOthers && !flow_->SharesPyramids(info.channel));
    result = request(widest);
    const bool mayReshape = !AnyChannelStreams();
    if (result != 0 && (mayReshape || widest != frames.format)) {
      if (mayReshape) flow_->ReleaseAuxsclPYRBuffers();
      result = request(frames.format);
    }
    algoControl_->AuxSclPyrConfig(info.channel, pyramid.enable, pyramid.option, pyramid.level);
  }
  return info.tone.distortionCorrected ? result | DistortionBuffersRequest(info) : result;
}

// The register tunables depend on which slots use the front end. The first stream chooses them for its whole session.
void CDSControllerTq8::PerformanceBlockInit(const sDSCChannelInfo& info) {
  if (AnyChannelStreams() && !session_.frontSyncGroup) return;
  if (session_.channels < 2) session_.frontSyncGroup = false;
  if (session_.frontSyncGroup && LogsWarnings())
    FFW_WARNING("activeChCnt %d activeChMask %x activeSyncGroupChMask %x", static_cast<int>(session_.channels),
                session_.channelMask, session_.GroupMask(info.channel));

  bool live[kSlots] = {true, true};
  const std::uint32_t mask = session_.channelMask ? session_.channelMask : 1u << info.channel;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (!(mask >> channel & 1)) continue;
    const std::uint32_t type = Channel(channel).ForcedFlowType().value_or(flow_->StreamingModeGet(channel));
    live[SlotOf(channel)] = type != FLOW_STREAMING_BACK_END;
  }
  CSystemConfigurator::instance->IspHPerfBlockInit(info.channel, live[0], live[1],
                                                   info.flow.highPerformance || session_.frontSyncGroup);
}

// A rear camera that joins a running master suspends the master's exposure control until its own has caught up.
// Exposure statistics are taken from every frame while the command is under way.
void CDSControllerTq8::MasterExposureHold(std::uint64_t channel) {
  const sDSCChannelInfo* leader = RearLeaderOf(channel);
  if (!leader) return;

  constexpr auto kSlot = CPipelineDecimationService::kExposureStats;
  CPipelineDecimationService* decimation = CPipelineDecimationService::instance;
  int index = -1, group = -1;
  std::uint32_t runMask = 0, cycleLength = 0;
  const bool saved = decimation && decimation->GetConfigSetting(kSlot, index, group, &runMask, &cycleLength) == 0;
  if (saved) decimation->AddOrModifyOneConfig(kSlot, 0, 1, 1, index, group);
  leader->ae->UpdateSuspendAutoResume(channel, leader->channel, channel, kApplyNow);
  if (saved) decimation->AddOrModifyOneConfig(kSlot, 0, runMask, cycleLength, index, group);
}

int CDSControllerTq8::ChannelStop(std::uint64_t channel, bool standby) {
  currentChannel_ = channel;
  sDSCChannelInfo& info = Channel(channel);
  if (info.reprocess.IsRaw()) RawReprocessEnable(channel, false);  // It has begun in a pause, which ends now.
  if (lensController_) lensController_->OisMotionProcessStart(channel, false);
  if (motionCapture_ && info.flow.streaming) motionCapture_->StopCapture();  // not again after a standby
  if (lensController_) {
    lensController_->ChannelPrepareToStop(channel);
    if (!lensController_->IsChannelRunning(channel)) lensController_->ChannelStop(channel, kForEver);
  }

  if (!standby) info.cropInUse = CROP_MAIN;  // After a standby the host doesn't configure the outputs again.
  info.reprocess.cropMode = CROP_MAIN;
  info.flow.standbyRequested = standby;
  const int result = SlotStop(info);

  flow_->RestoreDefautFlowConnection(channel, static_cast<eImageFlowConnectionType>(info.flow.connectionMode));
  info.flow.streaming = false;
  if (channel == CIMAGEFLOW_FCAM_IR) session_.frontSyncGroup = false;
  if (!session_.enabled && session_.Leave(channel)) {
    info.multiCam.member = false;
    session_.GroupsClear();
  }

  RealTimeDmaSet(channel, false);
  PostCameraStopConfig(info);
  PropertyWrite(channel, kPropertyWaitSensorReady, 0);
  // A running lens loop parks the lens while the frames run out, and stops only now.
  if (lensController_ && lensController_->IsChannelRunning(channel)) lensController_->ChannelStop(channel, kForEver);
  if (standby) return result;  // A start out of it doesn't program the sensor again.
  InterfaceFormatApply(info);
  ModulePowerSet(info, false);
  return result;
}

bool CDSControllerTq8::AnyChannelStreams() const {
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    if (Channel(channel).flow.streaming) return true;
  return false;
}
