#include "camfirm/ffw64_rtxc/ffw/DebugCommand.h"

#include <algorithm>
#include <cstdarg>
#include <iterator>
#include <limits>

#include "camfirm/ffw64_rtxc/ffw/CDebugAgent.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/DebugCommands.h"

using namespace DebugCommands;

namespace {

struct sBuiltIn {
  eDebugStatus (*run)(CDebugCommand& command);
  std::uint32_t length;    // of the record, without its text
  std::uint32_t text = 0;  // offset of the text's size, which the text follows; 0: none
  bool onRequest = false;  // without an area for the text, it is printed only for a verbose command
};

constexpr std::uint32_t kTextSizeBytes = 4;

constexpr sBuiltIn Dumps(eDebugStatus (*run)(CDebugCommand&), std::uint32_t text, bool onRequest = false) {
  return {run, text + kTextSizeBytes, text, onRequest};
}

// By code.
constexpr sBuiltIn kBuiltIn[] = {
    Dumps(Configuration, 12),
    Dumps(TaskStatistics, 12),
    Dumps(TaskStatistics, 12),
    Dumps(TaskList, 12),
    {RootGet, 56},
    {ObjectByName, 56},
    {ChildrenTotal, 20},
    {ChildByIndex, 64},
    Dumps(ObjectList, 16),
    Dumps(ObjectInfo, 16),
    Dumps(ObjectInfoRecursive, 16),
    {DebugLevelGet, 20},
    {DebugLevelSet, 20},
    {DebugLevelSetRecursive, 20},
    {FSMTotal, 16},
    {FSMByIndex, 52},
    {FSMByName, 48},
    {FSMDebugLevelGet, 20},
    {FSMDebugLevelSet, 20},
    Dumps(FSMLog, 16),
    Dumps(HeapStatistics, 12, true),
    Dumps(InterruptStatistics, 12, true),
    Dumps(KernelObjectTotals, 12, true),
    {MonitorStart, 44},
    {MonitorStop, 56},
    Dumps(MMULog, 12, true),
    {UnitTestStatus, 28},
    {EnvironmentGet, 56},
    {SpecialFunction, 48},
};

}  // namespace

CDebugCommand::CDebugCommand(void* record, std::uint32_t length, const char* agent)
    : CHostBytes(record, length),
      code_(Get<std::uint16_t>(offsetof(sCDebugAgentCmdHdr, code))),
      verbose_(Get<std::uint32_t>(offsetof(sCDebugAgentCmdHdr, verbose)) != 0),
      agent_(agent) {}

bool CDebugCommand::IsBuiltIn() const { return code_ < std::size(kBuiltIn); }

eDebugStatus CDebugCommand::Run() {
  const sBuiltIn& command = kBuiltIn[code_];
  if (!Holds(command.length)) return DEBUG_REJECTED;
  if (command.text) dump_ = OpenText(command.text);
  if (command.onRequest && DumpsIntoLog() && !verbose_) return DEBUG_DONE;
  return command.run(*this);
}

CObject::Outputter CDebugCommand::OpenText(std::uint32_t offset) {
  const auto size = Get<std::uint32_t>(offset);
  if (size == 0) return CLogger::Print;
  const std::uint32_t area = offset + kTextSizeBytes;
  constexpr std::uint32_t kMost = std::numeric_limits<int>::max();
  CDebugAgent::debugBuffer = static_cast<char*>(At(area, 0));
  CDebugAgent::debugBufferAvailable = static_cast<int>(std::min({size, Length() - area, kMost}));
  return CDebugAgent::Print;
}

bool CDebugCommand::DumpsIntoLog() const { return dump_ == CLogger::Print; }

void CDebugCommand::Log(const char* format, ...) const {
  if (!verbose_) return;
  va_list arguments;
  va_start(arguments, format);
  CLogger::VPrint(format, arguments);
  va_end(arguments);
}
