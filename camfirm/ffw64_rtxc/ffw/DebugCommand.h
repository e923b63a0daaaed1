#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CHostBytes.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Begins every command of the host's debug tools. Parameters and answers follow, at fixed offsets for each code.
struct sCDebugAgentCmdHdr {
  std::uint32_t unused;
  std::uint16_t code;
  std::uint16_t status;
  std::uint32_t verbose;  // not 0: a line in the log besides the answer
};
static_assert(sizeof(sCDebugAgentCmdHdr) == 12 && offsetof(sCDebugAgentCmdHdr, status) == 6);

// Where the words that follow the header are. An answer takes the place after the parameters.
inline constexpr std::uint32_t kFirstParameter = sizeof(sCDebugAgentCmdHdr);
inline constexpr std::uint32_t kSecondParameter = kFirstParameter + sizeof(std::uint32_t);
inline constexpr std::uint32_t kThirdParameter = kSecondParameter + sizeof(std::uint32_t);

enum eDebugStatus : std::uint16_t { DEBUG_DONE = 0, DEBUG_REJECTED = 1, DEBUG_UNKNOWN = 2 };

class CDebugCommand : public CHostBytes {
 public:
  // `agent` is the name in log lines.
  CDebugCommand(void* record, std::uint32_t length, const char* agent);

  bool IsBuiltIn() const;
  eDebugStatus Run();  // a built-in command
  void Answer(std::uint16_t status) { Set<std::uint16_t>(offsetof(sCDebugAgentCmdHdr, status), status); }

  // For the commands' functions. A log line is printed only when the host asks for it.
  bool IsVerbose() const { return verbose_; }
  void Log(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  std::uint32_t Code() const { return code_; }
  const char* Agent() const { return agent_; }
  CObject::Outputter Dump() const { return dump_; }  // where the command's text goes
  bool DumpsIntoLog() const;

  std::uint32_t printAfterwards = 0;  // the handle of an object that goes to the log once the host has its answer

 private:
  CObject::Outputter OpenText(std::uint32_t offset);

  std::uint16_t code_;
  bool verbose_;
  const char* agent_;
  CObject::Outputter dump_ = nullptr;
};
