/*
 * Checks the interrupt controller's driver by raising lines on the modelled chip and counting in
 * calls how often handlers run. attach sets a handler and enables the line; raise signals it and
 * sleeps, so that the handler has had its turn before the count is compared. Enabling and
 * disabling return whether the line was enabled before, which the tests use to see its state.
 */
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"

#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

class InterruptControllerTest : public KernelTest {
 protected:
  static constexpr MVK_interrupt_id kLine = MVK_peripheral_interrupt(40);
  static inline int calls = 0;

  static void attach(MVK_interrupt_handler handler) {
    // The handler comes first: a line enabled without one is switched off by its first interrupt.
    MVK_interrupt_set_handler(kLine, handler, nullptr);
    MVK_interrupt_enable(kLine);
  }
  static void count(void*) { ++calls; }
  static void raise() {
    host().chip.interrupts.raise(kLine);
    MVK_thread_sleep(10);
  }
};

TEST_F(InterruptControllerTest, AHandlerDecidesWhetherItsLineStaysEnabled) {
  run([] {
    attach(count);
    raise();
    raise();
    EXPECT_EQ(calls, 2);

    attach([](void*) {
      ++calls;
      EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_CURRENT), kLine);
      // The first call finds the line enabled, the second doesn't. With the line off, the second
      // raise below waits until the line is enabled again, which brings the fourth call.
      EXPECT_TRUE(MVK_interrupt_disable(kLine));
      EXPECT_FALSE(MVK_interrupt_disable(kLine));
    });
    raise();
    raise();
    EXPECT_EQ(calls, 3);
    EXPECT_FALSE(MVK_interrupt_enable(kLine));
    MVK_thread_sleep(10);
    EXPECT_EQ(calls, 4);
  });
}

TEST_F(InterruptControllerTest, ALineWithoutHandlerIsTakenOnce) {
  run([] {
    MVK_interrupt_enable(kLine);
    raise();
    // False means that the interrupt without a handler left the line off. That interrupt is used
    // up, so the handler attached next isn't called for it.
    EXPECT_FALSE(MVK_interrupt_enable(kLine));
    attach(count);
    MVK_thread_sleep(10);
    EXPECT_EQ(calls, 0);
  });
}

TEST_F(InterruptControllerTest, SoftwareRaisesOnlyLinesMadeForIt) {
  run([] {
    attach(count);
    EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_TRIGGER, kLine), MVK_ST_NOT_SUPPORTED);
    EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_SET_OPTIONS, kLine, MVK_ICU_SOFTWARE_TRIGGERED), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_TRIGGER, kLine), MVK_ST_OK);
    MVK_thread_sleep(10);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_TRIGGER, MVK_local_interrupt(0)), MVK_ST_BAD_ARGUMENT);
    EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_SET_OPTIONS, kLine, 1), MVK_ST_NOT_SUPPORTED);
  });
}

TEST_F(InterruptControllerTest, AnotherSourceOfTheSameNumberLeavesATriggeredLineAlone) {
  run([] {
    constexpr MVK_interrupt_id kPeripheral = MVK_peripheral_interrupt(11), kLocal = MVK_local_interrupt(11);
    for (const MVK_interrupt_id id : {kPeripheral, kLocal}) {
      MVK_dev_call(&_mvk_icu, MVK_ICU_SET_OPTIONS, id, MVK_ICU_SOFTWARE_TRIGGERED);
      MVK_interrupt_set_handler(id, count, nullptr);
    }
    EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_TRIGGER, kPeripheral), MVK_ST_OK);
    host().chip.interrupts.raise(kLocal);
    MVK_thread_sleep(10);
    // The one call belongs to the local source, as the peripheral line isn't enabled yet. Its
    // trigger has to last until it is.
    EXPECT_EQ(calls, 1);
    MVK_interrupt_enable(kPeripheral);
    MVK_thread_sleep(10);
    EXPECT_EQ(calls, 2);
  });
}

TEST_F(InterruptControllerTest, RefusesSourcesThatDoNotExist) {
  run([] {
    for (const MVK_interrupt_id id : {0x10080u, 0x4000cu, 0x70010u, 0x20000u, 0u}) {
      EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_ENABLE, id, 1), MVK_ST_BAD_ARGUMENT) << id;
      EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_SET_HANDLER, id, count, nullptr), MVK_ST_BAD_ARGUMENT) << id;
      EXPECT_EQ(MVK_dev_call(&_mvk_icu, MVK_ICU_SET_OPTIONS, id, 0), MVK_ST_BAD_ARGUMENT) << id;
    }
  });
}

TEST_F(InterruptControllerTest, MasksEverythingInDeepSleepOnly) {
  run([] {
    for (const std::uint32_t state : {9, 8}) {
      attach(count);
      calls = 0;
      MVK_dev_control(&_mvk_icu, MVK_DEV_SUSPEND, state);
      host().chip.interrupts.raise(kLine);
      // Waits without sleeping, since state 8 masks the interrupt that ends a sleep as well. State
      // 9 lets the line through now, state 8 only at the resume.
      MVK_delay_us(10);
      EXPECT_EQ(calls, state == 9) << state;
      MVK_dev_control(&_mvk_icu, MVK_DEV_RESUME, state);
      MVK_thread_sleep(10);  // the timer's interrupt is back, too
      EXPECT_EQ(calls, 1) << state;
    }
  });
}

TEST_F(InterruptControllerTest, AFastInterruptStopsTheProcessor) {
  runToHalt(MVK_HALT_CRASHLOG, [] { MVK_dev_call(&_mvk_icu, MVK_ICU_DISPATCH, 1); });
}

}  // namespace
