#include "camfirm/ffw64_rtxc/ffw/DebugHandles.h"

#include <cstring>

namespace DebugCommands {

void NameSet(CDebugCommand& command, std::uint32_t offset, const char* name) {
  Name field{};
  std::copy_n(name, strnlen(name, field.size()), field.begin());
  command.Set<Name>(offset, field);
}

eDebugStatus RejectHandle(const CDebugCommand& command, std::uint32_t handle) {
  command.Log("%s: CMD = %x - Wrong component handle : %p\n", command.Agent(), command.Code(), AsPointer(handle));
  return DEBUG_REJECTED;
}

}  // namespace DebugCommands
