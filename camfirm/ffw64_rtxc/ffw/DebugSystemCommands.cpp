// Prints the state of the system for the host's debugger: tasks, heap, interrupts, mappings and kernel objects.

#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CMMULogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/DebugCommands.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

namespace DebugCommands {
namespace {

const char* Title() { return CEnvironment::instance->Name(); }

template <typename Print>
eDebugStatus Framed(CObject::Outputter to, Print print) {
  CObject::StringDelimiter(to, Title());
  print(to);
  CObject::StringDelimiter(to, nullptr);
  return DEBUG_DONE;
}

template <typename Pool>
void PrintTotals(CObject::Outputter to, const char* kind, const Pool& pool) {
  to("  %s: Total: %d, Available = %d\n", kind, static_cast<int>(pool.Total()), static_cast<int>(pool.Available()));
}

}  // namespace

eDebugStatus Configuration(CDebugCommand& command) {
  CEnvironment::instance->Configuration(command.Dump(), true);
  return DEBUG_DONE;
}

eDebugStatus TaskStatistics(CDebugCommand& command) {
  CTaskPool::instance->RTOSStats(command.Code() == 2, command.Dump(), Title(), true);
  return DEBUG_DONE;
}

eDebugStatus TaskList(CDebugCommand& command) {
  CTaskPool::instance->List(command.Dump(), Title(), true);
  return DEBUG_DONE;
}

eDebugStatus HeapStatistics(CDebugCommand& command) { return Framed(command.Dump(), heap_stats); }

eDebugStatus InterruptStatistics(CDebugCommand& command) {
  CISRManager::instance->Stats(command.Dump(), Title(), true);
  return DEBUG_DONE;
}

eDebugStatus KernelObjectTotals(CDebugCommand& command) {
  return Framed(command.Dump(), [](CObject::Outputter to) {
    PrintTotals(to, "Queues", *CQueuePool::instance);
    PrintTotals(to, "Mailboxes", *CMailboxPool::instance);
    PrintTotals(to, "Signals", *CSignalPool::instance);
    PrintTotals(to, "Mutexes", *CResourcePool::instance);
    PrintTotals(to, "Semaphores", *CSemaphorePool::instance);
    CSemaphorePool::instance->Status(to, nullptr, false);
  });
}

eDebugStatus MMULog(CDebugCommand& command) {
  return Framed(command.Dump(), [](CObject::Outputter to) {
    if (const CMMULogger* logger = CMMU::instance->GetLoggerInstance()) logger->MmuLog(true, to);
  });
}

eDebugStatus UnitTestStatus(CDebugCommand& command) {
  bool complete;
  std::uint32_t passes, fails, elapsedMs;
  CEnvironment::instance->UnitTestStatusGet(&complete, &passes, &fails, &elapsedMs);
  struct sAnswer {
    std::uint32_t complete, passes, fails, elapsedMs;
  };
  command.Set<sAnswer>(kFirstParameter, {complete, passes, fails, elapsedMs});
  if (!command.IsVerbose()) return DEBUG_DONE;
  return Framed(CLogger::Print, [&](CObject::Outputter to) {
    to("Unit Test Status:\n");
    to(" Complete: %s\n", complete ? "Yes" : "No");
    to(" Passes: %4d\n", passes);
    to(" Fails:  %4d\n", fails);
    to(" Time Elapsed (ms): %d\n", elapsedMs);
  });
}

}  // namespace DebugCommands
