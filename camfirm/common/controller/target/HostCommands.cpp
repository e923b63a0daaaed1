/*
 * Finds a host command's name by its code, in a table that HostCommands.inc fills through the
 * macro. Codes out of order don't compile.
 */
#include "camfirm/common/controller/target/HostCommands.h"

#include "camfirm/common/controller/target/CodeName.h"

namespace {

constexpr CodeName kCommands[] = {
#define HOST_COMMAND(code, name) {code, #name},
#include "camfirm/common/controller/target/HostCommands.inc"
#undef HOST_COMMAND
};
static_assert(Ascending(kCommands));

}  // namespace

const char* GetString_eCIspCmdID(std::uint64_t code) { return FindName(kCommands, code); }
