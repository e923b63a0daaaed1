// Decides whether the oldest frame of a queue can be processed now, and prepares the channel for it.

#include <algorithm>
#include <tuple>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/WhiteBalanceReflow.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/StillLosses.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControl";

constexpr std::uint64_t kSyncWaitBacklog = 3;  // frames; a longer queue ends the wait for a marker
constexpr std::uint64_t kPartnerBacklog = 5;   // frames; a longer queue ends the wait for another camera
constexpr std::uint32_t kStaleTags = 10;

bool IsPureSlave(const sMetaData& meta) { return !meta.statMS && !meta.prevMS; }

void StillTrace(const sAlgoControlChDescr& ch, const sMetaData& meta) {
  CLogger::Log(
      "Algo: frame=%d,ch=%ld,mp=%d,ms=%d,still=%d,prevMS=%d,statMS=%d,syncTag=%d,chInSync=%d,gdc=%d,skipDepth=%d\n",
      meta.frameNumber, ch.channel, PassModeOf(meta), StepModeOf(meta), 1, meta.prevMS, meta.statMS, meta.SyncTag(),
      meta.ChannelsInSync(), ch.frame.gdcOn, meta.skipDepth);
  CLogger::Log(
      "Algo: frame=%d,ch=%ld,flash=%d,%d,hrOn=%d,brM=%d,PB=%d,BC=%d,SIFR=%d,genHue=%d,bNightMode=%d,bGenPyramid=%d\n",
      meta.frameNumber, ch.channel, meta.flashActive, ch.frame.flashPass, meta.hrActive, meta.ae.bktMode,
      meta.ae.bktStartsNext, meta.bracketNotFirst, meta.ae.sifrOn, meta.genHue, kNightMode.Get(meta.passStepModes),
      ch.frame.pyramidEn);
}

// Where a still stands in the order: first pictures go before second ones, and the master's before the slave's.
auto PlaceOf(const sMetaData& still) {
  const bool isSecond = still.flashSecondOutput || still.sifrFrameType == sMetaData::kSifrFrame;
  return std::tuple(still.SyncTag(), isSecond, !still.prevMS);
}

const sBTRect& DisplayedWindow(const sMetaData& meta) {
  return meta.previewScaler <= kOutAux ? meta.scalerCrop[meta.previewScaler] : meta.yccCropVideo;
}

}  // namespace

bool CAlgoControl::StartOfFrameInit(Channel& ch, sMetaData& meta, bool still) {
  SlaveModesTake(meta);
  const bool admitted = IsAdmitted(ch, meta, still);
  if (still && ch.channel == kTeleChannel) StaleStillFlush();
  if (!admitted) return false;

  // The cameras take turns within a set only. After a frame that the master takes alone, it begins the next set, too.
  // A still that waits between its passes has its turn until the last one.
  if (!WaitsBetweenPasses(meta)) group_.lastChannel[PathOf(still)] = IsInSync(meta) ? ch.channel : Group::kNoChannel;
  const Channel& master = channels_[group_.syncMasterChannel];
  if (still && IsPureSlave(meta) && master.mpInfo.mode == MULTI_PASS_FLASH)
    SlaveWhiteBalanceTake(meta, master.awbReflowRecord);

  FrameFlagsSet(ch, meta, still);
  SavedWhiteBalanceApply(ch, meta);
  GroupWindowExchange(ch, meta);
  TopicLevelsSet(still || ch.msInfo.going, still || ch.msInfo.going);
  if (still) {
    MasterWhiteBalanceApply(ch, meta);
    StillTrace(ch, meta);
  }
  const bool dataComplete = SequenceOpen(ch, meta);
  TuningParamsUpdate(ch, meta);
  return dataComplete;
}

// The master's frames can say how much of its pipe each slave is to run.
void CAlgoControl::SlaveModesTake(const sMetaData& meta) {
  const auto& modes = meta.slaveModes;
  if (!modes.present || !meta.prevMS) return;
  for (const auto& entry :
       std::span(modes.entries).first(std::min<std::size_t>(modes.count, std::size(modes.entries)))) {
    Channel* slave = ChannelAt(entry.channel);
    if (slave) slave->pair.slaveCamProcModeRequest = entry.mode;
  }
}

