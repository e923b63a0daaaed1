/*
 * Checks the tables that turn command codes and trace events into names, by looking up a whole
 * range and a few codes at the edges.
 */
#include <gtest/gtest.h>

#include <set>
#include <string>

#include "camfirm/protocol/HostCommands.h"
#include "camfirm/protocol/TraceEvents.h"

namespace {

// Looks every code up and collects the names; two codes with one name would make the set too small.
std::set<std::string> NamesOf(const char* (*get)(std::uint64_t), const std::string& prefix) {
  std::set<std::string> names;
  // Covers every 16-bit code and the first one beyond.
  for (std::uint64_t code = 0; code <= 0x10000; ++code) {
    const char* name = get(code);
    if (!name) continue;
    EXPECT_TRUE(std::string(name).starts_with(prefix)) << name;
    EXPECT_TRUE(names.insert(name).second) << name;
  }
  return names;
}

TEST(HostCommandsTest, NamesEachCommandOnce) {
  // The count has to follow each command added to or taken from the table.
  EXPECT_EQ(NamesOf(GetString_eCIspCmdID, "CISP_CMD_").size(), 854u);
  EXPECT_STREQ(GetString_eCIspCmdID(0x0012), "CISP_CMD_SET_ISP_RPC_CHECK_CMD");
  EXPECT_STREQ(GetString_eCIspCmdID(CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_SET), "CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_SET");
  EXPECT_EQ(CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_SET, 0x8208);
  EXPECT_EQ(GetString_eCIspCmdID(0x0022), nullptr);
  // The low 32 bits are 0x12, a known code, so an argument cut short would find a name here.
  EXPECT_EQ(GetString_eCIspCmdID(0x1'0000'0012), nullptr);
}

TEST(TraceEventsTest, NamesEachEventOnce) {
  EXPECT_EQ(NamesOf(GetString_eKTraceEventLog, "KTRACE_EVENT_").size(), 188u);
  EXPECT_EQ(KTRACE_EVENT_PROFILE_START, 417);
  // The named codes have gaps: 255 has no name, 256 and 443 do, and 444 gets the fallback label
  // below.
  EXPECT_EQ(GetString_eKTraceEventLog(255), nullptr);
  EXPECT_NE(GetString_eKTraceEventLog(256), nullptr);
  EXPECT_NE(GetString_eKTraceEventLog(443), nullptr);
}

TEST(TraceEventsTest, LabelsLeaveTheCommonBeginningOut) {
  EXPECT_STREQ(TraceEventLabel(KTRACE_EVENT_CISP_CMD_START_Done), "CISP_CMD_START_Done");
  EXPECT_STREQ(TraceEventLabel(444), "UNKNOWN_EVENT");
}

}  // namespace
