#pragma once

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/filters/LensController/CLensController.h"

// Handlers for commands that only pass their payload to the lens controller, or its record back. A get replies even if
// the call has failed. The lens controller must exist.
namespace LensCmd {

template <typename Record, int (CLensController::*get)(std::uint64_t, Record*)>
int Get(CDSControllerBase& controller, CmdContext& command) {
  Record record{};
  const int result = (controller.LensController()->*get)(command.info.channel, &record);
  command.SetValue<Record>(record);
  return result;
}

template <typename Payload, auto set>
int Set(CDSControllerBase& controller, CmdContext& command) {
  return (controller.LensController()->*set)(command.info.channel, command.Value<Payload>());
}

template <typename Payload, std::uint32_t property>
int PropertySet(CDSControllerBase& controller, CmdContext& command) {
  return controller.LensController()->PropertyWrite(command.info.channel, property, command.Value<Payload>());
}

// Replies with 0 in place of a mode from `modes` on.
template <typename Record, int (CLensController::*get)(std::uint64_t, Record*), std::uint32_t modes>
int ModeGet(CDSControllerBase& controller, CmdContext& command) {
  const int result = Get<Record, get>(controller, command);
  if (command.Value<std::uint32_t>() >= modes) command.SetValue<std::uint32_t>(0);
  return result;
}

inline constexpr std::uint16_t kWord = kPayloadOf<std::uint32_t>;

}  // namespace LensCmd
