/*
 * Checks when host memory is mapped, using the image's start-up code as a gauge: its pages are
 * mapped while the window is open and gone when it is closed. retain() and release() count users
 * of the window, setReleased() switches a separate long-term hold, and HostMemoryObserver drives
 * both from the host's power state.
 */
#include "sensfirm/Vnx/board/DRAMAccess.h"

#include "sensfirm/Vnx/board/HostMemoryObserver.h"
#include "sensfirm/kernel/MVK_image.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_power_handlers.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"
#include "tests/sensfirm/Vnx/HubTest.h"

// An image with start-up code.
namespace {
constexpr std::uint64_t kPage = 4096;
// The end is exclusive, so this covers exactly three pages.
constexpr MVK_image_part kCode{0x7000'0000, 0x7000'0000 + 3 * kPage};
}  // namespace
const mvk_image_header _mvk_image_header{};
MVK_image_part MVK_image_text() { return {}; }
MVK_image_part MVK_image_data() { return {}; }
MVK_image_part MVK_image_init() { return kCode; }

namespace {

class DRAMAccessTest : public HubTest {
 protected:
  static int mappedPages() {
    int mapped = 0;
    for (std::uint64_t page = kCode.start / kPage; page < kCode.end / kPage; ++page) {
      std::uint64_t physical;
      // Compares the low 16 bits without shareability, so a page counts only if it is mapped as
      // code, not merely mapped.
      mapped += (MVK_mmu_query(page, &physical) & 0xffff & ~MVK_PAGE_SHAREABILITY) == MVK_PAGE_CODE;
    }
    return mapped;
  }
};

TEST_F(DRAMAccessTest, TheLastUserClosesTheWindow) {
  // The users go 1, 2, 1, 0, 1, 0, and the last release would take them below zero, which panics.
  runToPanic("unbalanced refcount", [] {
    DRAMAccess::retain();
    DRAMAccess::retain();
    EXPECT_EQ(mappedPages(), 3);
    DRAMAccess::release();
    EXPECT_EQ(mappedPages(), 3);
    DRAMAccess::release();
    EXPECT_EQ(mappedPages(), 0);
    DRAMAccess::retain();
    EXPECT_EQ(mappedPages(), 3);
    DRAMAccess::release();
    DRAMAccess::release();
  });
}

TEST_F(DRAMAccessTest, TheLongTermHoldHasNoWatchdog) {
  runToPanic("[DRAMAccess:92]", [] {
    MVK_dev_control(&_mvk_force_dram, MVK_DEV_INIT);
    // The hold has to be taken before it can be released; releasing it a second time, after the
    // loop, panics.
    for (const bool released : {false, true}) {
      DRAMAccess::setReleased(released);
      EXPECT_EQ(_mvk_force_dram.watchdog_on, released);
      EXPECT_EQ(DRAMAccess::isHeld(), !released);
    }
    DRAMAccess::setReleased(true);
  });
}

TEST_F(DRAMAccessTest, TheWindowIsOpenWhileTheHostIsAwake) {
  run([] {
    MVK_dev_control(&_mvk_force_dram, MVK_DEV_INIT);
    HostMemoryObserver::start();
    EXPECT_EQ(mappedPages(), 3);
    std::uint32_t before = MVK_POWER_ON;
    // ON comes twice in a row on purpose: if the second one counted as another user, the final OFF
    // would leave the three pages mapped.
    for (const std::uint32_t state : {MVK_POWER_IDLE, MVK_POWER_OFF, MVK_POWER_ON, MVK_POWER_ON, MVK_POWER_OFF}) {
      _mvk_power_tell(&_mvk_host_handlers, before, state);
      EXPECT_EQ(mappedPages(), state == MVK_POWER_ON ? 3 : 0);
      EXPECT_EQ(DRAMAccess::isHeld(), state == MVK_POWER_ON);
      before = state;
    }
  });
}

}  // namespace
