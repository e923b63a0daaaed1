#include "sensfirm/Vnx/runloop/RunLoop.h"

#include "sensfirm/Vnx/runloop/FunctionRunLoopEventSource.h"
#include "sensfirm/kernel/MVK_power_handlers.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

class RunLoopTest : public HubTest {};

TEST_F(RunLoopTest, EachThreadKnowsItsRunLoop) {
  run([] { EXPECT_EQ(RunLoop::current(), nullptr); });
  runWithRunLoop([](RunLoop& main) {
    EXPECT_EQ(RunLoop::current(), &main);
    static RunLoop* seen;
    FunctionRunLoopEventSource source;
    source.init([](void*, FunctionRunLoopEventSource*) { seen = RunLoop::current(); }, nullptr);
    RunLoop* other = RunLoop::create("other", nullptr, 1024, 20);
    other->addEventSource(&source);
    source.signal();
    EXPECT_EQ(seen, other);
  });
}

TEST_F(RunLoopTest, ASourceBelongsToOneRunLoop) {
  runToPanic("[RunLoop:78] assert: ", [] {
    RunLoopEventSource source;
    source.init([](void*) { return false; }, nullptr);
    for (const char* name : {"one", "two"}) RunLoop::create(name, nullptr, 1024, 20)->addEventSource(&source);
  });
}

// Keeps a watched run loop, which is less urgent than the calling thread, from its turn.
void block(std::uint64_t us) {
  RunLoop::create("loop", nullptr, 1024, 5)->addPulseMonitor();
  MVK_delay_us(us);
}

TEST_F(RunLoopTest, AWatchedRunLoopMustTurn) {
  run([] {
    block(90'000);
    MVK_thread_sleep(1'000'000);
  });
  runToPanic("No pulse on ", [] { block(110'000); });
}

TEST_F(RunLoopTest, ThePulseMonitorCanBePaused) {
  run([] {
    RunLoop::pausePulseMonitor();
    block(500'000);
    RunLoop::resumePulseMonitor();
    MVK_thread_sleep(1'000'000);
  });
  runToPanic("No pulse on ", [] {
    RunLoop::pausePulseMonitor();
    RunLoop::resumePulseMonitor();
    block(110'000);
  });
}

TEST_F(RunLoopTest, ThePulseMonitorWaitsForAProcessorWithoutPower) {
  const auto sleep = [] {
    _mvk_power_tell(&_mvk_system_handlers, MVK_POWER_ON, MVK_POWER_RETENTION_8);
    MVK_delay_us(500'000);
    _mvk_power_tell(&_mvk_system_handlers, MVK_POWER_RETENTION_8, MVK_POWER_ON);
  };
  run([=] {
    block(90'000);
    sleep();
    MVK_delay_us(90'000);
    MVK_thread_sleep(1'000'000);
  });
  runToPanic("No pulse on ", [=] {
    block(90'000);
    sleep();
    MVK_delay_us(110'000);
  });
}

}  // namespace
