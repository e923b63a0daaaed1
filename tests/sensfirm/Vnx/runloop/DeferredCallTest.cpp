#include "sensfirm/Vnx/board/DRAMAccess.h"
#include "sensfirm/Vnx/runloop/DRAMRunLoopEventSource.h"
#include "sensfirm/Vnx/runloop/Vnx_deferred.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/Vnx/HubTest.h"

[[gnu::weak]] MVK_device* MVK_force_wakeup_dram;

namespace {

constexpr std::uint64_t kWakeUs = 1'000;

int asserted = 0;
int retained = 0;

// The host's memory is awake a while after it was asked for.
MVK_status control(MVK_device*, std::uint32_t function, MVK_argument argument, MVK_argument) {
  if (function == MVK_FORCE_RELEASE) return --asserted, MVK_ST_OK;
  EXPECT_EQ(function, MVK_FORCE_ASSERT_ASYNC);
  ++asserted;
  auto* request = argument.as<MVK_force_wakeup_request*>();
  request->timer.callback = request->callback;
  request->timer.context = request->context;
  MVK_timer_start(&request->timer, kWakeUs);
  return MVK_ST_OK;
}

std::string called;

void note(void* name) {
  EXPECT_EQ(asserted, 1);
  EXPECT_EQ(retained, 1);
  called += static_cast<const char*>(name);
}

void call(const char* name, bool releaseAfter = true) {
  Vnx_deferred_call(note, const_cast<char*>(name), releaseAfter);
}

class DeferredCallTest : public HubTest {
 protected:
  static void prepare() {
    static const MVK_method methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control)};
    static MVK_device device{.methods = methods, .window = 0, .window_size = 0, .flags = 0};
    MVK_force_wakeup_dram = &device;
    Vnx_deferred_init(RunLoop::create("main", nullptr, 1024, 20));
  }
  static void expectReleased() {
    EXPECT_EQ(asserted, 0);
    EXPECT_EQ(retained, 0);
    EXPECT_EQ(awakeHolds, 0);
  }
};

TEST_F(DeferredCallTest, RunsOnceMemoryIsAwake) {
  run([] {
    prepare();
    call("a");
    call("dropped");
    EXPECT_EQ(awakeHolds, 1);
    EXPECT_EQ(called, "");
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(called, "a");
    expectReleased();
    call("b");
    MVK_thread_sleep(1'000'000);
    EXPECT_EQ(called, "ab");
    EXPECT_EQ(DRAMRunLoopEventSource::timeouts, 0u);
  });
}

TEST_F(DeferredCallTest, MemoryMayBeHeldUntilCancelled) {
  run([] {
    prepare();
    call("a", false);
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(retained, 1);
    call("b");
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(called, "a");
    Vnx_deferred_cancel();
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(called, "ab");
    expectReleased();
  });
}

TEST_F(DeferredCallTest, ACancelledCallDoesNotBlockTheNext) {
  run([] {
    prepare();
    call("a");
    Vnx_deferred_cancel();
    expectReleased();
    call("b");
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(called, "b");
    Vnx_deferred_call([](void*) { Vnx_deferred_cancel(); }, nullptr, false);
    MVK_thread_sleep(2 * kWakeUs);
    expectReleased();
  });
}

}  // namespace

[[gnu::weak]] void DRAMAccess::retain() { ++retained; }
[[gnu::weak]] void DRAMAccess::release() { --retained; }
