// Copies the facts of a frame into the channel's record, and keeps the books of the camera group.

#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/FormatTables.h"
#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/service/CProcWindowService.h"

using namespace algoctl;

namespace {

constexpr std::uint32_t kFramesOfFlash = 4;  // the lit one, and those that are still exposed for it
constexpr std::uint32_t kSlaveRefreshMicroseconds = 250'000;

void FactsCopy(sAlgoControlChDescr& ch, const sMetaData& meta) {
  const sRawPixelInfo& pixels = meta.rawPixelInfo;
  ch.frame.flowFrameInfo = {rawFormatOfPixelType(pixels.pixelFormat), pixels.packing, pixels.compressed != 0,
                            pixels.compandType, meta.compressedHeight};
  ch.frame.frameNumber = meta.frameNumber;
  ch.sizes.procImageSize = {static_cast<std::uint16_t>(meta.frameWidth), static_cast<std::uint16_t>(meta.frameHeight)};
  std::ranges::copy(meta.fovRatios, ch.faces.faceZoomRatio.begin());
  ch.pair.groupCrops = {meta.activeRect, meta.inputRect, meta.fsclCrop};
  ch.pair.masterFacts = {meta.ae.isStable,     meta.ae.targetSceneBrightness,
                         meta.ae.gainAtCap,    meta.awb.stable,
                         meta.awb.reportedCct, static_cast<std::uint8_t>(meta.awb.rgbColorSpace)};
  if (meta.flashActive) ch.ltm.ltmStartFrame = meta.frameNumber + kFramesOfFlash;
}

// An idle slave runs its pipe now and then, so that its tone mapping is ready when it becomes the master.
void SlaveRefreshDecide(Topic<PairFields>& pair) {
  const std::uint64_t now = IspTimeCodeGet();
  for (std::size_t flag = 0; flag < pair.slaveRefresh.size(); ++flag) {
    if (ClockToMicroSecondConvert(now - pair.refreshTime[flag]) < kSlaveRefreshMicroseconds) continue;
    pair.slaveRefresh[flag] = true;
    pair.refreshTime[flag] = now;
  }
  pair.ltmRunFromMaster = pair.slaveRefresh[1];
}

// A frame without colour has no white balance.
void WhiteBalanceNeutralise(sMetaData& meta) {
  constexpr std::int16_t kOne = kUnityQ12;
  constexpr std::int16_t kIdentity[] = {kOne, 0, 0, 0, kOne, 0, 0, 0, kOne};
  sAWBSettings& awb = meta.awb;
  for (auto* gains : {&awb.gains, &awb.calibratedGains, &awb.normalizedGains, &meta.wbGains})
    std::ranges::fill(*gains, kUnityQ12);
  awb.gainRatio = awb.calGainR = awb.calGainB = kUnityQ12;
  std::ranges::copy(kIdentity, awb.ccm);
}

void MasterFactsReport(const HostMetaData& host, const MasterFacts& facts) {
  if (auto* ae = host.Get<sCIspMetaDataSharedAE>()) {
    ae->isStable = facts.aeStable;
    ae->targetSceneBrightness = facts.targetSceneBrightness;
    ae->gainAtCap = facts.gainAtCap;
  }
  if (auto* awb = host.Get<sCIspMetaDataSharedAWB>()) {
    awb->stable = facts.awbStable;
    awb->cct = facts.cct;
    awb->rgbColorSpace = facts.rgbColorSpace;
  }
}

// Capture's choice of a decimated auxiliary output stands while only the scalers have outputs.
void OutputModeDecide(const Topic<OutputFields>& out, sMetaData& meta) {
  const bool scalers = out.besOutEnable[kOutVideo] || out.besOutEnable[kOutAux];
  meta.yccMode = !out.yccEnable ? kOutputScalers : scalers ? kOutputBoth : kOutputColour;
  if (out.yccEnable || meta.outputMode != kOutputAuxDecimated) meta.outputMode = meta.yccMode;
}

// The flow is rebuilt with this frame, and a caller that waits for the change is released by its statistics.
void OutputChangeTake(sAlgoControlChDescr& ch, std::uint32_t frameNumber) {
  if (!ch.out.outputConfigChanged && !ch.out.yccOutDisabled) return;
  ch.out.outputConfigChanged = ch.out.yccOutDisabled = false;
  ch.frame.flushFrame = frameNumber;
  ch.frame.flowResetRequest = true;
}

}  // namespace

void CAlgoControl::MiscSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  sMetaData& meta = frame.meta;
  if (ch.drv.rawProcDrv) ch.drv.rawProcDrv->SetFirstPixel(eFEFirstPixelType{meta.rawPixelInfo.firstPixel});
  FactsCopy(ch, meta);
  DepthActivityUpdate(frame);
  if (frame.FollowsMaster() && !frame.IsStill()) SlaveRefreshDecide(ch.pair);
  GroupHostMetaDataWrite(frame);
  if (meta.IsFromIRCamera() || meta.frameType == kFrameTypeMonochrome) WhiteBalanceNeutralise(meta);
  if (ch.pair.msControl) HostMetaDataHandOver(frame);
  SlaveModeDecide(frame);
  OutputModeDecide(ch.out, meta);
  OutputChangeTake(ch, meta.frameNumber);
  if (group_.slaveCount > 2) IdleSlavesStop(frame);
}

