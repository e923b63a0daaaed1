// Sends each public operation to the filter's task, and carries out there what doesn't need the groups of channels.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Quorlith/QuorlithChannel.h"
#include "camfirm/filters/Quorlith/QuorlithCommands.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"

namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlith";

std::uint64_t TimestampOf(const sFrameDescriptor* frame) {
  const HostMetaData record = HostMetaDataOf(frame ? frame->hostMetaData.Get() : nullptr);
  return record ? record.Header()->timestamp : std::uint64_t{0};
}

// Leaves the value alone for a property that cannot be read.
void PropertyGet(const ChQuorlithDescr& channel, QuorlithCmd::PropertyRead& property) {
  if (property.id == QUORLITH_PROPERTY_ATTACH_OLD_FRAME) property.value = channel.attachOldFrame;
  if (property.id == QUORLITH_PROPERTY_CONTINUE_BETWEEN_PASSES) property.value = channel.continueBetweenPasses;
  if (property.id == QUORLITH_PROPERTY_STORED_FLAG) property.value = channel.storedFlag;
}

}  // namespace

int CQuorlith::Reset(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, QuorlithCmd::Reset{}); }

int CQuorlith::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::PropertyWrite{id, value});
}

int CQuorlith::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  QuorlithCmd::PropertyRead property{id, *value};
  const int result = CChannelCmd::Ask(*this, channel, &property);
  *value = property.value;
  return result;
}

int CQuorlith::RegisterBankOpModeSet(std::uint64_t channel, eBankOpMode mode) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::BankOpMode{mode});
}

int CQuorlith::DepthSet(std::uint64_t channel, std::uint16_t depth, std::uint16_t selection) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::Depth{depth, eQuorlithSelection{selection}});
}

int CQuorlith::SnapShot(std::uint64_t channel, const sQuorlithSnapShot* request) {
  QuorlithCmd::SnapShot snapShot{*request};
  CChannelCmd::Ask(*this, channel, &snapShot);
  return snapShot.status;
}

int CQuorlith::GeneralProcessSessionStart(eGeneralProcessingType type, std::uint16_t* session) {
  QuorlithCmd::SessionStart start{type};
  CChannelCmd::Ask(*this, 0, &start);
  *session = start.session;
  return start.status;
}

int CQuorlith::GeneralProcessSessionStop(std::uint16_t session, std::uint16_t* active) {
  QuorlithCmd::SessionStop stop{session};
  CChannelCmd::Ask(*this, 0, &stop);
  *active = stop.active;
  return stop.status;
}

int CQuorlith::FlushCapturedFrames(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::Flush{});
}

int CQuorlith::CaptureConfig(std::uint64_t channel, eQuorlithCaptureMode mode) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::CaptureMode{mode});
}

int CQuorlith::FlushMasterSlaveSyncFrames(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::FlushSyncFrames{});
}

int CQuorlith::MSControlEnable(std::uint32_t channelMask) {
  return CChannelCmd::Send(*this, 0, QuorlithCmd::MSControl{channelMask});
}

int CQuorlith::SuspendQueue(std::uint64_t channel, std::uint16_t suspend) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::Suspend{suspend});
}

int CQuorlith::PTSRangeGet(std::uint64_t channel, std::uint64_t* first, std::uint64_t* last) {
  QuorlithCmd::PTSRange range;
  if (CChannelCmd::Ask(*this, channel, &range) != 0) return kFailed;
  *first = range.first;
  *last = range.last;
  return 0;
}

int CQuorlith::LockLTM(std::uint64_t channel, bool lock) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::LockLTM{lock});
}

int CQuorlith::CmdReleaseInternalBuffers(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::ReleaseInternalBuffers{});
}

int CQuorlith::SlaveCameraProcessingConfig(std::uint64_t channel, eQuorlithSlaveCamProcMode mode) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::SlaveProcMode{mode});
}

int CQuorlith::BracketingTuningSet(std::uint64_t channel, const sCIspBracketingTuningInfo* tuning) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::BracketingTuning{tuning});
}

int CQuorlith::PDEEnable(std::uint64_t channel, bool enable, bool) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::PDEEnable{enable});
}

int CQuorlith::EnqueueFrameEnable(std::uint64_t channel, bool enable, bool) {
  return CChannelCmd::Send(*this, channel, QuorlithCmd::EnqueueFrames{enable});
}

int CQuorlith::MultiCamSessionsCreate(bool enable, std::uint32_t count, const std::uint32_t* masks,
                                      const std::uint8_t* groups) {
  QuorlithCmd::MultiCamSessions sessions{enable};
  if (enable) {
    if (count > kGroupsMax) return kFailed;
    sessions.count = count;
    std::copy_n(groups, kChannels, sessions.groupOfChannel);
    std::copy_n(masks, count, sessions.channelsOfGroup);
  }
  return CChannelCmd::Send(*this, 0, sessions);
}

ChQuorlithDescr* CQuorlith::ChannelOf(const CChannelCmd& command) {
  const std::uint64_t channel = command.Channel() & QuorlithCmd::kChannelBits;
  if (channel < kChannels) return channels_[channel];
  if (LogsErrors()) FFW_ERROR("%s: invalid channel %zu", Name(), channel);
  return nullptr;
}

