#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformEnvironment.h"

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CIPSynchro.h"
#include "tests/camfirm/BootedTest.h"

namespace {

using CPlatformEnvironmentTest = BootedTest;

TEST_F(CPlatformEnvironmentTest, KeepsAsManyBootArgumentsAsThereIsRoomFor) {
  script("bootinfo platform 161\nbootargs 100 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 119 120\n");
  boot();
  EXPECT_EQ(environment->PlatformIdGet(), 161u);
  std::uint32_t value = 7;
  EXPECT_EQ(environment->BootArg(0, &value), 0);
  EXPECT_EQ(value, 100u);
  EXPECT_EQ(environment->BootArg(19, &value), 0);
  EXPECT_EQ(value, 119u);
  EXPECT_EQ(environment->BootArg(20, &value), ~0);
  EXPECT_EQ(value, 119u);
}

TEST_F(CPlatformEnvironmentTest, WritesATextOnlyWhereItFits) {
  boot();
  const std::string time = std::string(GetLinkDate()) + " - " + GetLinkTime();
  char buffer[64] = "?";
  EXPECT_EQ(environment->LinkTime(buffer, time.size()), 0u);
  EXPECT_STREQ(buffer, "");
  EXPECT_EQ(environment->LinkTime(buffer, time.size() + 1), time.size());
  EXPECT_EQ(buffer, time);
  EXPECT_EQ(environment->RepositoryInfo(buffer, sizeof buffer), 0u);  // no versions are known
  EXPECT_STREQ(buffer, "");
}

TEST_F(CPlatformEnvironmentTest, WaitsForUsableChannelMemory) {
  EXPECT_EQ(script("wait 1ms gpr(7) == ready\n"
                   "bootinfo channels 0x200000\n"
                   "boot information\n"
                   "run 1ms\n"
                   "expect gpr(7) != ready\n"
                   "bootinfo channels alloc(gpr(1))\n"
                   "boot information\n"
                   "wait 1ms gpr(7) == ready\n"),
            "");
  boot();
}

TEST_F(CPlatformEnvironmentTest, LogsToTheChannelUnlessTheHostLendsABuffer) {
  script("bootinfo log alloc(4096)\nbootinfo logsize 0\nbootinfo logslot 128\n");
  boot();
  firmware([] {});
  EXPECT_NE(host.log.text().find("page wiring: disabled\n"), std::string::npos) << host.log.text();
}

TEST_F(CPlatformEnvironmentTest, SharesATokenWithTheHost) {
  boot();
  firmware([] { CIPSynchro::instance->TokenGive(); });
  EXPECT_EQ(script("expect gpr(0) == token\ngpr 0 0\n"), "");
  begin([] { CIPSynchro::instance->TokenGet(); });
  EXPECT_EQ(script("run 2ms\ngpr 0 token\nwait 1ms gpr(0) == 0\n"), "");
  end();
}

class ExtraHeapTest : public BootedTest, public testing::WithParamInterface<const char*> {};

TEST_P(ExtraHeapTest, IsLeftOutUnlessTheHostSharesIt) {
  script(GetParam());
  boot();
  firmware([] {});
  EXPECT_NE(host.log.text().find("ExtraHeapAdd():0\n"), std::string::npos) << host.log.text();
}

INSTANTIATE_TEST_SUITE_P(Cases, ExtraHeapTest,
                         testing::Values("bootinfo heap 0x2000000\nbootinfo heapsize 0\n",
                                         "bootinfo heap 0x200000\nbootinfo heapsize 0x3b00000\n",
                                         "bootinfo heap 0x2000000\nbootinfo heapsize 0xffffffff\n"));

}  // namespace
