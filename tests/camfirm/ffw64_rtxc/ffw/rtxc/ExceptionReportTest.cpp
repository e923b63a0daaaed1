#include <algorithm>
#include <array>
#include <numeric>

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/board/Exceptions.h"
#include "tests/camfirm/BootedTest.h"

namespace {

using Frame = std::array<std::uint64_t, ExceptionFrame::Words>;

class ExceptionReportTest : public BootedTest {
 protected:
  static constexpr std::size_t kDumpWords = 38;

  ExceptionReportTest() {
    std::iota(frame.begin(), frame.end(), 1000);
    boot();
    script("gpr 6 0\n");
  }

  static const std::uint64_t* dump() { return reinterpret_cast<const std::uint64_t*>(CoreDumpBase()); }
  std::uint32_t doorbells() { return host.chip.port.doorbellsHeard(host.channels.find("DEBUG")->group); }
  std::size_t logged(const std::string& text) { return host.log.text().find(text); }

  Frame frame;
};

TEST_F(ExceptionReportTest, TheHostGetsTheRegisters) {
  const std::uint32_t before = doorbells();
  firmware([&] { environment->Prepare4Coredump(true, frame.data(), true); });
  EXPECT_EQ(script("expect gpr(6) == ready\n"), "");
  EXPECT_EQ(doorbells(), before + 1);
  for (int i = 0; i < 30; ++i) EXPECT_EQ(dump()[i], 1008u + i) << i;
  const std::uint64_t rest[] = {1002, 1037 - 16, 1002, 1007, 0, 0x1'0000'0000, 0, 0};
  EXPECT_TRUE(std::equal(std::begin(rest), std::end(rest), dump() + 30));
  EXPECT_NE(logged("CD: Prepare4Coredump:\n"), std::string::npos);

  script("gpr 6 0\n");
  firmware([&] { environment->Prepare4Coredump(false, nullptr, false); });
  EXPECT_EQ(script("expect gpr(6) == ready\n"), "");
  EXPECT_EQ(doorbells(), before + 1);
  const std::uint64_t* end = dump() + kCoreDumpBytes / sizeof(std::uint64_t);
  EXPECT_EQ(std::count(dump(), end, 0), end - dump() - 1);
  EXPECT_EQ(dump()[kDumpWords - 3], 0x1'0000'0000u);
}

TEST_F(ExceptionReportTest, TheInstalledPrinterNamesTheTask) {
  firmware([&] {
    const ExceptionHandler installed = BSP_exception_register(nullptr);
    EXPECT_EQ(installed(SynchronousException, frame.data()), 0);
  });
  for (const char* line : {"Exception:\n  Type: 0 (Synchronous)\n  LINK: 0x00000000000003E8\n",
                           "   X29: 0x000000000000040D\nPossible Exception TASK = IDLETASK, PC: 0x000003EA\n"
                           "Backtrace:: \n  Physical memory base : "})
    EXPECT_NE(logged(line), std::string::npos) << line;
  EXPECT_EQ(dump()[0], 1008u);
  EXPECT_EQ(script("expect gpr(6) == ready\n"), "");
}

TEST_F(ExceptionReportTest, TheGenericPrinterReportsAnError) {
  firmware([&] {
    environment->CEnvironment::InstallExceptionPrinter();
    BSP_exception_register(nullptr)(SystemErrorException, frame.data());
  });
  EXPECT_NE(logged("  Type: 3 (SError)\nCD: Prepare4Coredump:\n  LINK: "), std::string::npos);
  EXPECT_NE(logged("ERR: ffw64_rtxc/ffw/rtxc/CEnvironment, "), std::string::npos);
  EXPECT_NE(logged("Possible Exception TASK = IDLETASK, PC: 0x000003EA\n"), std::string::npos);
}

}  // namespace