int CQuorlith::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CChannelCmd command(data);
  ChQuorlithDescr* channel = ChannelOf(command);
  if (!channel) return kFailed;
  ChannelCmdProcess(*channel, code, command);
  return 0;
}

void CQuorlith::ChannelCmdProcess(ChQuorlithDescr& channel, std::int32_t code, const CChannelCmd& command) {
  switch (code) {
    case QuorlithCmd::Reset::kCode:
      return ParamReset(channel.channel);
    case QuorlithCmd::PropertyWrite::kCode: {
      const auto property = command.Get<QuorlithCmd::PropertyWrite>();
      return CmdPropertyWrite(channel, property.id, property.value);
    }
    case QuorlithCmd::PropertyRead::kCode: {
      auto property = command.Get<QuorlithCmd::PropertyRead>();
      PropertyGet(channel, property);
      return command.Reply(property);
    }
    case QuorlithCmd::BankOpMode::kCode:
      channel.bankOpMode = command.Get<QuorlithCmd::BankOpMode>().value;
      return;
    case QuorlithCmd::Depth::kCode:
      return CmdDepthSet(channel, command.Get<QuorlithCmd::Depth>().depth, command.Get<QuorlithCmd::Depth>().selection);
    case QuorlithCmd::SnapShot::kCode: {
      auto snapShot = command.Get<QuorlithCmd::SnapShot>();
      snapShot.status = CmdSnapShot(channel, snapShot.request);
      return command.Reply(snapShot);
    }
    case QuorlithCmd::SessionStart::kCode:
      return CmdSessionStart(command);
    case QuorlithCmd::SessionStop::kCode:
      return CmdSessionStop(command);
    case QuorlithCmd::Flush::kCode:
      return FlushQuorlith(channel);
    case QuorlithCmd::CaptureMode::kCode:
      return CmdCaptureConfig(channel, command.Get<QuorlithCmd::CaptureMode>().value);
    case QuorlithCmd::Suspend::kCode:
      channel.suspended = channel.keepSuspended = command.Get<QuorlithCmd::Suspend>().value != 0;
      return;
    case QuorlithCmd::PTSRange::kCode:
      return command.Reply(QuorlithCmd::PTSRange{TimestampOf(channel.history.Peek()),
                                                 TimestampOf(channel.history.Peek(channel.history.Count() - 1))});
    case QuorlithCmd::LockLTM::kCode:
      channel.ltmLock = command.Get<QuorlithCmd::LockLTM>().value;
      return;
    case QuorlithCmd::SlaveProcMode::kCode:
      channel.slaveProcMode = command.Get<QuorlithCmd::SlaveProcMode>().value;
      return;
    case QuorlithCmd::BracketingTuning::kCode:
      std::memcpy(static_cast<void*>(&channel.bracketingTuning), command.Get<QuorlithCmd::BracketingTuning>().value,
                  sizeof channel.bracketingTuning);
      return;
    case QuorlithCmd::PDEEnable::kCode:
      channel.pdeEnable = command.Get<QuorlithCmd::PDEEnable>().value;
      return;
    case QuorlithCmd::FlushSyncFrames::kCode:  // these are the generation class's
    case QuorlithCmd::MSControl::kCode:
    case QuorlithCmd::ReleaseInternalBuffers::kCode:
    case QuorlithCmd::EnqueueFrames::kCode:
    case QuorlithCmd::MultiCamSessions::kCode:
      return;
    default:
      if (LogsWarnings()) FFW_WARNING("ch:%zu Cmd %zu is not found in TM", channel.channel, std::size_t(code));
  }
}

void CQuorlith::CmdPropertyWrite(ChQuorlithDescr& channel, std::uint32_t id, std::uint32_t value) {
  if (id == QUORLITH_PROPERTY_ATTACH_OLD_FRAME) channel.attachOldFrame = value != 0;
  if (id == QUORLITH_PROPERTY_CONTINUE_BETWEEN_PASSES) channel.continueBetweenPasses = value;
  if (id == QUORLITH_PROPERTY_STORED_FLAG) channel.storedFlag = value != 0;
  if (id == QUORLITH_PROPERTY_FLASH_MULTI_PASS) channel.flashMultiPass = value != 0;
  if (id == QUORLITH_PROPERTY_SUSPEND) channel.suspended = value != 0;
  if (id == QUORLITH_PROPERTY_ENQUEUE_FRAMES) channel.enqueueFrames = value != 0;
}

void CQuorlith::CmdDepthSet(ChQuorlithDescr& channel, std::uint16_t depth, eQuorlithSelection selection) {
  FlushQuorlith(channel);
  channel.depth = depth;
  channel.selection = selection;
  if (depth < 2 || selection != QUORLITH_SELECT_OLDEST) return;
  if (LogsWarnings())
    FFW_WARNING("TM depth %zu replacement scheme %d, not supported combination, change TM depth to 1", channel.depth,
                selection);
  channel.depth = 1;
}
