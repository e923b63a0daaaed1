// Counts cycles and events of the processor from one command of the host's debugger to the next.

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/PerformanceMonitor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/DebugCommands.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

namespace DebugCommands {
namespace {

constexpr std::uint32_t kCountersMax = 8;
constexpr std::uint32_t kCycleOverflow = 31;  // bit

std::uint32_t Counters() { return std::min(pmuCounterProgrammableTotal(), kCountersMax); }

struct Measurement {
  std::uint32_t cycles;
  std::uint32_t overflows;
  std::uint32_t counters[kCountersMax];

  const char* Overflow(std::uint32_t bit) const { return overflows >> bit & 1 ? "OVERFLOWED" : ""; }
};

Measurement Measure() {
  Measurement result{};
  pmuCounterCycleStop();
  for (std::uint32_t i = 0; i < Counters(); ++i) pmuCounterProgrammableStop(i);
  for (std::uint32_t i = 0; i < Counters(); ++i) result.counters[i] = pmuCounterProgrammableRead(i);
  result.cycles = pmuCounterCycleRead();
  result.overflows = pmuOverflowRead();
  pmuDisable();
  return result;
}

void Print(const char* title, const Measurement& result) {
  CObject::StringDelimiter(CLogger::Print, title);
  CLogger::Print("  STOP CPU PERFORMANCE MONITOR\n\n");
  CLogger::Print("    Cycles        = %12u [* 64] %s\n", result.cycles, result.Overflow(kCycleOverflow));
  for (std::uint32_t i = 0; i < Counters(); ++i)
    CLogger::Print("    Counter %02u = %12u [%s] %s\n", i, result.counters[i], pmuCounterProgrammableString(i),
                   result.Overflow(i));
  CObject::StringDelimiter(CLogger::Print, nullptr);
}

}  // namespace

eDebugStatus MonitorStart(CDebugCommand& command) {
  if (command.IsVerbose()) {
    CObject::StringDelimiter(CLogger::Print, CEnvironment::instance->Name());
    CLogger::Print("  START CPU PERFORMANCE MONITOR\n\n");
    CObject::StringDelimiter(CLogger::Print, nullptr);
  }
  pmuEnable();
  pmuCounterCycleReset();
  pmuCycleDivider(true);
  pmuCounterProgrammableReset();
  pmuCounterCycleStart();
  for (std::uint32_t i = 0; i < Counters(); ++i) {
    const auto event = command.Get<std::uint32_t>(kFirstParameter + 4 * i);
    if (!event) continue;
    pmuCounterProgrammableConfig(i, event);
    pmuCounterProgrammableStart(i);
  }
  return DEBUG_DONE;
}

eDebugStatus MonitorStop(CDebugCommand& command) {
  constexpr std::uint32_t kCounts = kThirdParameter + sizeof(std::uint32_t);
  const Measurement result = Measure();
  command.Set<std::uint32_t>(kFirstParameter, Counters());
  command.Set<std::uint32_t>(kSecondParameter, result.cycles);
  command.Set<std::uint32_t>(kThirdParameter, result.overflows);
  for (std::uint32_t i = 0; i < Counters(); ++i) command.Set<std::uint32_t>(kCounts + 4 * i, result.counters[i]);
  if (command.IsVerbose()) Print(command.Agent(), result);
  return DEBUG_DONE;
}

}  // namespace DebugCommands
