// Collects the frames that the cameras of a group took at the same instant, and stores and sends them as a set.

#include <algorithm>
#include <iterator>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Quorlith/QuorlithSyncChannel.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/StillLosses.h"

namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlithTq9";

bool FollowsFlash(const sMetaData& meta) { return meta.flashActive && meta.flash.option; }

void SettingsTake(ChQuorlithDescr& channel, const sMetaData& meta) {
  const sSlaveModes& modes = meta.slaveModes;
  if (!modes.present) return;
  channel.enqueueFrames = modes.enqueue || meta.prevMS;
  for (const sSlaveModes::Entry& entry :
       std::span(modes.entries, std::min<std::size_t>(modes.count, std::size(modes.entries))))
    if (entry.channel == channel.channel) channel.slaveProcMode = eQuorlithSlaveCamProcMode{entry.mode};
}

void IRFrameReport(const HostMetaData& master, const HostMetaData& slave) {
  auto* list = master.Get<sCIspMetaDataSharedSlaveCameras>();
  const std::uint32_t index = list ? list->count : 0;
  if (!list || index >= std::size(list->records)) return;
  list->count = index + 1;
  sHostSlaveCamera& frame = list->records[index];
  frame.version = 1;
  frame.channel = kInfraredChannel;
  if (const auto* projector = slave.Get<sCIspMetaDataSharedProjector>()) frame.projectorPattern = projector->pattern;
}

void ControlStateCopy(const HostMetaData& from, const HostMetaData& to) {
  const auto copy = [&]<typename Section>(std::uint32_t Section::*field) {
    if (auto* source = from.Get<Section>(), *target = to.Get<Section>(); source && target)
      target->*field = source->*field;
  };
  copy(&sCIspMetaDataSharedAE::suspended);
  copy(&sCIspMetaDataSharedAWB::bracketCapture);
}

void SyncWordReport(const sMSFrameDescriptor& frame, std::uint32_t channelsInSync) {
  if (auto* input = frame.Host().Get<sCIspMetaDataSharedInput>())
    input->syncTag = frame.Meta().SyncWordWith(channelsInSync);
}

}  // namespace

// The frames of one instant, by channel. They are still in their channels' waiting places.
struct CQuorlithTq9::FrameSet {
  template <typename Action>
  void ForEach(Action action) {
    for (std::uint64_t channel = 0; channel < kChannels; ++channel)
      if (frames[channel]) action(channel, *frames[channel]);
  }
  sMetaData& MasterMeta() const { return frames[master]->Meta(); }

  sMSFrameDescriptor* frames[kChannels] = {};
  sFrameDescriptor* stills[kChannels] = {};
  std::uint64_t master = kNone;
  std::uint64_t statisticsMaster = kNone;
  bool isStill = false;
};

void CQuorlithTq9::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                   std::uint64_t contextLength, void* context) {
  ChQuorlithDescr& channel = *channels_[PinChannelGet(pin)];
  const bool isFrame = pin % CQUORLITH_INPUTS == CQUORLITH_INPUT_FRAME;
  auto* meta = isFrame ? BufferRecord<sMetaData>(quorlith::At({buffers, count}, ICOutSlot::kMetaData)) : nullptr;
  if (meta) LastFrameLeave(channel, *meta);
  if (meta && !meta->noOrdering && syncQueueDepth_ != 0) {
    const Group* group = syncEnabled_ ? GroupOf(channel.channel) : nullptr;
    if (group) RolesTrack(channel, *meta);
    // Without a history, the frames of a series are only shown.
    const bool isStill = quorlith::IsCaptureTrigger(*meta) && channel.depth != 0 &&
                         quorlith::At({buffers, count}, ICOutSlot::kStillImage);
    // The front cameras switch synchronisation off while the rear ones still run in step, and measure depth.
    const bool needsPartner = syncEnabled_ || isStill || channel.pdeEnable;
    const bool isOfSet = needsPartner && meta->ChannelsInSync() > 1 && HasPartner(channel, isStill);
    if (isOfSet || StandsInForSet(channel, *meta)) {
      MasterSlaveProcess(channel, {buffers, count}, sFrameExtraInfo::From(context));
      return BuffersRelease({buffers, count});
    }
    // Capture matches white balance to a leader that is in no group, too.
    if (group && IsInRearPair(channel.channel) && !meta->awbMatched) SlaveAWBProcess(channel.channel, *meta);
    if (IsInFrontPair(channel.channel) && meta->ChannelsInSync() > 1 && MeasuresStereo()) {
      StereoFrameForward(channel, {buffers, count}, sFrameExtraInfo::From(context));
      return BuffersRelease({buffers, count});
    }
  }
  CQuorlith::BufferProcessor(pin, count, buffers, contextLength, context);
}