// The cameras of a group take turns, and the master goes first. A camera also waits while its own last frame is held
// back for ordering. No video frame waits for ever, since its partner may never come.
bool CAlgoControl::IsAdmitted(const Channel& ch, const sMetaData& meta, bool still) {
  const sEntry* held = heldOutput_[PathOf(still)]->PeekByIndex(0);
  bool turn;
  if (IsInSync(meta) && group_.msControlEnabled)
    turn = HasTurnInGroup(ch, meta, still);
  else if (meta.syncWait)
    turn = meta.syncWaitDone || ch.inputQueue->Count() > kSyncWaitBacklog;
  else
    turn = !(held && ch.channel == kTeleChannel);

  if (turn && !(held && held->first == ch.channel)) return true;
  if (still || ch.inputQueue->Count() <= kPartnerBacklog) return false;
  FFW_WARNING("more than 5 frames are accumulated");
  return true;
}

bool CAlgoControl::HasTurnInGroup(const Channel& ch, const sMetaData& meta, bool still) const {
  const std::uint32_t master = group_.syncMasterChannel;
  const std::uint32_t last = group_.lastChannel[PathOf(still)];
  const auto isDone = [&](std::uint64_t channel) { return (group_.stillDoneMask >> channel & 1) != 0; };

  if (still && meta.ChannelsInSync() <= 2) return !IsPrecededByStill(meta);
  if (still && !meta.prevMS) return ch.pair.msControl ? isDone(master) && !isDone(ch.channel) : last != ch.channel;
  if (still && ch.pair.msControl) return !isDone(ch.channel);
  return last != ch.channel || ch.channel != master;
}

// The frame history sends the stills of a set together, so nobody waits for one that hasn't come.
bool CAlgoControl::IsPrecededByStill(const sMetaData& meta) const {
  return std::ranges::any_of(Channels(), [&](const Channel& other) {
    const sEntry* next = other.NextStill();
    if (!next || other.channel == meta.chIndex || IsInRearPair(other.channel) != IsInRearPair(meta.chIndex))
      return false;
    const sMetaData& first = MetaDataOf(*next);
    return IsInSync(first) && !StillLosses::IsLost(first) && PlaceOf(first) < PlaceOf(meta);
  });
}

// A held still whose partner is long gone would block the ones behind it.
void CAlgoControl::StaleStillFlush() {
  const sEntry* held = heldOutput_[kStill]->PeekByIndex(0);
  const std::uint32_t lastTag = channels_[kWideChannel].link[kStill].lastSentTag;
  if (!held || lastTag == 0) return;
  const sMetaData& meta = MetaDataOf(*held);
  if (meta.SyncTag() + kStaleTags >= lastTag) return;
  ALGO_ERROR("Flush outgoing Q: ch=%d, frame=%d, tag=%d,%d", meta.chIndex, meta.frameNumber, meta.SyncTag(), lastTag);
  HeldOutputSend(kStill);
}

void CAlgoControl::FrameFlagsSet(Channel& ch, const sMetaData& meta, bool still) {
  constexpr std::uint32_t kPreflashWhiteBalance = 1;
  auto& frame = ch.frame;
  frame.multiStepActive = false;
  frame.stillInProgress = still;
  frame.multiPassActive = PassModeOf(meta) != MULTI_PASS_NONE;
  frame.dualRsclSplit = !still && ch.raw.dualRsclSecond;
  frame.sbsActive = ch.raw.sbsEnable || (still && !meta.IsFromIRCamera());
  frame.pyramidEn = meta.pyramidWord != 0;
  frame.gdcOn = ch.Warps(still);
  const bool withheld = !still && ch.gdc.tileGdc[GdcFields::kVideo] && !ch.CanWarp(still);
  if (withheld && !ch.gdc.withheld && LogsWarnings())
    FFW_WARNING("ch=%zu: no distortion correction beside an uncompressed colour output", ch.channel);
  if (!still) ch.gdc.withheld = withheld;
  frame.gdcTwoPass = ch.gdc.tileGdc[still ? GdcFields::kStillTwoPass : GdcFields::kVideoTwoPass];
  frame.flashPass = meta.flashActive && meta.flash.option && meta.flash.commandValue == kPreflashWhiteBalance;
  frame.feStatSetupDone = false;
  ch.gdc.maxGdcStrength = ch.gdc.gdcStrength[PathOf(still)];
  ch.pair.slaveRefresh = {};
  if (!meta.prevMS && ch.pair.slaveCamProcModeRequest != kProcFull) ch.noise.tfFlags.bypass = true;
}

