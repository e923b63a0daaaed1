/*
 * Tests the management protocol that sets up the link to the host, opens and closes endpoints and
 * answers pings. The fixture provides the host's side, and a test connects first and then sleeps
 * or settles so that the kernel's threads can work through the messages. Malformed messages are
 * sent past the host's model, straight to the management endpoint, and must end in a panic.
 */
#include "sensfirm/kernel/MVK_mgmt.h"

#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/ConnectedTest.h"

namespace {

// The power thread brings the link up as soon as it can run.
class MgmtTest : public ConnectedTest {
 protected:
  static constexpr MVK_mbi_endpoint_id kManagement = MVK_mbi_endpoint(0, MVK_ENDPOINT_MANAGEMENT);
  // The type sits from bit 52 up: type 4 with payload 1 is 0x40000000000001.
  static constexpr std::uint64_t message(std::uint64_t type, std::uint64_t payload) { return type << 52 | payload; }

  // Probes by really sending a 0 without waiting. Any other status counts as open, even that of an
  // endpoint that doesn't exist.
  static bool is_open(std::uint32_t endpoint) {
    return MVK_mbi_send(MVK_mbi_endpoint(0, endpoint), 0, 0) != MVK_ST_NOT_READY;
  }
};

TEST_F(MgmtTest, TheLinkComesUpBeforeAnythingElse) {
  run([] {
    constexpr std::uint64_t kKernels = 1 << 1 | 1 << 2 | 1 << 4;
    host().management.served = kKernels | 1 << 7 | 1 << 3 | std::uint64_t{1} << 50;  // 3 and 50 don't exist
    // The probes below send to this endpoint, so the host needs somebody to take them. The same
    // goes for 8.
    host().messages.serve(7, [](std::uint64_t) {});
    connect();
    EXPECT_EQ(host().management.reported, Management::kAwake);
    EXPECT_EQ(MVK_power_system_state(), MVK_POWER_ON);
    EXPECT_EQ(MVK_power_host_target(), MVK_POWER_ON);
    // The numbers that don't exist must have been left out of the answer.
    EXPECT_EQ(host().management.endpoints, MVK_mbi_endpoint_map(0));
    MVK_thread_sleep(100);
    EXPECT_EQ(host().management.acknowledged, Management::kAwake);

    EXPECT_TRUE(is_open(7));
    EXPECT_FALSE(is_open(8));
    host().messages.serve(8, [](std::uint64_t) {});
    host().management.openEndpoint(8, true);
    host().management.openEndpoint(7, false);
    host().management.ping(0x12345678);
    MVK_thread_sleep(100);
    EXPECT_FALSE(is_open(7));
    EXPECT_TRUE(is_open(8));
    EXPECT_EQ(host().management.pinged, 0x12345678u);
  });
}

// More than a queue holds, and faster than the work loop.
TEST_F(MgmtTest, EveryPingIsAnswered) {
  run([] {
    connect();
    static std::vector<std::uint64_t> replies;
    // Takes the place of the host's own handler to collect the raw replies. The vector is static
    // because the handler captures nothing.
    host().messages.serve(MVK_ENDPOINT_MANAGEMENT, [](std::uint64_t reply) { replies.push_back(reply); });
    std::vector<std::uint64_t> due;
    for (std::uint32_t i = 0; i < 40; ++i) {
      host().management.ping(i);
      due.push_back(message(4, i));
    }
    settle();
    // Compares the order as well as the number of the replies.
    EXPECT_EQ(replies, due);
  });
}

TEST_F(MgmtTest, WhatTheProtocolDoesNotKnowStopsTheKernel) {
  constexpr std::uint64_t kVersion9 = message(2, 9 << 16);
  // A reply is something the kernel sends, so receiving one is an error.
  constexpr std::uint64_t kPingReply = message(4, 1);
  constexpr std::uint64_t kType9 = message(9, 0);
  constexpr std::uint64_t kOpensNothing = message(5, std::uint64_t{5} << 32 | 2);
  // Connecting has already brought the host to this state.
  constexpr std::uint64_t kAwakeTwice = message(11, Management::kAwake);
  struct {
    std::uint64_t message;
    const char* panic;
  } const cases[] = {
      {kVersion9, "MGMT msg=0x20000000090000 st=8000000b"},
      {kPingReply, "MGMT msg=0x40000000000001 st=80000003"},
      {kType9, "MGMT msg=0x90000000000000 st=8000000b"},
      {kOpensNothing, "ASSERTION FAILED: message_handlers:141"},
      {kAwakeTwice, "Invalid AP power: 16"},
  };
  for (const auto& row : cases)
    runToPanic(row.panic, [&row] {
      // Without a finished connection the messages would fail for being early and not for what
      // they contain.
      connect();
      host().messages.send(MVK_ENDPOINT_MANAGEMENT, row.message);
      MVK_thread_sleep(1000);
    });
}

}  // namespace
