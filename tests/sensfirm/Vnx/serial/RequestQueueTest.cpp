#include "sensfirm/Vnx/serial/RequestQueue.h"

#include "tests/sensfirm/KernelTest.h"

namespace {

using RequestQueueTest = KernelTest;

TEST_F(RequestQueueTest, KeepsItsOrderThroughEveryChange) {
  run([] {
    RequestQueue queue;
    TransportRequest a, b, c;
    const auto take = [&] {
      std::string names;
      while (const TransportRequest* request = queue.dequeue())
        names += request == &a ? 'a' : request == &b ? 'b' : 'c';
      return names;
    };
    queue.enqueue(&a);
    EXPECT_EQ(take(), "a");
    queue.enqueueFirst(&b);
    queue.enqueue(&c);
    queue.enqueueFirst(&a);
    EXPECT_EQ(take(), "abc");

    queue.enqueue(&a);
    queue.enqueue(&b);
    queue.remove(&b);
    queue.remove(&b);
    queue.enqueue(&c);
    EXPECT_EQ(take(), "ac");
    EXPECT_TRUE(queue.isEmpty());
  });
}

}  // namespace
