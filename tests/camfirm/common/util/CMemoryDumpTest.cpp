/*
 * Checks a dump buffer in shared memory that can be reached through a static instance pointer
 * while it lives. The constructor gets the block from the host and sets the pointer; the
 * destructor clears it and gives the block back.
 */
#include "camfirm/common/util/CMemoryDump.h"

#include "tests/camfirm/BootedTest.h"
#include "tests/camfirm/Printed.h"

namespace {

class CMemoryDumpTest : public BootedTest {
 protected:
  CMemoryDumpTest() { boot(); }
  const camhost::RingMessage& lastRequest() { return host.channels.find("SHAREDMALLOC")->arrivals.back().message; }
};

TEST_F(CMemoryDumpTest, ShowsItsWordsWhileItLives) {
  std::uint64_t words = 0;
  firmware([&] {
    // The size of 20 bytes is rounded up to 64, which prints as four rows of 16 bytes.
    CMemoryDump dump("MemDump", nullptr, 20);
    EXPECT_EQ(lastRequest().second, 0x4D454D44u);
    words = reinterpret_cast<std::uint64_t>(dump.Words());
    ASSERT_EQ(CMemoryDump::instance, &dump);
    ASSERT_EQ(dump.Size(), 64u);
    // Word 5 lies at byte 20, so it shows up in the second column of row 0x10.
    dump.Words()[5] = 0x1234;
    static_cast<CObject&>(dump).Info(Printed::print);
    EXPECT_EQ(Printed::take(),
              "  00000000 : 00000000 00000000 00000000 00000000\n"
              "  00000010 : 00000000 00001234 00000000 00000000\n"
              "  00000020 : 00000000 00000000 00000000 00000000\n"
              "  00000030 : 00000000 00000000 00000000 00000000\n");
  });
  EXPECT_EQ(CMemoryDump::instance, nullptr);
  EXPECT_EQ(lastRequest().address, words) << "it is given back";
}

TEST_F(CMemoryDumpTest, HasNoInstanceWithoutMemory) {
  script("reply SHAREDMALLOC never\n");
  begin([] {
    const CMemoryDump dump("MemDump", nullptr, 1024);
    // An object without memory stays usable: it doesn't register itself, and Info() just returns
    // 0.
    EXPECT_EQ(CMemoryDump::instance, nullptr);
    EXPECT_EQ(dump.Info(), 0);
  });
  script("run 3ms\nreply SHAREDMALLOC 0\nreturn SHAREDMALLOC 0 0 0\n");
  end();
}

}  // namespace
