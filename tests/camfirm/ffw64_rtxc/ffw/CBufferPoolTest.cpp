/*
 * Checks how buffer pools divide memory into buffers, hand them out and take them back. Static
 * pools lay out their planes from parallel arrays of sizes, alignments and strides; a discrete
 * pool receives its memory piece by piece; a proxy pool lends windows onto another pool's buffer.
 * Get takes a buffer and Release returns it, and the tests about waiting and signalling observe
 * this through one shared semaphore.
 */
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

#include <string>
#include <vector>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDiscrete.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolProxy.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/Printed.h"

namespace {

// Plane 1 has size zero: a buffer with three planes still counts it, but its address is 0. Tests
// that ask for one plane use just the first entry of each array.
constexpr unsigned long kSizes[] = {100, 0, 30};
constexpr unsigned long kAlignments[] = {64, 0, 256};
constexpr unsigned long kStrides[] = {10, 0, 15};

class CBufferPoolTest : public FrameworkTest {
 protected:
  const std::uint64_t line = ArmDataCacheLineLength();
  // Space for plane 0 of one buffer: 100 bytes rounded up to whole cache lines, so 128 if a line
  // has 64. The initializer reads line, which must therefore be declared first.
  const std::uint64_t container = (100 + line - 1) / line * line;
  const long done = semaphores.ObjectAcquire();
};

TEST_F(CBufferPoolTest, AStaticPoolLaysEachPlaneOutAsAnArray) {
  CBufferPoolStatic pool("pool", nullptr, 3, 3, kSizes, kAlignments, kStrides);
  CBuffer* buffers[3];
  for (CBuffer*& buffer : buffers) buffer = pool.Get(0);
  EXPECT_EQ(pool.Get(0), nullptr);
  EXPECT_EQ(buffers[0]->planes, 3u);
  EXPECT_EQ(buffers[0]->address[0] % line, 0u);
  EXPECT_EQ(buffers[0]->address[2] % 256, 0u);
  // Plane 2 starts behind plane 0 of the last buffer: the planes follow each other as arrays, not
  // buffer by buffer.
  EXPECT_GE(buffers[0]->address[2], buffers[2]->address[0] + container);
  for (int i = 1; i < 3; ++i) {
    EXPECT_EQ(buffers[i]->address[0], buffers[i - 1]->address[0] + container);
    EXPECT_EQ(buffers[i]->address[2], buffers[i - 1]->address[2] + 256);
    EXPECT_EQ(buffers[i]->address[1], 0u);
    EXPECT_EQ(buffers[i]->stride[2], 15u);
  }
  for (CBuffer* buffer : buffers) buffer->Release();
}

TEST_F(CBufferPoolTest, AStaticPoolStaysInsideItsMemory) {
  const std::uint64_t size = CBufferPoolStatic::PoolSizeGet(3, 3, kSizes, kAlignments);
  std::string memory(size, '\0');
  std::vector<CBuffer*> kept;
  // The size asked for includes slack for alignment: with 1 or 63 bytes cut off the front, three
  // buffers still fit. Losing 1000 bytes leaves none.
  for (std::uint64_t shift : {0, 1, 63, 1000}) {
    CBufferPoolStatic pool("pool", nullptr, memory.data() + shift, size - shift, 3, 3, kSizes, kAlignments, kStrides);
    EXPECT_EQ(pool.BufferInPoolGet(), shift < 1000 ? 3u : 0u);
    while (CBuffer* buffer = pool.Get(0)) {
      EXPECT_LE(buffer->address[2] + 256, reinterpret_cast<std::uint64_t>(memory.data() + size));
      kept.push_back(buffer);
    }
    for (; !kept.empty(); kept.pop_back()) kept.back()->Release();
  }
}

TEST_F(CBufferPoolTest, ReconfiguringWaitsForBuffersInUse) {
  CBufferPoolStatic pool("pool", nullptr, 2, 1, kSizes, kAlignments, kStrides);
  CBuffer* buffer = pool.Get(0);
  spawn(40, [&] {
    pool.Configure(nullptr, 0, 0, 0, nullptr, nullptr, nullptr);
    KS_signal(done);
  });
  // Gives the spawned task time to get into Configure, so that the timeout below shows it waiting
  // and not merely unstarted.
  KS_delay(0, 10);
  EXPECT_EQ(KS_waitt(done, 0), RC_TIMEOUT);
  buffer->Release();
  EXPECT_EQ(KS_waitt(done, 10), RC_GOOD);
  EXPECT_EQ(pool.Get(0), nullptr) << "a pool without memory is empty";
}

// The pool may own fewer buffers than fit.
TEST_F(CBufferPoolTest, TellsWhenItIsFull) {
  CBufferPoolDiscrete pool("pool", nullptr, 5, 1, kSizes, kAlignments, kStrides);
  const std::uint64_t size = CBufferPoolDiscrete::BufferSizeGet(1, kSizes, kAlignments);
  std::string memory(2 * size, '\0');
  for (int i = 0; i < 2; ++i) pool.Add(memory.data() + i * size, 10 + i);
  // Full means that the buffers added are back, here two, although the pool could take five.
  EXPECT_TRUE(pool.WaitUntilFull(done, 1));
  CBuffer* first = pool.Get(0);
  CBuffer* second = pool.Get(0);
  EXPECT_EQ(first->tag, 10u);
  EXPECT_EQ(second->tag, 11u);
  EXPECT_FALSE(pool.WaitUntilFull(done, 0));
  EXPECT_FALSE(pool.WaitUntilFull(done, 3));
  interruptAfter(5, [=] { first->Release(); });
  interruptAfter(10, [=] { second->Release(); });
  // Both buffers are out until the interrupts release them, so a wait without limit must outlast
  // the first return and end with the second.
  EXPECT_TRUE(pool.WaitUntilFull(done, -1));
  EXPECT_EQ(pool.BufferInPoolGet(), 2u);

  pool.Configure(1, kSizes, kAlignments, kStrides);
  EXPECT_EQ(pool.Get(0), nullptr) << "its memory must be added again";
}

TEST_F(CBufferPoolTest, AnImageHasThePoolsPresentLinesIfItFitsIntoThem) {
  CBufferPoolStatic memory("memory", nullptr, 1, 1, kSizes, kAlignments, kStrides);
  CBufferPoolProxy pool("pool", nullptr, 1, 1, kSizes, kAlignments, kStrides);
  const unsigned long offset = 0, present = 8;
  pool.Configure(1, kSizes, kAlignments, &present);
  CBuffer* whole = memory.Get(0);
  constexpr struct {
    unsigned long lent;
    std::uint32_t lineBytes, lines, stride;
  } kCases[] = {{10, 8, 10, 8}, {10, 9, 10, 10}, {5, 5, 12, 8}, {5, 5, 20, 5}};
  for (const auto& [lent, lineBytes, lines, stride] : kCases) {
    CBuffer* buffer = pool.BufferLink(0, whole, 1, &offset, kSizes, &lent, kSizes);
    buffer->LinesUpdate(0, lineBytes, lines);
    EXPECT_EQ(buffer->stride[0], stride);
    buffer->Release();
  }
  whole->Release();
}

TEST_F(CBufferPoolTest, SignalsEveryReturn) {
  CBufferPoolStatic pool("pool", nullptr, 2, 1, kSizes, kAlignments, kStrides);
  pool.ReturnSemaphoreSet(done);
  CBuffer* buffer = pool.Get(0);
  EXPECT_EQ(KS_waitt(done, 0), RC_TIMEOUT);
  buffer->Release();
  EXPECT_EQ(KS_waitt(done, 0), RC_GOOD);
}

TEST_F(CBufferPoolTest, PrintsWhoIsInUse) {
  CBufferPoolStatic pool("frames", nullptr, 3, 1, kSizes, kAlignments, kStrides);
  // Used one after the other, these buffers leave the watermark at 1: it tells how many were out
  // at once, not how often Get was called.
  for (int i = 0; i < 2; ++i) pool.Get(0)->Release();
  CBuffer* buffer = pool.Get(0);
  pool.Info(Printed::print);
  const std::string info = Printed::take();
  EXPECT_NE(info.find("  total/max buffers = 3\n  data cached = TRUE\n  bundled blocks = 1\n"
                      "    block[0] size = 100, alignment = "),
            std::string::npos)
      << info;
  EXPECT_NE(info.find("- Active Buffers -------------\nBUFFER: child of frames\n"), std::string::npos) << info;
  EXPECT_NE(info.find("  in-use = 1, watermark = 1\n"), std::string::npos) << info;
  buffer->Release();
}

}  // namespace
