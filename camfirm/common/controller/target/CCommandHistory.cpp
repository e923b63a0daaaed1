/*
 * Keeps the latest commands in a ring, where the running count modulo kSize picks the slot.
 * ChannelSet amends what Add stored last, so it has to follow its Add.
 */
#include "camfirm/common/controller/target/CCommandHistory.h"

#include <algorithm>

#include "camfirm/protocol/HostCommands.h"

void CCommandHistory::Add(std::uint16_t code) { entries_[commands_++ % kSize] = {code, false, 0}; }

void CCommandHistory::ChannelSet(std::uint32_t channelWord) {
  Entry& newest = entries_[(commands_ - 1) % kSize];
  newest.hasChannel = true;
  newest.channelWord = channelWord;
}

void CCommandHistory::Print(CObject::Outputter to) const {
  if (commands_ == 0) to("    No commands issued so far.\n");
  const std::uint32_t oldest = commands_ - std::min(commands_, kSize);
  // After 20 commands this prints 19 down to 4. The test precedes the decrement, so the loop also
  // ends properly at 0.
  for (std::uint32_t number = commands_; number-- > oldest;) {
    const Entry& entry = entries_[number % kSize];
    const char* name = GetString_eCIspCmdID(entry.code);
    if (!name) name = "UNKNOWN ID";
    if (entry.hasChannel)
      to("    [%08d] -> [CH %u] %#08x [%s]\n", static_cast<int>(number), entry.channelWord, entry.code, name);
    else
      to("    [%08d] ->        %#08x [%s]\n", static_cast<int>(number), entry.code, name);
  }
}
