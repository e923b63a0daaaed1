#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"

#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

std::vector<std::uint64_t> calls;  // times in milliseconds

class TimerRunLoopEventSourceTest : public HubTest {
 protected:
  template <typename Source>
  static void prepare(RunLoop* loop, Source* source) {
    source->init(
        [](void*) {
          calls.push_back(microseconds() / 1000);
          return false;
        },
        nullptr);
    loop->addEventSource(source);
  }

  static RunLoop* createLoop(std::uint32_t priority) { return RunLoop::create("loop", nullptr, 1024, priority); }
};

TEST_F(TimerRunLoopEventSourceTest, RunsItsActionOnTheRunLoop) {
  run([] {
    TimerRunLoopEventSource source;
    prepare(createLoop(20), &source);
    const std::uint64_t begin = microseconds() / 1000;
    source.interval = 10'000;
    source.arm();
    MVK_thread_sleep(5'000);
    source.arm();  // restarts the time
    MVK_thread_sleep(50'000);
    source.periodic = true;
    source.arm();
    MVK_thread_sleep(25'000);
    source.disarm();
    MVK_thread_sleep(50'000);
    source.start(3'000, 0);
    MVK_thread_sleep(50'000);
    EXPECT_EQ(calls, (std::vector<std::uint64_t>{begin + 15, begin + 65, begin + 75, begin + 133}));
  });
}

TEST_F(TimerRunLoopEventSourceTest, CancelForgetsAnExpiryThatWasNotServedYet) {
  run([] {
    TimerRunLoopEventSource cancelled, disarmed;
    RunLoop* loop = createLoop(5);  // less urgent than this thread
    prepare(loop, &cancelled);
    prepare(loop, &disarmed);
    for (TimerRunLoopEventSource* source : {&cancelled, &disarmed}) source->start(1'000, 0);
    MVK_delay_us(2'000);
    cancelled.cancel();
    disarmed.disarm();
    MVK_thread_sleep(10'000);
    EXPECT_EQ(calls.size(), 0u);
    cancelled.enable();
    disarmed.enable();
    MVK_thread_sleep(10'000);
    EXPECT_EQ(calls.size(), 1u);
  });
}

TEST_F(TimerRunLoopEventSourceTest, ADelayedSourceMayRunAtOnce) {
  run([] {
    DelayedRunLoopEventSource source;
    prepare(createLoop(20), &source);
    source.arm();
    EXPECT_EQ(calls.size(), 1u);
    source.interval = 1'000;
    source.arm();
    EXPECT_EQ(calls.size(), 1u);
    MVK_thread_sleep(2'000);
    EXPECT_EQ(calls.size(), 2u);

    source.arm();
    source.interval = 0;
    source.arm();  // replaces the delay
    MVK_thread_sleep(2'000);
    EXPECT_EQ(calls.size(), 3u);
  });
}

}  // namespace
