/*
 * Links six frame records into a chain and checks which return addresses WalkFrames writes, cut to
 * 32 bits, and where it stops: at the buffer's end, a zero address, a broken link or the edge of
 * the known stack.
 */
#include "camfirm/ffw64_rtxc/board/Backtrace.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

class BacktraceTest : public testing::Test {
 protected:
  // A chain of calls, the innermost first, whose addresses are 0x1'0000'0001 and so on.
  BacktraceTest() {
    for (int i = 0; i < kFrames; ++i) stack[i] = {i + 1 < kFrames ? &stack[i + 1] : nullptr, 0x1'0000'0001u + i};
  }
  // Both bounds are globals, so a test that sets them must not leave them to the next.
  ~BacktraceTest() override { heapbot = heaptop = 0; }

  std::vector<std::uint32_t> walk(std::uint32_t skipped, std::uint32_t maximum = 10) {
    std::vector<std::uint32_t> addresses(maximum);
    addresses.resize(WalkFrames(stack, skipped, addresses.data(), maximum));
    return addresses;
  }

  static constexpr int kFrames = 6;
  sFrameRecord stack[kFrames];
};

using Addresses = std::vector<std::uint32_t>;

TEST_F(BacktraceTest, FollowsTheChainOfFrames) {
  EXPECT_EQ(walk(3), (Addresses{4, 5, 6}));
  EXPECT_EQ(walk(3, 2), (Addresses{4, 5}));
  EXPECT_EQ(walk(3, 0), Addresses{});
  EXPECT_EQ(walk(6), Addresses{});
  stack[5].returnAddress = stack[4].returnAddress = 0;
  EXPECT_EQ(walk(3), Addresses{4});
}

TEST_F(BacktraceTest, StopsWhereTheChainIsBroken) {
  // A link back to a lower address could loop forever, so the walk ends after address 5.
  stack[4].previous = &stack[1];
  EXPECT_EQ(walk(3), (Addresses{4, 5}));
  stack[4].previous = reinterpret_cast<sFrameRecord*>(reinterpret_cast<std::uintptr_t>(&stack[5]) + 1);
  EXPECT_EQ(walk(3), (Addresses{4, 5}));
  stack[1].previous = nullptr;
  EXPECT_EQ(walk(3), Addresses{});
}

TEST_F(BacktraceTest, StaysOnTheStacksOnceTheyAreKnown) {
  heapbot = reinterpret_cast<std::uintptr_t>(stack);
  // The record at heaptop itself still counts, the one above it doesn't.
  heaptop = reinterpret_cast<std::uintptr_t>(&stack[4]);
  EXPECT_EQ(walk(3), (Addresses{4, 5}));
}

}  // namespace
