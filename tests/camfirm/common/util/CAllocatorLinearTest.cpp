/*
 * Checks how the linear allocator lays out its requests in one block of memory. Callers register
 * where an address should go, with size and alignment, and allocate() later fills these places in.
 * The shared-memory tests run on a booted, simulated board, whose SHAREDMALLOC channel shows the
 * messages to the host.
 */
#include "camfirm/common/util/CAllocatorLinear.h"

#include "tests/camfirm/BootedTest.h"

namespace {

constexpr std::uint64_t kUntouched = 77;

class CSharedAllocatorTest : public BootedTest {
 protected:
  CSharedAllocatorTest() { boot(); }
  const camhost::RingMessage& lastRequest() { return host.channels.find("SHAREDMALLOC")->arrivals.back().message; }
};

TEST_F(CSharedAllocatorTest, ServesAllRequestsFromOneBlock) {
  std::uint64_t a, b, c;
  firmware([&] {
    CAllocatorLinear allocator(0, ALLOCATOR_SHARED_MEMORY);
    // The offsets are 0, 64 and 192, as b ends at 164 and c has to start at a multiple of 64. The
    // padded end of c gives the size of 256.
    allocator.request(&a, 10, 64);
    allocator.request(&b, 100, 64);
    allocator.request(&c, 1, 64);
    EXPECT_EQ(allocator.size(), 256u);
    EXPECT_EQ(allocator.allocate(), 1);
    EXPECT_EQ(lastRequest().second, 0x414C4F43u);
    EXPECT_EQ(b, a + 64);
    EXPECT_EQ(c, a + 192);
  });
  // The allocator went out of scope at the end of the firmware's code, and its destructor sent the
  // block's address back.
  EXPECT_EQ(lastRequest().address, a) << "it is given back";
}

TEST_F(CSharedAllocatorTest, WritesNoAddressWithoutABlock) {
  script("reply SHAREDMALLOC never\n");
  begin([] {
    CAllocatorLinear allocator(0, ALLOCATOR_SHARED_MEMORY);
    std::uint64_t address = kUntouched;
    allocator.request(&address, 10, 1);
    EXPECT_EQ(allocator.allocate(), 0);
    EXPECT_EQ(address, kUntouched);
  });
  // The host's answer, with zeros, comes only after the task has been waiting in allocate().
  script("run 3ms\nreply SHAREDMALLOC 0\nreturn SHAREDMALLOC 0 0 0\n");
  end();
}

TEST(CAllocatorLinearTest, RefusesMoreThanAThousandRequests) {
  CAllocatorLinear allocator(0, ALLOCATOR_NEURAL_ENGINE);
  // One address can serve for a thousand requests, because nothing is allocated and so nothing is
  // written to it.
  std::uint64_t address;
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(allocator.request(&address, 1, 1), 1);
  EXPECT_EQ(allocator.request(&address, 1, 1), 0);
  EXPECT_EQ(allocator.size(), 1000u);
}

}  // namespace
