/*
 * Runs the whole kernel start as boot code, then checks the registers it changed and that a thread
 * declared in a linker section exists exactly once; a separate case checks that a tunable of size
 * 16 panics.
 */
#include "sensfirm/kernel/MVK_system_init.h"

#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_tunables.h"
#include "standins/senshost/Loader.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

constexpr char kStaticThread[] = "static";
// Nothing refers to this object by name, so gnu::used keeps it in the binary and the section name
// is what leads the kernel to it.
[[gnu::used, gnu::section("_mvk_threads")]] const mvk_static_thread static_thread{
    kStaticThread, [](void*) { MVK_thread_control(nullptr, MVK_THREAD_STATE, MVK_THRSTATE_SUSPENDED); },
    nullptr,       nullptr,
    1024,          20};

class SystemInitTest : public KernelTest {
 protected:
  void openDevices() override {}
};

TEST_F(SystemInitTest, SetsRegistersAndStartsThreads) {
  asBootCode([] {
    const senshost::Loader loader(_mvk_patchbay);
    machine().bus.write(0x2'4A80'0208, 4, 0x1234'5678);
    machine().bus.write(0x2'4A80'0114, 4, 0x0fff'ffff);
    MVK_system_init();
    // The top byte 0x12 and the low byte 0x78 survive, while the middle goes from 0x3456 to
    // 0x1d8f.
    EXPECT_EQ(machine().bus.read(0x2'4A80'0208, 4), 0x121d'8f78u);
    EXPECT_EQ(machine().bus.read(0x2'4A80'0114, 4), 0x0fff'ffffu);
    EXPECT_EQ(machine().bus.read(0x2'4A80'0110, 4), 0x0100'0030u);
    EXPECT_EQ(machine().bus.read(0x2'4A05'1C20, 8), 0x4'0000'0000'0000u);

    std::uint32_t found = 0;
    for (std::uint32_t i = 0; MVK_thread* thread = MVK_thread_lookup(i); ++i) {
      const char* name;
      MVK_thread_get_info(thread, MVK_THREAD_NAME, &name);
      // Compares addresses, not text, so the thread must carry this very string.
      found += name == kStaticThread;
    }
    EXPECT_EQ(found, 1u);
  });
}

class TunableTest : public KernelTest {};

TEST_F(TunableTest, RegistersHaveTwoSizes) {
  runToPanic("Invalid tunable size 16", [] { MVK_tunable_apply({0x2'4A80'0000, 0x1000, 0, 16, 0, 0}); });
}

}  // namespace