// What a camera's next frame ends: the wait of the last one for a partner, which may never come, and the host's choice
// of cameras. A series keeps the choice with which it has begun, though the host may have ordered the next one by now.
void CQuorlithTq9::LastFrameLeave(ChQuorlithDescr& channel, const sMetaData& next) {
  SyncChannel& sync = *sync_[channel.channel];
  if (sync.waiting && !next.noOrdering && sync.waiting->Meta().SyncTag() != next.SyncTag()) {
    if (HasPartner(channel, true)) {
      WaitEnd(channel);
    } else {  // It has waited for depth only, and goes on like one that was taken alone.
      sync.waiting->Meta().syncTag = sync.waiting->Meta().SyncWordWith(1);
      WaitingForward(channel);
    }
  }
  if (!quorlith::IsCaptureTrigger(next) || next.ae.bktFirst) sync.leftOut = leftOut_ >> channel.channel & 1;
}

sMSFrameDescriptor& CQuorlithTq9::FrameKeep(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info) {
  sMSFrameDescriptor& frame = sync_[channel.channel]->waiting.emplace();
  frame.info = info;
  for (std::uint32_t slot = 0; slot < ICOutSlot::kCount; ++slot)
    frame.buffers[slot] = CBufferRef::Share(quorlith::At(buffers, slot));
  return frame;
}

void CQuorlithTq9::RolesTrack(ChQuorlithDescr& channel, sMetaData& meta) {
  Group& group = *GroupOf(channel.channel);
  if (meta.prevMS && meta.ChannelsInSync() > 1 && group.master != channel.channel) {
    group.master = channel.channel;
    group.masterChanged = true;
  }
  meta.masterChannel = meta.prevMS ? channel.channel : group.master;

  SyncChannel& sync = *sync_[channel.channel];
  if (meta.statMS && !sync.statisticsMaster) sync.statisticsMasterSince = meta.frameNumber;
  sync.statisticsMaster = meta.statMS;
  channel.channelsInSync = meta.ChannelsInSync();
}

void CQuorlithTq9::MasterSlaveProcess(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info) {
  const sMetaData& meta = *BufferRecord<sMetaData>(buffers[ICOutSlot::kMetaData]);
  const std::optional<sMSFrameDescriptor>& place = sync_[channel.channel]->waiting;
  if (place && place->Meta().SyncTag() == meta.SyncTag() && LogsErrors())
    FFW_ERROR("ch=%ld, received two frames with the same syncTag=%#x!!!", channel.channel, meta.SyncTag());
  FrameSet set;
  set.frames[channel.channel] = &FrameKeep(channel, buffers, info);
  FrameNote(channel, meta, buffers);

  std::uint32_t missing = meta.ChannelsInSync() - 1;
  for (const ChQuorlithDescr* other : channels_) {
    std::optional<sMSFrameDescriptor>& partner = sync_[other->channel]->waiting;
    if (missing == 0 || !partner || partner->Meta().SyncTag() != meta.SyncTag() ||
        !ArePartners(channel.channel, other->channel, quorlith::IsCaptureTrigger(meta)))
      continue;
    set.frames[other->channel] = &*partner;
    --missing;
  }
  if (missing != 0) return;

  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
    if (frame.Meta().prevMS) set.master = index;
    if (frame.Meta().statMS) set.statisticsMaster = index;
    SettingsTake(*channels_[index], frame.Meta());
  });
  if (meta.ChannelsInSync() == 1) set.master = channel.channel;
  if (set.master != kNone)
    SetProcess(set);
  else  // While the role passes from one camera to the next, none may have it.
    set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
      frame.Meta().syncSolo = true;
      SlaveAWBProcess(index, frame.Meta());
      OutputPreviewFrame(*channels_[index], frame.List(), frame.info, {}, *channels_[index]);
    });
  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor&) { sync_[index]->waiting.reset(); });
}

