// The groups of synchronised channels, and the commands that act on a whole group.

#include "camfirm/filters/Quorlith/CQuorlithTq9.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Quorlith/QuorlithCommands.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"
#include "camfirm/filters/Quorlith/QuorlithSyncChannel.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlithTq9";

}  // namespace

CQuorlithTq9::CQuorlithTq9(const char* name, CObject* parent, int priority, std::uint64_t framePoolSize,
                           std::uint64_t syncQueueDepth)
    : CQuorlith(name, parent, priority, framePoolSize), syncQueueDepth_(syncQueueDepth) {
  for (SyncChannel*& channel : sync_) channel = new SyncChannel;
  multiCapFSM_ = MachineCreate(multiCapFSMDefinition, "MultiCapFSM", this);
}

CQuorlithTq9::~CQuorlithTq9() {
  for (SyncChannel* channel : sync_) delete channel;
  if (multiCapFSM_) CFSM::instance->Delete(multiCapFSM_);
}

int CQuorlithTq9::Info() const {
  if (multiCapFSM_) CFSM::instance->Log(multiCapFSM_, outputter_);
  return CQuorlith::Info();
}

void CQuorlithTq9::ParamReset(std::uint64_t channel) {
  CQuorlith::ParamReset(channel);
  sync_[channel]->whiteBalance = SyncChannel::kDefaultWhiteBalance;
  sync_[channel]->RoleReset();
}

void CQuorlithTq9::ChannelStarted(std::uint64_t channel) {
  sync_[channel]->started = true;
  CQuorlith::ChannelStarted(channel);
  sync_[channel]->RoleReset();
}

void CQuorlithTq9::ChannelStopped(std::uint64_t channel) {
  GroupLeave(channel);
  CQuorlith::ChannelStopped(channel);
  sync_[channel]->RoleReset();
}

std::uint64_t CQuorlithTq9::IndexOf(const ChQuorlithDescr& channel) { return channel.channel; }

CQuorlithTq9::Group* CQuorlithTq9::GroupOf(std::uint64_t channel) {
  return sync_[channel]->group < groupCount_ ? &groups_[sync_[channel]->group] : nullptr;
}

// A channel that stops leaves its group, and is in none after a restart until the host assigns it again. Meanwhile the
// others must not wait for its frames. But the rear cameras still run in step. A still of the one takes the tones and
// the white balance of the other's, and depth of the preview is measured from both.
bool CQuorlithTq9::ArePartners(std::uint64_t channel, std::uint64_t other, bool still) const {
  if (channel == other || !sync_[channel]->started || !sync_[other]->started) return false;
  const bool grouped = sync_[channel]->group < groupCount_ && sync_[channel]->group == sync_[other]->group;
  const bool measuring = channels_[channel]->pdeEnable && channels_[other]->pdeEnable;
  return grouped || ((still || measuring) && IsInRearPair(channel) && IsInRearPair(other));
}

bool CQuorlithTq9::HasPartner(const ChQuorlithDescr& channel, bool still) const {
  return std::ranges::any_of(channels_,
                             [&](const auto* each) { return ArePartners(channel.channel, each->channel, still); });
}

void CQuorlithTq9::GroupFlush(std::uint64_t channel) {
  ForEachIn(GroupOf(channel), [this](ChQuorlithDescr& each) { FlushQuorlith(each); });
}

// No further set will be complete, so the frames of the others wait no longer. A capture that waits for a set is left
// to a camera that goes on.
void CQuorlithTq9::GroupLeave(std::uint64_t channel) {
  for (ChQuorlithDescr* each : channels_)
    if (ArePartners(channel, each->channel, true)) WaitEnd(*each);
  sync_[channel]->started = false;
  sync_[channel]->waiting.reset();
  Group* group = GroupOf(channel);
  if (IsAwaited(channel)) {
    bool goesOn = false;
    ForEachIn(group, [&](ChQuorlithDescr& each) {
      if (!sync_[each.channel]->started || !capture_.Names(each.channel)) return;
      capture_.master = each.channel;
      goesOn = true;
    });
    if (!goesOn) AwaitedSetDeliver();
  }
  if (group && group->master == channel) group->master = kNone;
  sync_[channel]->group = kNone;
}

