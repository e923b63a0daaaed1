#pragma once

#include "camfirm/ffw64_rtxc/ffw/DebugCommand.h"

// The built-in commands. Each finds its record long enough.
namespace DebugCommands {

eDebugStatus Configuration(CDebugCommand& command);
eDebugStatus TaskStatistics(CDebugCommand& command);
eDebugStatus TaskList(CDebugCommand& command);
eDebugStatus HeapStatistics(CDebugCommand& command);
eDebugStatus InterruptStatistics(CDebugCommand& command);
eDebugStatus KernelObjectTotals(CDebugCommand& command);
eDebugStatus MMULog(CDebugCommand& command);
eDebugStatus UnitTestStatus(CDebugCommand& command);

// Objects are named by the low halves of their addresses, which are looked up and never followed.
eDebugStatus RootGet(CDebugCommand& command);
eDebugStatus EnvironmentGet(CDebugCommand& command);
eDebugStatus ObjectByName(CDebugCommand& command);
eDebugStatus ChildrenTotal(CDebugCommand& command);
eDebugStatus ChildByIndex(CDebugCommand& command);
eDebugStatus ObjectList(CDebugCommand& command);
eDebugStatus ObjectInfo(CDebugCommand& command);
eDebugStatus ObjectInfoRecursive(CDebugCommand& command);
eDebugStatus DebugLevelGet(CDebugCommand& command);
eDebugStatus DebugLevelSet(CDebugCommand& command);
eDebugStatus DebugLevelSetRecursive(CDebugCommand& command);
eDebugStatus SpecialFunction(CDebugCommand& command);
void ObjectInfoLog(std::uint32_t handle);  // does nothing if the object has gone

// So are state machines.
eDebugStatus FSMTotal(CDebugCommand& command);
eDebugStatus FSMByIndex(CDebugCommand& command);
eDebugStatus FSMByName(CDebugCommand& command);
eDebugStatus FSMDebugLevelGet(CDebugCommand& command);
eDebugStatus FSMDebugLevelSet(CDebugCommand& command);
eDebugStatus FSMLog(CDebugCommand& command);

eDebugStatus MonitorStart(CDebugCommand& command);
eDebugStatus MonitorStop(CDebugCommand& command);

}  // namespace DebugCommands
