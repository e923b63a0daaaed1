#include "camfirm/ffw64_rtxc/ffw/CPipe.h"

#include <algorithm>
#include <initializer_list>
#include <string>

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/Printed.h"

namespace {

ffwMsg bufferMessage(std::initializer_list<CBuffer*> buffers) {
  ffwMsg message{};
  message.WordSet(MsgWord(ffwMsg::kBufferListLength, 0, eMsgClass::BufferList));
  message.list.count = buffers.size();
  std::ranges::copy(buffers, message.list.buffers);
  return message;
}

class CPipeTest : public FrameworkTest {
 protected:
  static constexpr unsigned long kSize = 64;

  CBufferPoolStatic pool{"pool", nullptr, 2, 1, &kSize, &kSize, nullptr};
  CPipe pipe{"pipe", nullptr, 2};
  CObject consumer{"consumer", nullptr};
  CBuffer* a = pool.Get(0);
  CBuffer* b = pool.Get(0);
  ffwMsg message = bufferMessage({a, nullptr, b});

  // The pool waits for lost references until the test gives up.
  ~CPipeTest() override {
    a->Release();
    b->Release();
  }

  // The lines of Info from "messages" on.
  std::string traffic() {
    pipe.Info(Printed::print);
    const std::string info = Printed::take();
    return info.substr(info.find("  messages:"));
  }
};

TEST_F(CPipeTest, APipeOrPoolWithoutAKernelQueueRefuses) {
  std::vector<QueueId> taken;
  while (const QueueId queue = CQueuePool::instance->ObjectAcquire()) taken.push_back(queue);
  {
    CPipe first{"first", nullptr, 2}, second{"second", nullptr, 2};
    CBufferPoolStatic empty{"empty", nullptr, 2, 1, &kSize, &kSize, nullptr};
    first.AttachFilter(&consumer);
    EXPECT_EQ(first.Post(&message, kWaitForever), kFailed);
    EXPECT_EQ(second.Pend(&message, 0), kFailed);
    EXPECT_EQ(empty.Get(kWaitForever), nullptr);
    EXPECT_EQ(a->GetRetain(), 1);
  }
  for (const QueueId queue : taken) CQueuePool::instance->Return(queue);
}

TEST_F(CPipeTest, HandsReferencesOverToTheConsumer) {
  pipe.AttachFilter(&consumer);
  EXPECT_EQ(pipe.Post(&message, 0), 0);
  EXPECT_EQ(a->GetRetain(), 2);
  EXPECT_EQ(b->GetRetain(), 2);
  EXPECT_EQ(traffic(),
            "  messages:\n    posted = 1\n    exchanged = 0\n    in-use = 1, watermark = 1\n    free = 1\n"
            "  buffer ref messages:\n    posted = 2\n    exchanged = 0\n    in-use = 2, watermark = 2\n");

  ffwMsg taken;
  EXPECT_EQ(pipe.Pend(&taken, 0), 0);
  EXPECT_EQ(taken.list.buffers[2], b);
  EXPECT_EQ(a->GetRetain(), 2);
  EXPECT_EQ(traffic(),
            "  messages:\n    posted = 1\n    exchanged = 1\n    in-use = 0, watermark = 1\n    free = 2\n"
            "  buffer ref messages:\n    posted = 2\n    exchanged = 2\n    in-use = 0, watermark = 2\n");
  a->Release();
  b->Release();
  EXPECT_EQ(pipe.Pend(&taken, 3), ~0);
}

TEST_F(CPipeTest, KeepsNothingWithoutAConsumer) {
  EXPECT_EQ(pipe.Post(&message, -1), 0);
  EXPECT_EQ(a->GetRetain(), 1);
  ffwMsg taken;
  EXPECT_EQ(pipe.Pend(&taken, 0), ~0);
}

TEST_F(CPipeTest, RefusesWithoutATrace) {
  pipe.AttachFilter(&consumer);
  ffwMsg unknown = message;
  unknown.kind = static_cast<eMsgClass>(3);
  const std::string before = traffic();
  EXPECT_EQ(pipe.Post(&unknown, 0), ~0);
  EXPECT_EQ(traffic(), before);

  for (int i = 0; i < 2; ++i) pipe.Post(&message, 0);
  for (int timeout : {0, 5}) EXPECT_EQ(pipe.Post(&message, timeout), ~0);
  EXPECT_EQ(a->GetRetain(), 3);
}

// The sender waits for room in a full pipe whose consumer leaves.
TEST_F(CPipeTest, LetsItsConsumerGoWhileASenderWaits) {
  pipe.AttachFilter(&consumer);
  int result = 1;
  spawn(40, [&] {
    for (int i = 0; i < 4; ++i) result = pipe.Post(&message, -1);
  });
  EXPECT_EQ(a->GetRetain(), 4);
  pipe.AttachFilter(nullptr);
  const CPipe::Dropped dropped = pipe.Drop();
  EXPECT_EQ(result, 0);
  EXPECT_EQ(dropped.messages, 3u);
  EXPECT_EQ(dropped.buffers, 6u);
  EXPECT_EQ(a->GetRetain(), 1);
}

TEST_F(CPipeTest, SignalsOnceForEachMessage) {
  const long arrived = semaphores.ObjectAcquire();
  pipe.AttachFilter(&consumer);
  interrupt([&] {
    for (int i = 0; i < 3; ++i) EXPECT_EQ(pipe.Post(&message, 0), i < 2 ? 0 : ~0);
  });
  pipe.AttachSemaphore(arrived);
  ffwMsg taken;
  int count = 0;
  for (; KS_waitt(arrived, 0) == RC_GOOD; ++count) {
    EXPECT_EQ(pipe.Pend(&taken, 0), 0);
    for (CBuffer* buffer : {a, b}) buffer->Release();
  }
  EXPECT_EQ(count, 2);
}

}  // namespace