// The preview does without a frame that has waited in vain, but a still goes out alone.
void CQuorlithTq9::WaitEnd(ChQuorlithDescr& channel) {
  const std::optional<sMSFrameDescriptor> frame = std::exchange(sync_[channel.channel]->waiting, std::nullopt);
  if (frame && quorlith::IsCaptureTrigger(frame->Meta()) && frame->buffers[ICOutSlot::kStillImage])
    LoneCapture(channel, frame->List(), frame->info);
}

bool CQuorlithTq9::MeasuresStereo() const {
  const ChQuorlithDescr &colour = *channels_[kFrontChannel], &infrared = *channels_[kInfraredChannel];
  return colour.frontPair && colour.pdeEnable && infrared.frontPair && infrared.pdeEnable;
}

// For front cameras in step that are in no group together, so that each one's frames are its own. But depth processing
// matches a colour frame with the infrared one that came last, and keeps that until then. So both wait here for each
// other, and the infrared one goes first.
void CQuorlithTq9::StereoFrameForward(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info) {
  FrameNote(channel, FrameKeep(channel, buffers, info).Meta(), buffers);
  const auto &colour = sync_[kFrontChannel]->waiting, &infrared = sync_[kInfraredChannel]->waiting;
  if (!colour || !infrared || colour->Meta().SyncTag() != infrared->Meta().SyncTag()) return;
  for (const std::uint32_t index : {kInfraredChannel, kFrontChannel}) WaitingForward(*channels_[index]);
}

void CQuorlithTq9::WaitingForward(ChQuorlithDescr& channel) {
  const std::optional<sMSFrameDescriptor> frame = std::exchange(sync_[channel.channel]->waiting, std::nullopt);
  FrameForward(channel, frame->Meta(), frame->List(), frame->info);
}

void CQuorlithTq9::SetProcess(FrameSet& set) {
  SetMark(set);
  LoneStillsSend(set);
  if (Group* group = GroupOf(set.master); group && std::exchange(group->masterChanged, false)) GroupFlush(set.master);
  SetStore(set);
  SlavesSelect(set);
  SetStamp(set);

  const auto type = eCIspCaptureFrameType{set.MasterMeta().captureFrameType};
  const bool retain = channels_[set.master]->retainQueue, both = set.isStill && type == CISP_CAPTURE_FRAME_BOTH;
  if (both) SendInOrder(set, CISP_CAPTURE_FRAME_MAIN, true);
  SendInOrder(set, both ? CISP_CAPTURE_FRAME_SIFR : type, retain);
  for (sFrameDescriptor* still : set.stills) ReleaseOneFrame(still);
}

// Passes what the masters know on to the other frames.
void CQuorlithTq9::SetMark(FrameSet& set) {
  const auto isProcessed = [&](std::uint64_t index) {
    return index == set.master || channels_[index]->slaveProcMode == QUORLITH_SLAVE_PROC_FULL;
  };
  std::uint32_t processed = 0;
  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor&) { processed += isProcessed(index); });

  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
    sMetaData& meta = frame.Meta();
    meta.masterChannel = set.master;
    if (index != set.master && meta.IsFromIRCamera() && frame.Host()) {
      IRFrameReport(set.frames[set.master]->Host(), frame.Host());
      meta.masterLux = set.MasterMeta().ae.luxMean;
    }
    if (set.statisticsMaster != kNone && index != set.statisticsMaster) {
      const sMSFrameDescriptor& statistics = *set.frames[set.statisticsMaster];
      ControlStateCopy(statistics.Host(), frame.Host());
      if (const sSlaveCameraAWBParam& matched = statistics.Meta().awb.slaves[index]; matched.valid)
        sync_[index]->whiteBalance = matched;
    }
    SlaveAWBProcess(index, meta);
    if (IsInRearPair(index)) channels_[index]->channelsInSync = isProcessed(index) ? processed : 1;
  });
}