// A flash pass, and the later frames of a bracket, take a white balance that was computed for an earlier frame.
void CAlgoControl::SavedWhiteBalanceApply(Channel& ch, sMetaData& meta) {
  if (!ch.awbReflowRecord) return;
  const sAWBMetaData& saved = *ch.awbReflowRecord;
  if (ch.frame.flashPass) {
    WhiteBalanceReplace(meta, saved);
    meta.ae.ispGain = kUnityQ8;
    std::ranges::copy(meta.awb.calibratedGains, meta.wbGains);
  }
  if (meta.awbReflowMerge && !meta.awbReflowRequest && saved.frameNumber <= meta.frameNumber) {
    WhiteBalanceMerge(meta, saved);
    AdjustAWBForHR(ch, meta);
  }
}

void CAlgoControl::MasterWhiteBalanceApply(Channel& ch, sMetaData& meta) {
  if (!meta.flashActive || !IsInSync(meta) || !group_.msControlEnabled || !IsPureSlave(meta) || !IsRear(meta.chIndex))
    return;
  const std::optional<sAWBMetaData>& masters = channels_[group_.syncMasterChannel].awbReflowRecord;
  SlaveWhiteBalanceTake(meta, masters);
  ch.awbReflowRecord = masters;
}

// The master publishes what it shows, in the sensor's pixels, and the frames of its slaves carry that window, unless
// capture has matched the windows of both cameras or the frame is a replayed one.
void CAlgoControl::GroupWindowExchange(Channel& ch, sMetaData& meta) {
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  std::uint64_t masterChannel = system ? system->MasterChannelGet(ch.channel) : ch.channel;
  if (meta.chIndex == kInfraredChannel) masterChannel = kFrontChannel;
  const Channel* master = ChannelAt(masterChannel);

  const CProcWindowService* windows = CProcWindowService::instance;
  if (master == &ch && windows) {
    sBTRect& window = ch.pair.groupWindow;
    windows->MapAbsoluteRect(meta.chIndex, PROC_DOMAIN_FES, PROC_DOMAIN_SENSOR, &DisplayedWindow(meta), &window,
                             meta.frameNumber, false);
    if (meta.binningH) window.width *= 2 * meta.binningH;
    if (meta.binningV) window.height *= 2 * meta.binningV;
  }
  if (master && meta.visionRect.width == 0) meta.visionRect = master->pair.groupWindow;
}

// Opens the frame's record of passes or steps. Returns false while its first pass waits for data.
bool CAlgoControl::SequenceOpen(Channel& ch, const sMetaData& meta) {
  const eMultiPassMode mode = PassModeOf(meta);
  if (mode == MULTI_PASS_NONE) {
    ch.frame.multiStepActive = StepModeOf(meta) != MULTI_STEP_NONE;
    if (ch.frame.multiStepActive) MultiStepInfoInit(ch, StepModeOf(meta), meta.frameNumber, meta.genHue != 0);
    return true;
  }

  const bool flash = mode == MULTI_PASS_FLASH;
  const bool tagged = flash && meta.syncTag & sMetaData::kSyncTagValid &&
                      (ch.channel == kTeleChannel || ch.channel == kSuperWideChannel);
  const std::uint32_t tag = tagged ? meta.SyncTag() : kNoFrame;
  if (flash && kSaveWhiteBalance.Get(meta.passStepModes)) {
    ch.awbReflowRecord = meta.awb;
    ch.awbReflowRecord->frameNumber = meta.frameNumber;
    ch.awbReflowRecord->frameTag = tag;
  }
  MultiPassInfoInit(ch, mode, meta.frameNumber, kStartAtPassZero.Get(meta.passStepModes), meta.awbReflowRequest, tag);
  return ch.mpInfo.dataExp == ch.mpInfo.dataAct;
}

void CAlgoControl::TopicLevelsSet(bool stillInWork, bool sequenceInWork) {
  constexpr std::uint8_t kTraceLevel = 200, kNegStatsLevel = 255;
  for (int topic = 0; topic < kTopics; ++topic) {
    const bool applies = topic == kStillCap ? stillInWork : topic == kMultiPass ? sequenceInWork : true;
    const bool traced = applies && traceMask_ >> topic & 1;
    topicLogLevel_[topic] = !traced ? DbgLevel() : topic == kNegStats ? kNegStatsLevel : kTraceLevel;
  }
}
