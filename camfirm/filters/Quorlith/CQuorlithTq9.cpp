#include "camfirm/filters/Quorlith/CQuorlithTq9.h"

#include "camfirm/filters/Quorlith/QuorlithChannel.h"
#include "camfirm/filters/Quorlith/QuorlithCommands.h"

// UNBUILT: the groups, their queues and state machine, and the overrides that send a group's frames through them.
CQuorlithTq9::CQuorlithTq9(const char* name, CObject* parent, int priority, std::uint64_t framePoolSize,
                           std::uint64_t syncQueueDepth)
    : CQuorlith(name, parent, priority, framePoolSize), syncQueueDepth_(syncQueueDepth) {}

int CQuorlithTq9::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  const CChannelCmd command(data);
  ChQuorlithDescr* channel = ChannelOf(command);
  if (!channel) return kFailed;
  switch (code) {
    case QuorlithCmd::PropertyWrite::kCode: {
      const auto property = command.Get<QuorlithCmd::PropertyWrite>();
      if (property.id == kPropertySyncEnable) syncEnabled_ = property.value != 0;
      if (property.id == kPropertyStillChannelMask) stillChannelMask_ = stillChannelMaskRequested_ = property.value;
      break;
    }
    case QuorlithCmd::PropertyRead::kCode: {
      auto property = command.Get<QuorlithCmd::PropertyRead>();
      if (property.id == kPropertySyncEnable) property.value = syncEnabled_;
      if (property.id == kPropertyStillChannelMask) property.value = stillChannelMask_;
      command.Reply(property);
      break;
    }
    case QuorlithCmd::ReleaseInternalBuffers::kCode:
      ReleaseInternalBuffers(*channel);
      break;
    case QuorlithCmd::EnqueueFrames::kCode:
      channel->enqueueFrames = command.Get<QuorlithCmd::EnqueueFrames>().value;
      break;
    case QuorlithCmd::SnapShot::kCode:
    case QuorlithCmd::FlushSyncFrames::kCode:
    case QuorlithCmd::MSControl::kCode:
    case QuorlithCmd::Suspend::kCode:
    case QuorlithCmd::MultiCamSessions::kCode:
      break;  // UNBUILT: what these do for a group.
  }
  return CQuorlith::CmdProcessor(code, length, replyCapacity, data);
}
