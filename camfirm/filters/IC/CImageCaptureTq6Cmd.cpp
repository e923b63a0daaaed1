// Routes the commands. Their handlers are in commands/, one file and one table for each topic.

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/IcCommand.h"

const IcCommand* CImageCaptureTq6::CommandFind(std::int64_t code) {
  for (auto table : {LifeCycleCommands, ConfigurationCommands, ExposureCommands, SensorCommands, StorageCommands,
                     FocusCommands, FlashCommands, ProjectorCommands}) {
    const std::span<const IcCommand> rows = table();
    if (const auto row = std::ranges::find(rows, code, &IcCommand::code); row != rows.end()) return &*row;
  }
  return nullptr;
}

int CImageCaptureTq6::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  const IcCommand* command = CommandFind(code);
  if (!command || command->kind == IcCommand::kQueued) return CmdProcessorCommon(code, length, replyCapacity, data);
  command->run(*this, data);
  return 0;
}

int CImageCaptureTq6::CmdProcessorCommon(std::int32_t code, std::uint64_t length, std::uint64_t, void* data) {
  const IcCommand* command = CommandFind(code);
  if (!command || command->kind != IcCommand::kQueued || length > CMsgQueue::kDataMax) return kFailed;
  auto* record = static_cast<CMsgQueue::sEntry*>(commands_.pool.Get());
  if (!record) {
    CLogger::Print("Error, no messages, dropping this command id=%zd \n", static_cast<std::ptrdiff_t>(code));
    return kFailed;
  }
  if (code == ICCmd::Trigger::kCode && !HeldCommandsRelease()) {
    commands_.pool.Return(record);
    return kFailed;
  }

  record->type = eCListMsgCmdType::Command;
  record->first = code;
  record->second = length;
  std::memcpy(record->data, data, length);
  record->callback = [](void* filter, std::uint64_t queuedCode, std::uint64_t, void* queuedData) {
    CommandFind(queuedCode)->run(*static_cast<CImageCaptureTq6*>(filter), queuedData);
  };
  if (code == ICCmd::StreamingModeSet::kCode) ReplyDefer(eIcReply::StreamingMode);
  if (code == ICCmd::CapturePrepare::kCode) ReplyDefer(eIcReply::CapturePrepare);

  commands_.current = record;
  if (fsm_.Post(IC_EVENT_COMMAND, CmdRejected) == 0) return 0;
  CmdRejected(this, FSM_NO_TRANSITION);
  return kFailed;
}

// Moves the commands that wait for a trigger into the frame queue. Returns false if some do not fit; they stay held.
bool CImageCaptureTq6::HeldCommandsRelease() {
  while (commands_.heldQueue.Count() != 0) {
    if (commands_.frameQueue.Count() == IcCommandState::kQueueDepth) return false;
    commands_.frameQueue.Put(commands_.heldQueue.GetCmd());
  }
  return true;
}
