// Lets the host's debugger find state machines, print their logs, and set how much they log.

#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/DebugCommands.h"
#include "camfirm/ffw64_rtxc/ffw/DebugHandles.h"

namespace DebugCommands {
namespace {

// The agent is older than the state-machine engine.
std::uint32_t Total() { return CFSM::instance ? static_cast<std::uint32_t>(CFSM::instance->TotGet()) : 0; }

CFSM::Machine* FSMOf(const CDebugCommand& command) {
  const auto handle = command.Get<std::uint32_t>(kFirstParameter);
  for (std::uint32_t i = 0; i < Total(); ++i)
    if (CFSM::Machine* fsm = CFSM::instance->FSMByIndexGet(i); HandleOf(fsm) == handle) return fsm;
  return nullptr;
}

eDebugStatus RejectFSM(const CDebugCommand& command) {
  return RejectHandle(command, command.Get<std::uint32_t>(kFirstParameter));
}

}  // namespace

eDebugStatus FSMTotal(CDebugCommand& command) {
  const std::uint32_t total = Total();
  command.Set<std::uint32_t>(kFirstParameter, total);
  command.Log("FSM TOT = %d\n", total);
  return DEBUG_DONE;
}

eDebugStatus FSMByIndex(CDebugCommand& command) {
  const auto index = command.Get<std::uint32_t>(kFirstParameter);
  const std::uint32_t total = Total();
  if (index >= total) {
    command.Log("%s:  CMD = %x - Wrong FSM index: %u > %zu\n", command.Agent(), command.Code(), index,
                std::size_t{total});
    return DEBUG_REJECTED;
  }
  const CFSM::Machine* fsm = CFSM::instance->FSMByIndexGet(index);
  const char* name = CFSM::instance->NameGet(fsm);
  command.Set<std::uint32_t>(kSecondParameter, HandleOf(fsm));
  NameSet(command, kThirdParameter, name);
  command.Log("%s: FSM BY INDEX - FSM[%03d] %p [%s]\n", command.Agent(), index, static_cast<const void*>(fsm), name);
  return DEBUG_DONE;
}

eDebugStatus FSMByName(CDebugCommand& command) {
  const CFSM::Machine* fsm = FindByName(
      command, [](const char* name) { return CFSM::instance ? CFSM::instance->FSMByNameGet(name) : nullptr; });
  if (!fsm) return DEBUG_REJECTED;
  command.Set<std::uint32_t>(kAfterName, HandleOf(fsm));
  command.Log("%s: FSM BY NAME - handle : %p, name %s\n", command.Agent(), static_cast<const void*>(fsm),
              CFSM::instance->NameGet(fsm));
  return DEBUG_DONE;
}

eDebugStatus FSMDebugLevelGet(CDebugCommand& command) {
  const CFSM::Machine* fsm = FSMOf(command);
  if (!fsm) return RejectFSM(command);
  const int level = CFSM::instance->DebugLevelGet(fsm);
  command.Set<std::int32_t>(kSecondParameter, level);
  command.Log("%s: GET FSM DEBUG LEVEL - handle: %p [%s] - level = %d\n", command.Agent(),
              static_cast<const void*>(fsm), CFSM::instance->NameGet(fsm), level);
  return DEBUG_DONE;
}

eDebugStatus FSMDebugLevelSet(CDebugCommand& command) {
  CFSM::Machine* fsm = FSMOf(command);
  if (!fsm) return RejectFSM(command);
  const int level = NewDebugLevel(command);
  const int previous = CFSM::instance->DebugLevelSet(fsm, level);
  command.Set<std::int32_t>(kSecondParameter, previous);
  command.Log("%s: SET DEBUG LEVEL - FSM: %p [%s] - level = %d [before = %d]\n", command.Agent(),
              static_cast<void*>(fsm), CFSM::instance->NameGet(fsm), level, previous);
  return DEBUG_DONE;
}

eDebugStatus FSMLog(CDebugCommand& command) {
  CFSM::Machine* fsm = FSMOf(command);
  if (fsm) {
    CFSM::instance->Log(fsm, command.Dump());
    return DEBUG_DONE;
  }
  command.Log("%s: CMD = %x - Wrong FSM handle : %p\n", command.Agent(), command.Code(),
              AsPointer(command.Get<std::uint32_t>(kFirstParameter)));
  return DEBUG_REJECTED;
}

}  // namespace DebugCommands