// Records whether the depth engine works on previews and on stills. The second camera of a pair has the last word.
void CAlgoControl::DepthActivityUpdate(const Frame& frame) {
  const Channel& ch = frame.ch;
  const bool second = ch.channel == kTeleChannel || ch.channel == kInfraredChannel;
  for (eAlgoControlFlowType path : {kVideo, kStill}) {
    bool active = std::ranges::any_of(
        Channels(), [&](const Channel& each) { return IsRear(each.channel) && WantsDepth(each, path); });
    if (second) active = (active || ch.orderSync) && !frame.meta.skipDepth;
    group_.pdeActive[path] = active;
  }
}

void CAlgoControl::GroupHostMetaDataWrite(const Frame& frame) {
  const sMetaData& meta = frame.meta;
  if (!meta.statMS) MasterFactsReport(frame.host, channels_[group_.syncStatChannel].pair.masterFacts);
  auto* input = frame.host.Get<sCIspMetaDataSharedInput>();
  if (!input) return;
  input->flashValue = meta.flash.frameCount;
  input->flashActive = meta.flashActive;

  // The corners of the tele camera's field of view in the wide camera's.
  float corners[4][2] = {};
  const CProcWindowService* windows = CProcWindowService::instance;
  const Channel* tele = ChannelAt(kTeleChannel);
  if (frame.ch.channel == kWideChannel && frame.ch.pair.msControl && windows && tele)
    windows->GetRelativeFOV(kTeleChannel, kWideChannel, PROC_CROP_FES, tele->frame.frameNumber, meta.frameNumber,
                            meta.fovRatios[kTeleFromWide], corners);
  for (std::size_t corner = 0; corner < std::size(corners); ++corner)
    for (std::size_t axis = 0; axis < 2; ++axis)
      input->relativeFieldOfView[corner][axis] = Saturate<std::int16_t>(corners[corner][axis] * 1000.0f);
}

// The master's host metadata stays here until every slave that was captured with it has added its record.
void CAlgoControl::HostMetaDataHandOver(const Frame& frame) {
  const std::uint32_t own = 1u << frame.ch.channel;
  if (frame.ch.pair.msSyncMaster) {
    CBuffer* host = IsInSync(frame.meta) ? frame.buffers[QuorlithOutSlot::kHostMetaData] : nullptr;
    handOver_ = {CBufferRef::Share(host), own, 1};
    return;
  }
  if (!handOver_.msHeldBuffer || handOver_.servedMask & own) return;
  FillSlaveMetaData(handOver_.msHeldBuffer, frame);
  handOver_.servedMask |= own;
  if (++handOver_.served == frame.meta.ChannelsInSync()) handOver_.msHeldBuffer.Reset();
}

// A slave runs its whole pipe, whatever the host has asked for, while the depth engine or the master's pyramid needs
// it.
void CAlgoControl::SlaveModeDecide(const Frame& frame) {
  Channel& ch = frame.ch;
  sMetaData& meta = frame.meta;
  const bool depth = !meta.skipDepth && std::ranges::any_of(Channels(), [&](const Channel& each) {
    return WantsDepth(each, PathOf(frame.IsStill()));
  });
  ch.pair.slaveCamProcMode = depth ? kProcFull : ch.pair.slaveCamProcModeRequest;

  const auto& master = channels_[group_.syncMasterChannel].out;
  const bool follows = !frame.IsStill() && meta.pyramidFromMaster && !meta.prevMS && IsInSync(meta);
  if (!follows || !master.auxPyrEnable || !master.pyrBaseHeight) return;
  ch.pair.slaveCamProcMode = kProcFull;
  ch.frame.pyramidEn = true;
  meta.pyramidWord = 1;
  static_cast<Pyramid&>(ch.out) = master;
}

// With three cameras the temporal filter's buffers are scarce, so an idle slave gives its own up.
void CAlgoControl::IdleSlavesStop(const Frame& frame) {
  for (Channel& slave : Channels()) {
    const bool idle = group_.msChannelMask >> slave.channel & 1 && slave.channel != frame.meta.masterChannel &&
                      slave.pair.slaveCamProcModeRequest != kProcFull;
    if (!idle || !slave.link[kVideo].running || slave.noise.ctfStopped) continue;
    slave.link[kVideo].flow->StopCTF(slave.channel, slave.noise.ctfStopFlag);
    slave.noise.ctfStopped = slave.noise.tfFlags.bypass = true;
    slave.noise.ctfStopFlag = false;
  }
}