// Without `groupOfChannel` a channel belongs to group 0 if that has it.
void CQuorlithTq9::GroupsSet(std::span<const std::uint32_t> channelsOfGroup, const std::uint8_t* groupOfChannel) {
  groupCount_ = channelsOfGroup.size();
  for (std::size_t i = 0; i < groups_.size(); ++i) {
    Group& group = groups_[i];
    group.channels = i < groupCount_ ? channelsOfGroup[i] : 0;
    if (group.master != kNone && !(group.channels >> group.master & 1)) group.master = kNone;
  }
  for (std::uint64_t channel = 0; channel < kChannels; ++channel) {
    sync_[channel]->group = groupOfChannel ? groupOfChannel[channel] : groups_[0].channels >> channel & 1 ? 0 : kNone;
    if (!GroupOf(channel)) WaitEnd(*channels_[channel]);
  }
}

int CQuorlithTq9::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  const CChannelCmd command(data);
  ChQuorlithDescr* channel = ChannelOf(command);
  if (!channel) return kFailed;
  switch (code) {
    case QuorlithCmd::PropertyWrite::kCode: {
      const auto property = command.Get<QuorlithCmd::PropertyWrite>();
      if (property.id == QUORLITH_PROPERTY_SYNC_ENABLE) syncEnabled_ = property.value != 0;
      if (property.id == QUORLITH_PROPERTY_STILL_CHANNEL_MASK) SeriesAnnounce(channel->channel, property.value);
      break;
    }
    case QuorlithCmd::PropertyRead::kCode: {
      auto property = command.Get<QuorlithCmd::PropertyRead>();
      if (property.id == QUORLITH_PROPERTY_SYNC_ENABLE) property.value = syncEnabled_;
      if (property.id == QUORLITH_PROPERTY_STILL_CHANNEL_MASK) property.value = stillChannelMask_;
      command.Reply(property);
      break;
    }
    case QuorlithCmd::SnapShot::kCode: {
      auto snapShot = command.Get<QuorlithCmd::SnapShot>();
      snapShot.status = CmdGroupSnapShot(*channel, command.Channel(), snapShot.request);
      command.Reply(snapShot);
      return 0;
    }
    case QuorlithCmd::FlushSyncFrames::kCode:
      if (!GroupOf(channel->channel) && syncEnabled_ && LogsWarnings())
        FFW_WARNING("ch %zu not in TM sync, no quorlith flush \n", channel->channel);
      GroupFlush(channel->channel);
      GroupLeave(channel->channel);
      break;
    case QuorlithCmd::MSControl::kCode: {
      const std::uint32_t mask = command.Get<QuorlithCmd::MSControl>().value;
      GroupsSet({&mask, mask != 0}, nullptr);
      break;
    }
    case QuorlithCmd::MultiCamSessions::kCode: {
      const auto sessions = command.Get<QuorlithCmd::MultiCamSessions>();
      syncEnabled_ = sessions.enable;
      GroupsSet({sessions.channelsOfGroup, sessions.count}, sessions.enable ? sessions.groupOfChannel : nullptr);
      break;
    }
    case QuorlithCmd::Suspend::kCode:
      ForEachIn(syncEnabled_ ? GroupOf(channel->channel) : nullptr, [&](ChQuorlithDescr& each) {
        each.suspended = each.keepSuspended = command.Get<QuorlithCmd::Suspend>().value != 0;
      });
      break;
    case QuorlithCmd::ReleaseInternalBuffers::kCode:
      ReleaseInternalBuffers(*channel);
      break;
    case QuorlithCmd::EnqueueFrames::kCode:
      channel->enqueueFrames = command.Get<QuorlithCmd::EnqueueFrames>().value;
      break;
  }
  return CQuorlith::CmdProcessor(code, length, replyCapacity, data);
}
