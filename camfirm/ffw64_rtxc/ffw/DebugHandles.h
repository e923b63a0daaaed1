#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/DebugCommand.h"

// What the commands on objects and on state machines share.
namespace DebugCommands {

inline constexpr int kHighestDebugLevel = 255;

inline std::uint32_t HandleOf(const void* thing) {
  return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(thing));
}
inline void* AsPointer(std::uint32_t handle) { return reinterpret_cast<void*>(std::uintptr_t{handle}); }

using Name = std::array<char, CObject::kNameBytes>;  // need not end with a zero
inline constexpr std::uint32_t kAfterName = kFirstParameter + sizeof(Name);
void NameSet(CDebugCommand& command, std::uint32_t offset, const char* name);

inline int NewDebugLevel(const CDebugCommand& command) {
  return static_cast<int>(std::min<std::uint32_t>(command.Get<std::uint32_t>(kSecondParameter), kHighestDebugLevel));
}

eDebugStatus RejectHandle(const CDebugCommand& command, std::uint32_t handle);

// `find(name)` looks for the name in the record.
template <typename Find>
auto FindByName(const CDebugCommand& command, Find find) -> decltype(find("")) {
  const Name name = command.Get<Name>(kFirstParameter);
  if (std::find(name.begin(), name.end(), '\0') == name.end()) {
    command.Log("%s: CMD = %x - String name too long [> %d]\n", command.Agent(), command.Code(),
                static_cast<int>(name.size() - 1));
    return nullptr;
  }
  const auto found = find(name.data());
  if (!found)
    command.Log("%s: CMD = %x - No object with such name : %s\n", command.Agent(), command.Code(), name.data());
  return found;
}

}  // namespace DebugCommands
