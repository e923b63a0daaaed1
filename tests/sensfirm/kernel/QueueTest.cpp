/*
 * Checks that a queue takes exactly its capacity, hands elements out in the order they came, and
 * wakes enough receivers. Elements are copied in and out by size, so the tests send from local
 * variables. One test sets the queue's indices directly to reach their wrap, which would otherwise
 * take billions of sends.
 */
#include "sensfirm/kernel/MVK_queue.h"

#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using QueueTest = KernelTest;

TEST_F(QueueTest, HoldsItsCapacity) {
  run([] {
    for (const std::uint32_t capacity : {1u, 3u}) {
      MVK_queue queue;
      ASSERT_EQ(MVK_queue_create(&queue, capacity, sizeof(std::uint32_t)), MVK_ST_OK);
      std::uint32_t received;
      EXPECT_EQ(MVK_queue_try_receive(&queue, &received), MVK_ST_EMPTY);
      for (std::uint32_t i = 0; i < capacity; ++i) EXPECT_EQ(MVK_queue_send(&queue, &i), MVK_ST_OK);
      EXPECT_EQ(MVK_queue_send(&queue, &capacity), MVK_ST_FULL);
      for (std::uint32_t i = 0; i < capacity; ++i) {
        EXPECT_EQ(MVK_queue_receive(&queue, &received), MVK_ST_OK);
        EXPECT_EQ(received, i);
      }
      // A full queue that was emptied takes elements again, so the refused send before has left
      // nothing behind.
      EXPECT_EQ(MVK_queue_send(&queue, &capacity), MVK_ST_OK);
      MVK_queue_destroy(&queue);
    }
  });
}

TEST_F(QueueTest, KeepsTheOrderWhereIndicesWrap) {
  run([] {
    MVK_queue queue;
    MVK_queue_create(&queue, 4, 1);
    // The 5 is the capacity plus one. 0xffffffff is a multiple of 5, so the indices start at
    // 4294967288.
    queue.read = queue.write = 0xffffffff - 0xffffffff % 5 - 7;  // seven short of the wrap
    std::uint8_t sent = 0;
    std::uint8_t expected = 0;
    for (int round = 0; round < 10; ++round) {
      for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(MVK_queue_send(&queue, &sent), MVK_ST_OK);
        ++sent;
      }
      for (int i = 0; i < 3; ++i) {
        std::uint8_t received;
        ASSERT_EQ(MVK_queue_try_receive(&queue, &received), MVK_ST_OK);
        EXPECT_EQ(received, expected++);
      }
    }
    // The 30 elements sent pass the wrap after about seven, which leaves the index near 23.
    EXPECT_LT(queue.write, 100u);
  });
}

TEST_F(QueueTest, WakesOneReceiverForEachElement) {
  run([] {
    MVK_queue queue;
    MVK_queue_create(&queue, 4, 1);
    std::string received;
    for (int i = 0; i < 2; ++i)
      spawn(20, [&] {
        char element;
        EXPECT_EQ(MVK_queue_receive(&queue, &element), MVK_ST_OK);
        received += element;
      });
    interruptAfter(10, [&] {  // both at once, though the semaphore holds one signal
      MVK_queue_send(&queue, "a");
      MVK_queue_send(&queue, "b");
    });
    MVK_thread_sleep(100);
    // If the second send's wake-up were lost with the signal, one receiver would stay asleep and
    // only "a" would arrive.
    EXPECT_EQ(received, "ab");
  });
}

}  // namespace