// A slave's photograph is no part of a preview's set. Series are in step, but the master's can fall behind: by a frame
// after a failed write to its sensor, or by more if the infrared camera leads and pauses in its search for a face. That
// camera's own series are shown.
void CQuorlithTq9::LoneStillsSend(FrameSet& set) {
  if (quorlith::IsCaptureTrigger(set.MasterMeta())) return;
  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
    if (index == kInfraredChannel || !quorlith::IsOfBracket(frame.Meta()) || !frame.buffers[ICOutSlot::kStillImage])
      return;
    set.frames[index] = nullptr;
    WaitEnd(*channels_[index]);
  });
}

void CQuorlithTq9::SetStore(FrameSet& set) {
  const auto put = [&](std::uint64_t index, eStore store) -> sFrameDescriptor* {
    sMSFrameDescriptor& frame = *set.frames[index];
    if (!frame.buffers[ICOutSlot::kStillImage]) return nullptr;
    return PutFrameInQuorlith(*channels_[index], frame.List(), frame.info, frame.old, store);
  };
  const sMetaData& master = set.MasterMeta();
  if (master.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess && !master.quadraFullRes) {
    if (channels_[set.master]->depth == 0 && !channels_[set.master]->history.IsEmpty()) GroupFlush(set.master);
    return;
  }

  bool awaited = false;  // The one that leads by now may not be.
  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor&) { awaited |= IsAwaited(index); });
  set.isStill = quorlith::IsCaptureTrigger(master);
  if (set.isStill) {
    set.ForEach([&](std::uint64_t index, sMSFrameDescriptor&) {
      CaptureTriggered(*channels_[index]);
      set.stills[index] = put(index, eStore::HandBack);
    });
  } else if (awaited) {
    GroupFlush(set.master);
    capture_.master = set.master;
    set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
      if (index != set.master && !capture_.Names(index)) return;
      capture_.frames[index] = put(index, eStore::HandBack);
      capture_.owned[index] = true;
      frame.old = {};
    });
    AwaitedSetDeliver();
  } else {
    // A group keeps whole sets. Outside one, each camera keeps its own frames, whether the leader does or not.
    const Group* group = GroupOf(set.master);
    const bool isKept = channels_[set.master]->depth != 0 && put(set.master, eStore::KeepBest);
    set.ForEach([&](std::uint64_t index, sMSFrameDescriptor&) {
      const bool isAlone = !group || group != GroupOf(index);
      if (index != set.master && channels_[index]->enqueueFrames && (isKept || isAlone)) put(index, eStore::Append);
    });
  }
}

// Tells the host and the later filters which frames they are to treat as one.
void CQuorlithTq9::SetStamp(FrameSet& set) {
  if (set.isStill) {
    std::uint32_t stills = 0;
    set.ForEach([&](std::uint64_t index, sMSFrameDescriptor&) { stills += set.stills[index] != nullptr; });
    StillLosses::SetBegin(set.MasterMeta());
    return set.ForEach([&](std::uint64_t index, sMSFrameDescriptor&) { channels_[index]->channelsInSync = stills; });
  }

  if (channels_[set.master]->pdeEnable) {
    if (set.master != kFrontChannel) AssignPairedChannelsForPDE(set);
    return;
  }
  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
    if (set.master != kFrontChannel) {
      frame.Meta().syncSolo = true;
      SyncWordReport(frame, channels_[index]->channelsInSync);
    } else if (const auto* input = frame.Host().Get<sCIspMetaDataSharedInput>()) {
      SyncWordReport(frame, sMetaData::ChannelsIn(input->syncTag));
    }
  });
}

