#pragma once

#include <type_traits>

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/filters/LensController/CLensController.h"

// Handlers for commands that only pass their payload to the lens controller, or its record back. A get replies even if
// the call has failed. The lens controller must exist.
namespace LensCmd {

// The type that an operation takes or fills after its channel.
template <typename Argument>
std::remove_cvref_t<std::remove_pointer_t<Argument>> ArgumentOf(int (CLensController::*)(std::uint64_t, Argument));
template <auto operation>
using RecordOf = decltype(ArgumentOf(operation));

template <auto get>
int Get(CDSControllerBase& controller, CmdContext& command) {
  using Record = RecordOf<get>;
  Record record{};
  const int result = (controller.LensController()->*get)(command.info.channel, &record);
  command.SetValue<Record>(record);
  return result;
}

template <auto set>
int Set(CDSControllerBase& controller, CmdContext& command) {
  return (controller.LensController()->*set)(command.info.channel, command.Value<RecordOf<set>>());
}

// The caller has checked that there is such a mode.
template <auto set>
int ModeSet(CDSControllerBase& controller, CmdContext& command, std::uint32_t mode) {
  return (controller.LensController()->*set)(command.info.channel, static_cast<RecordOf<set>>(mode));
}

template <typename Payload, std::uint32_t property>
int PropertySet(CDSControllerBase& controller, CmdContext& command) {
  return controller.LensController()->PropertyWrite(command.info.channel, property, command.Value<Payload>());
}

// Replies with 0 in place of a mode from `modes` on.
template <auto get, std::uint32_t modes>
int ModeGet(CDSControllerBase& controller, CmdContext& command) {
  static_assert(sizeof(RecordOf<get>) == sizeof(std::uint32_t));
  const int result = Get<get>(controller, command);
  if (command.Value<std::uint32_t>() >= modes) command.SetValue<std::uint32_t>(0);
  return result;
}

// The rows of commands whose payload is the operation's record.
template <auto get>
constexpr CmdRow<CDSControllerBase> GetRow(std::uint16_t code) {
  return {code, kPayloadOf<RecordOf<get>>, Get<get>};
}
template <auto set>
constexpr CmdRow<CDSControllerBase> SetRow(std::uint16_t code) {
  return {code, kPayloadOf<RecordOf<set>>, Set<set>};
}

inline constexpr std::uint16_t kWord = kPayloadOf<std::uint32_t>;

}  // namespace LensCmd
