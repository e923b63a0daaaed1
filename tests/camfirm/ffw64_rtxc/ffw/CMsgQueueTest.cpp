/*
 * Queues commands and buffer references in one list, with entries from a pool that queues can
 * share. An entry goes from the pool into a queue, on to ProcessCmd() or a taker, and back to the
 * pool. The tests check that the order holds and that no entry is lost on the way.
 */
#include "camfirm/ffw64_rtxc/ffw/CMsgQueue.h"

#include <gtest/gtest.h>

#include <string>

#include "camfirm/ffw64_rtxc/ffw/CPool.h"

namespace {

class CMsgQueueTest : public testing::Test {
 protected:
  static void note(void* owner, std::uint64_t code, std::uint64_t length, void* data) {
    *static_cast<std::string*>(owner) += std::to_string(code) + std::string(static_cast<char*>(data), length);
  }

  CPool pool{3, sizeof(CMsgQueue::sEntry), 8};
  std::string done;
  CMsgQueue queue{&pool, &done, 2};
  // Carried and compared but not dereferenced, so a made-up address will do.
  CBuffer* buffer = reinterpret_cast<CBuffer*>(0x1000);
};

TEST_F(CMsgQueueTest, RunsCommandsInOrder) {
  EXPECT_EQ(queue.Put(7, 2, "ab", note), 0);
  EXPECT_EQ(queue.Put(8, 0, nullptr, note), 0);
  EXPECT_EQ(queue.Put(9, 0, nullptr, note), ~0) << "the queue is full";
  queue.ProcessCmd();
  EXPECT_EQ(done, "7ab8");
  EXPECT_EQ(pool.Count(), 3u);
}

TEST_F(CMsgQueueTest, KeepsBufferReferencesForTheirTaker) {
  const std::string context(CMsgQueue::kContextMax, 'c');
  CBuffer* buffers[CMsgQueue::kBuffersMax + 1] = {buffer, nullptr, buffer};
  EXPECT_EQ(queue.Put(5, 15, buffers, 0, nullptr), ~0);
  // 14 buffers and a full context still fit, while the 15 above were refused.
  EXPECT_EQ(queue.Put(5, 14, buffers, context.size(), context.data()), 0);
  queue.Put(7, 0, nullptr, note);
  // Stops at the buffer reference at the head; command 7 has to wait until someone takes it.
  queue.ProcessCmd();
  EXPECT_EQ(queue.GetCmd(), nullptr);
  EXPECT_EQ(queue.Count(), 2u) << "a command doesn't overtake";

  CMsgQueue::sEntry* entry = queue.GetBuffRef();
  ASSERT_NE(entry, nullptr);
  EXPECT_EQ(entry->first, 5u);
  EXPECT_EQ(entry->second, 14u);
  EXPECT_EQ(entry->buffers[2], buffer);
  EXPECT_EQ(std::string(entry->context, entry->context + entry->contextLength), context);
  // The entry belongs to its taker, who has to give it back.
  pool.Return(entry);
  queue.ProcessCmd();
  EXPECT_EQ(done, "7");
}

TEST_F(CMsgQueueTest, SharesItsPoolAndLosesNoEntry) {
  CMsgQueue other(&pool, &done, 2);
  EXPECT_EQ(queue.Put(1, 0, nullptr, note), 0);
  EXPECT_EQ(queue.Put(2, 0, nullptr, note), 0);
  eCListMsgCmdType type;
  CMsgQueue::sEntry* taken = queue.Get(&type);
  EXPECT_EQ(other.Put(taken), 0);
  EXPECT_EQ(other.Put(3, 0, nullptr, note), 0);
  // The queue itself has room, as it holds just 2; the other one holds 1, moved over without
  // passing through the pool, and 3.
  EXPECT_EQ(queue.Put(4, 0, nullptr, note), ~0) << "the pool is empty";
  // A refused entry goes back to the pool, hence the count of 1.
  EXPECT_EQ(other.Put(queue.Get(&type)), ~0) << "the other queue is full";
  EXPECT_EQ(pool.Count(), 1u);
}

}  // namespace