// The depth engine pairs the wide camera's frame with the tele camera's while that is the master.
void CQuorlithTq9::AssignPairedChannelsForPDE(FrameSet& set) {
  const bool hasPair = set.master == kTeleChannel && set.frames[kWideChannel];
  const bool wideIsShown = channels_[kWideChannel]->slaveProcMode == QUORLITH_SLAVE_PROC_FULL;
  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
    const bool paired = hasPair && IsInRearPair(index);
    frame.Meta().syncSolo = !paired;
    channels_[index]->channelsInSync = paired && wideIsShown ? 2 : 1;
    SyncWordReport(frame, channels_[index]->channelsInSync);
  });
}

// A slave has its part in the master's still if the host hasn't left it out, and if its own exposure follows the
// bracket or the host asked for a flash of several cameras. One of full resolution is its own.
bool CQuorlithTq9::IsAsked(const sMetaData& meta) const {
  if (meta.quadraFullRes) return true;
  // An order to a single camera leaves nobody out.
  const bool ofBracket = quorlith::IsOfBracket(meta);
  const bool forSeveral = FollowsFlash(meta) || (ofBracket && meta.ae.bktHostByte);
  if (forSeveral && sync_[meta.chIndex]->leftOut) return false;
  return meta.prevMS || ofBracket || FollowsFlash(meta);
}

// A slave that has no part in a still is dropped.
void CQuorlithTq9::SlavesSelect(FrameSet& set) {
  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
    if (index == set.master) return;
    sMetaData& meta = frame.Meta();
    if (set.isStill && !IsAsked(meta)) {
      set.frames[index] = nullptr;
      sync_[index]->waiting.reset();
    } else if (channels_[set.master]->frontPair) {
      meta.syncSolo = set.isStill;
    } else if (set.isStill) {
      CLogger::Log("TM: Prepare sending still frame from ch %zu. masterCh %u, BitMask 0x%x, aeMulti %u, fmulti %u\n",
                   index, static_cast<unsigned>(set.master), stillChannelMask_, quorlith::IsOfBracket(meta),
                   FollowsFlash(meta));
    }
  });
}

void CQuorlithTq9::SendInOrder(FrameSet& set, eCIspCaptureFrameType type, bool retain) {
  const bool masterFirst = !channels_[set.master]->frontPair;
  if (masterFirst) SendOneFrInSyncGroup(set, set.master, type, retain);
  set.ForEach([&](std::uint64_t index, sMSFrameDescriptor& frame) {
    if (index == set.master) return;
    sMetaData& meta = frame.Meta();
    if (set.isStill || channels_[index]->slaveProcMode == QUORLITH_SLAVE_PROC_FULL) {
      meta.flashActive = set.MasterMeta().flashActive;
      meta.flash.commandValue = set.MasterMeta().flash.commandValue;
    } else {
      meta.hrActive = false;
    }
    SendOneFrInSyncGroup(set, index, type, retain);
  });
  if (!masterFirst) SendOneFrInSyncGroup(set, set.master, type, retain);
}

void CQuorlithTq9::SendOneFrInSyncGroup(FrameSet& set, std::uint64_t index, eCIspCaptureFrameType type, bool retain) {
  ChQuorlithDescr& channel = *channels_[index];
  const sMSFrameDescriptor& frame = *set.frames[index];
  frame.Meta().sifrFrameType = type;
  if (!set.isStill) return OutputPreviewFrame(channel, frame.List(), frame.info, frame.old, *channels_[set.master]);
  if (!set.stills[index]) return;
  frame.Meta().captureFrameType = set.MasterMeta().captureFrameType;
  channel.retainQueue = retain;
  CaptureProcess(channel, *set.stills[index], type, *channels_[set.master]);
}

// A camera's own result counts once it has been computed from a frame that the camera took as the statistics master.
void CQuorlithTq9::SlaveAWBProcess(std::uint64_t channel, sMetaData& meta) const {
  const SyncChannel& sync = *sync_[channel];
  sAWBMetaData& awb = meta.awb;
  meta.awbMatched = !(meta.statMS && sync.statisticsMasterSince <= awb.sourceFrameNumber && !meta.statMSChanged);
  if (meta.awbMatched) CAWBVorte::SlaveSettingApply(&meta, sync.whiteBalance);
}
