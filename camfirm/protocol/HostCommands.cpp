/*
 * Turns a host command's code into its name by binary search in a table built from the enum's own
 * list.
 */
#include "camfirm/protocol/HostCommands.h"

#include "camfirm/protocol/CodeName.h"

namespace {

constexpr CodeName kCommands[] = {
#define HOST_COMMAND(code, name) {code, #name},
#include "camfirm/protocol/HostCommands.inc"
#undef HOST_COMMAND
};
static_assert(Ascending(kCommands));

}  // namespace

const char* GetString_eCIspCmdID(std::uint64_t code) { return FindName(kCommands, code); }
