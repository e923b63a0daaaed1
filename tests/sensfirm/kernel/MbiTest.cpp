/*
 * Tests the exchange of 64-bit messages between the firmware's endpoints and a simulated host. The
 * fixture starts the message interface as the devices open and has the host store what reaches
 * endpoint 7, so that a test can compare both ends. Timeouts are measured on the simulated clock,
 * with events scheduled from the host or an interrupt while the test's thread waits. A derived
 * fixture repeats the exchange with narrower mailboxes, and the last test reads back the trace in
 * a crash record.
 */
#include "sensfirm/kernel/MVK_mbi.h"

#include <cstring>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_mbi_vector.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/drivers/MVK_mailbox.h"
#include "tests/sensfirm/PlatformTest.h"

namespace {

using senshost::Mailbox;

class MbiTest : public PlatformTest {
 protected:
  static constexpr MVK_mbi_endpoint_id kAccel = MVK_mbi_endpoint(0, 7);
  // Static, so that host handlers without captures can write it.
  static inline std::uint64_t received = 0;  // by the host

  void openDevices() override {
    PlatformTest::openDevices();
    EXPECT_EQ(MVK_mbi_start(0, true), MVK_ST_OK);
    host().messages.serve(7, [](std::uint64_t payload) { received = payload; });
  }
};

TEST_F(MbiTest, ReceivesAsLongAsItIsTold) {
  run([] {
    std::uint64_t payload = 0;
    EXPECT_EQ(MVK_mbi_receive(kAccel, &payload, 0), MVK_ST_EMPTY);
    const std::uint64_t start = microseconds();
    EXPECT_EQ(MVK_mbi_receive(kAccel, &payload, 200), MVK_ST_TIMED_OUT);
    EXPECT_NEAR(microseconds() - start, 200, 30);

    for (const std::uint32_t timeout : {1000u, MVK_MBI_FOREVER}) {
      // The timeout doubles as the payload, which tells the two rounds apart.
      after(500, [timeout] { host().messages.send(7, timeout); });
      EXPECT_EQ(MVK_mbi_receive(kAccel, &payload, timeout), MVK_ST_OK);
      EXPECT_EQ(payload, timeout);
    }
  });
}

TEST_F(MbiTest, QueuesWhatAHandlerLeaves) {
  run([] {
    // A handler that returns true has consumed the message, and false leaves it for the queue.
    // Here the odd payloads are consumed.
    EXPECT_EQ(MVK_mbi_set_handler(
                  kAccel, [](void*, std::uint64_t payload) { return payload % 2 == 1; }, nullptr),
              MVK_ST_OK);
    for (std::uint64_t i = 0; i < 16; ++i) host().messages.send(7, i);
    MVK_thread_sleep(100);
    std::uint64_t payload;
    // The eight even payloads remain in order. They are as many as the queue holds: a ninth unread
    // message stops the kernel in the next test.
    for (std::uint64_t i = 0; i < 16; i += 2) {
      EXPECT_EQ(MVK_mbi_receive(kAccel, &payload, 0), MVK_ST_OK);
      EXPECT_EQ(payload, i);
    }
    EXPECT_EQ(MVK_mbi_receive(kAccel, &payload, 0), MVK_ST_EMPTY);
  });
}

TEST_F(MbiTest, StopsWhenNobodyReadsAnEndpoint) {
  runToPanic("MBI queue overflow:accel", [] {
    for (int i = 0; i < 9; ++i) host().messages.send(7, i);
    MVK_thread_sleep(100);
  });
}

TEST_F(MbiTest, SendsOnceTheHostHasOpenedTheEndpoint) {
  run([] {
    EXPECT_EQ(MVK_mbi_send(kAccel, 1, 0), MVK_ST_NOT_READY);
    const std::uint64_t start = microseconds();
    EXPECT_EQ(MVK_mbi_send(kAccel, 1, 100), MVK_ST_NOT_READY);
    EXPECT_NEAR(microseconds() - start, 100, 30);

    // The sender is blocked by then, so the endpoint has to be opened from an interrupt.
    interruptAfter(300, [] { MVK_mbi_endpoint_ready(kAccel); });
    EXPECT_EQ(MVK_mbi_send(kAccel, 0x1234'5678'9abc'def0, MVK_MBI_FOREVER), MVK_ST_OK);
    // The clock started before the failed attempt of 100, and the endpoint opened 300 after that.
    EXPECT_NEAR(microseconds() - start, 400, 50);
    MVK_thread_sleep(50);
    EXPECT_EQ(received, 0x1234'5678'9abc'def0u);

    MVK_mbi_endpoint_closed(kAccel);
    EXPECT_EQ(MVK_mbi_send(kAccel, 1, 0), MVK_ST_NOT_READY);
  });
}

TEST_F(MbiTest, RefusesWhatDoesNotExist) {
  run([] {
    std::uint64_t payload;
    for (const MVK_mbi_endpoint_id id : {MVK_mbi_endpoint(1, 7), MVK_mbi_endpoint(0, 5), MVK_mbi_endpoint(0, 255)}) {
      EXPECT_EQ(MVK_mbi_send(id, 0, 0), MVK_ST_NOT_FOUND) << id;
      EXPECT_EQ(MVK_mbi_receive(id, &payload, 0), MVK_ST_NOT_FOUND) << id;
      EXPECT_EQ(MVK_mbi_set_handler(id, nullptr, nullptr), MVK_ST_NOT_FOUND) << id;
      EXPECT_EQ(MVK_mbi_endpoint_ready(id), MVK_ST_NOT_FOUND) << id;
    }
    for (const std::uint32_t endpoint : {5u, 64u, 0xffffffffu}) host().messages.send(endpoint, 1);
    host().messages.send(7, 2);
    // Still false, because the messages are not looked at until the receive below waits.
    EXPECT_FALSE(_mvk_mbi_vectors[0]->missed);
    // The three messages for unknown endpoints are dropped and noted, and must not hold up the one
    // behind them.
    EXPECT_EQ(MVK_mbi_receive(kAccel, &payload, 100), MVK_ST_OK);
    EXPECT_TRUE(_mvk_mbi_vectors[0]->missed);

    MVK_mbi_start(0, false);
    EXPECT_EQ(MVK_mbi_receive(kAccel, &payload, 0), MVK_ST_NOT_READY);
  });
}

// With mailboxes of 64 bits, the endpoint's number is the message's highest byte.
class SmallMbiTest : public MbiTest {
 protected:
  void openDevices() override {
    // Has to be set before the base class opens the devices with this configuration.
    _mvk_inbox.config.mbox_kind = _mvk_outbox.config.mbox_kind = 18;
    MbiTest::openDevices();
    // A narrow message carries no separate endpoint number, so the host sees them under 0.
    host().messages.serve(0, [](std::uint64_t payload) { received = payload; });
  }
};

TEST_F(SmallMbiTest, PacksTheEndpointIntoTheMessage) {
  run([] {
    MVK_mbi_endpoint_ready(kAccel);
    // The payload's highest byte gives way to the endpoint: 0xff is replaced by 7, and the other
    // 56 bits arrive unchanged.
    EXPECT_EQ(MVK_mbi_send(kAccel, 0xff00'0000'0000'0001, 0), MVK_ST_OK);
    MVK_thread_sleep(50);
    EXPECT_EQ(received, 0x0700'0000'0000'0001u);
    host().messages.send(0, 0x0700'0000'0000'0002);
    std::uint64_t payload;
    EXPECT_EQ(MVK_mbi_receive(kAccel, &payload, 100), MVK_ST_OK);
    EXPECT_EQ(payload, 2u);
  });
}

TEST_F(MbiTest, ACrashRecordHasTheLastMessages) {
  run([] {
    static MVK_mbi_trace_entry entries[4];
    // Static, as the interface keeps a pointer to the trace after this call. Six messages go
    // through its four entries, so 2 to 5 remain.
    static MVK_mbi_trace trace{4, 0, 0xffffffff, entries};
    MVK_mbi_set_trace(0, &trace);
    MVK_mbi_endpoint_ready(kAccel);
    for (std::uint64_t i = 0; i < 6; ++i) EXPECT_EQ(MVK_mbi_send(kAccel, i, 0), MVK_ST_OK);
    _mvk_inbox.flags = 0;  // as after an overflow

    struct {
      std::uint32_t registers[4], status, traced, mailbox;
      // Kept as bytes because the messages start at offset 28, where an aligned entry would bring
      // padding. For the same reason they are copied out before they are read.
      std::uint8_t messages[3][sizeof(MVK_mbi_trace_entry)];
    } record;
    // One byte less than the 28 that precede the messages.
    EXPECT_EQ(_mvk_mbi_write_crash_section(_mvk_mbi_vectors[0], &record, 27), MVK_CRASHLOG_NO_ROOM);
    // 23 bytes more are too few for a fourth message, so the size written stays the same.
    EXPECT_EQ(_mvk_mbi_write_crash_section(_mvk_mbi_vectors[0], &record, sizeof record + 23), sizeof record);
    EXPECT_EQ(record.status, 0u);
    EXPECT_EQ(record.traced, 0xffffffff);
    for (std::uint64_t i = 0; i < 3; ++i) {
      MVK_mbi_trace_entry message;
      std::memcpy(&message, record.messages[i], sizeof message);
      EXPECT_EQ(message.endpoint, 7u);
      // Messages are written from the oldest kept, so room for three yields 2, 3 and 4.
      EXPECT_EQ(message.payload, i + 2);
      EXPECT_EQ(message.time % 4, 0u);
    }

    _mvk_outbox.config.ap_window = 0;
    EXPECT_EQ(_mvk_mbi_write_crash_section(_mvk_mbi_vectors[0], &record, sizeof record), sizeof record);
    EXPECT_EQ(record.status, 4u);
  });
}

}  // namespace
