/*
 * Checks the life of a single buffer: its reference count, its release callback, and the windows
 * that a proxy pool lays over it. Get and BufferLink hand out an object with one reference, Retain
 * adds one, and the last Release gives it back. Both pools hold one object, so a missing or an
 * early return shows at once in what the pool has left.
 */
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolProxy.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/Printed.h"

namespace {

constexpr unsigned long kSize = 100;
constexpr unsigned long kNoStride = 0;
constexpr unsigned long kNoOffset = 0;

class CBufferTest : public FrameworkTest {
 protected:
  // The zero named for strides serves as the alignment here; the strides themselves are left out.
  CBufferPoolStatic pool{"pool", nullptr, 1, 1, &kSize, &kNoStride, nullptr};
  CBufferPoolProxy proxies{"proxies", nullptr, 1, 1, &kSize, &kNoStride, nullptr};

  CBuffer* window(CBuffer* buffer) { return proxies.BufferLink(7, buffer, 1, &kNoOffset, &kSize, &kNoStride, &kSize); }
};

TEST_F(CBufferTest, ReturnsWithItsLastReference) {
  CBuffer* buffer = pool.Get(0);
  buffer->Retain(true, true);
  buffer->writeBackPending = true;
  buffer->Release();
  EXPECT_TRUE(buffer->writeBackPending);
  EXPECT_EQ(pool.BufferInPoolGet(), 0u);
  buffer->Release();
  EXPECT_FALSE(buffer->writeBackPending);
  EXPECT_EQ(pool.BufferInPoolGet(), 1u);

  // Releases beyond the last one, and a Retain of an idle buffer, change nothing: the count stays
  // idle and the pool doesn't get the buffer twice.
  for (int i = 0; i < 2; ++i) buffer->Release();
  buffer->Retain();
  EXPECT_EQ(buffer->GetRetain(), CBuffer::kIdle);
  EXPECT_EQ(pool.BufferInPoolGet(), 1u);
}

// The next user waits for the buffer, and has it before the last release returns.
TEST_F(CBufferTest, TellsOfAReleaseOnlyTheUserWhoAsked) {
  static int first, second;
  // Statics outlive the test, so they start from zero again if it is repeated.
  first = second = 0;
  const auto count = [](void* context, CBuffer*) { ++*static_cast<int*>(context); };
  CBuffer* buffer = pool.Get(0);
  buffer->releaseCallback = count;
  buffer->releaseContext = &first;
  buffer->Retain();
  // The callback comes with a release that isn't the last one, too.
  buffer->Release();
  EXPECT_EQ(first, 1);
  spawn(40, [&] {
    CBuffer* again = pool.Get(-1);
    EXPECT_EQ(again->releaseCallback, nullptr);
    again->releaseCallback = count;
    again->releaseContext = &second;
  });
  buffer->Release();
  // The pool has one buffer, so the task now owns this same object and has put its own callback
  // into it. The release that handed it over must still report to the first user, and not to the
  // second.
  EXPECT_EQ(first, 2);
  EXPECT_EQ(second, 0);
  buffer->Release();
  EXPECT_EQ(second, 1);
}

TEST_F(CBufferTest, AWindowHoldsItsBuffer) {
  CBuffer* buffer = pool.Get(0);
  CBuffer* proxy = window(buffer);
  ASSERT_NE(proxy, nullptr);
  EXPECT_EQ(window(buffer), nullptr);
  buffer->Release();
  proxy->Retain();
  // The window has references of its own: this drops the added one, and the buffer stays out until
  // the window's last reference goes.
  proxy->Release();
  EXPECT_EQ(pool.BufferInPoolGet(), 0u);
  proxy->Release();
  EXPECT_EQ(pool.BufferInPoolGet(), 1u);

  // An idle window has nothing to do with its last buffer any more.
  buffer = pool.Get(0);
  proxy->Retain();
  proxy->Release();
  EXPECT_EQ(buffer->GetRetain(), 1);
  buffer->Release();
}

TEST_F(CBufferTest, AWindowLiesInsideItsBuffer) {
  const unsigned long offset = 16, size = 20, stride = 5, payload = 10;
  CBuffer* buffer = pool.Get(0);
  CBuffer* proxy = proxies.BufferLink(7, buffer, 1, &offset, &size, &stride, &payload);
  EXPECT_EQ(proxy->address[0], buffer->address[0] + 16);
  char text[256];
  // The text is built at run time because it contains the addresses of the window and of its
  // block.
  std::snprintf(text, sizeof text,
                "BUFFER: child of proxies\n  this = %p, debug level = 0\n  retain = 1\n  cached = TRUE\n"
                "  writeback = FALSE\n  invalidate = FALSE\n  data blocks = 1\n"
                "    block[0] = %p, size =20, stride = 5, payload = 10\n",
                static_cast<void*>(proxy), reinterpret_cast<void*>(proxy->address[0]));
  proxy->Info(Printed::print);
  EXPECT_EQ(Printed::take(), text);
  proxy->Release();
  buffer->Release();
}

}  // namespace
