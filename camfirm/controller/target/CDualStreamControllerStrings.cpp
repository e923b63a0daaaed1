#include "camfirm/controller/target/CDualStreamControllerStrings.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "controller/target/CDualStreamControllerStrings";

}  // namespace

const char* CommandString(const CObject& owner, std::uint32_t code) {
  if (const char* name = GetString_eCIspCmdID(code)) return name;
  if (owner.LogsErrors()) FFW_ERROR("ID 0x%x not supported!", code);
  return "UNKNOWN ID";
}
