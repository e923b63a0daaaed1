/*
 * Checks three pieces of starting and stopping: cutting a range in two around a part that must be
 * kept, a suspend that returns again when power is back, and the handshake of two processors that
 * stop. The first is plain arithmetic, the others run in a simulated kernel.
 */
#include "sensfirm/kernel/MVK_image.h"
#include "sensfirm/kernel/MVK_power_record.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using Part = std::pair<std::uint64_t, std::uint64_t>;

TEST(StartTest, ClearingLeavesTheStackAlone) {
  // The result has two parts, below and above the kept range, both limited to the range itself. An
  // empty part has equal ends: 10 to 90 without 0 to 20 gives 10 to 10 and 20 to 90.
  struct Row {
    Part range, kept, before, after;
  };
  for (const Row& row : {Row{{10, 90}, {40, 50}, {10, 40}, {50, 90}},  // within
                         {{10, 90}, {0, 20}, {10, 10}, {20, 90}},
                         {{10, 90}, {80, 99}, {10, 80}, {90, 90}},
                         {{10, 90}, {0, 99}, {10, 10}, {90, 90}},
                         {{10, 90}, {95, 99}, {10, 90}, {90, 90}},  // beside it
                         {{10, 90}, {0, 5}, {10, 10}, {10, 90}}}) {
    const auto parts = _mvk_without({row.range.first, row.range.second}, {row.kept.first, row.kept.second});
    EXPECT_EQ(Part(parts[0].start, parts[0].end), row.before);
    EXPECT_EQ(Part(parts[1].start, parts[1].end), row.after);
  }
}

class SuspendTest : public KernelTest {};

TEST_F(SuspendTest, ASuspendReturnsAgainWhenPowerIsBack) {
  run([] {
    for (std::uint32_t turn = 1; turn <= 2; ++turn) {
      const std::uint64_t before = microseconds();
      MVK_interrupts_disable();
      // Returns twice, much as setjmp does: true once the context is saved, and false when
      // execution resumes from it after the power cycle. Interrupts stay off from before the save
      // until the resumed path restores them.
      if (MVK_power_suspend()) {
        EXPECT_EQ(_mvk_power.marker, MVK_POWER_SAVED);
        powerCycleAfter(1000);
        MVK_cpu_stop();
      }
      MVK_interrupts_restore(true);
      EXPECT_GE(microseconds(), before + 1000);
      EXPECT_EQ(_mvk_power.resume_count, turn);
      EXPECT_EQ(_mvk_power.suspend_count, turn);
      EXPECT_NE(_mvk_power.marker, MVK_POWER_SAVED);
    }
  });
}

TEST_F(SuspendTest, TwoProcessorsStopInTurn) {
  run([] {
    static MVK_shared_halt shared{0, 1, 0, 0};
    _mvk_shared_halt = &shared;
    after(500, [] { shared.turn = 1; });
    const std::uint64_t before = microseconds();
    // Doesn't return before the timer has set the turn at 500, and leaves the turn at 0 again.
    _mvk_halt_handshake();
    EXPECT_GE(microseconds(), before + 499);
    EXPECT_EQ(shared.stopping, 1u);
    EXPECT_EQ(shared.halted, 1u);
    EXPECT_EQ(shared.turn, 0u);
  });
}

}  // namespace
