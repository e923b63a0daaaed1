/*
 * Checks the setup in which log, crash log and counters live in memory the firmware provides
 * itself, and the host is merely told where. The fixture puts such memory into the three
 * configurations before the devices open, and turns any request for host memory into a test
 * failure. The first lines check at compile time how a buffer's address and size are packed into
 * one word.
 */
#include "sensfirm/kernel/MVK_shared_buffer.h"

#include "sensfirm/kernel/MVK_crashlog_parts.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_quarnreport_parts.h"
#include "sensfirm/kernel/MVK_syslog.h"
#include "sensfirm/kernel/MVK_syslog_device.h"
#include "tests/sensfirm/ConnectedTest.h"

namespace {

// The 0x4000 bytes are 4 pages of 4096, which appear from bit 44 on.
static_assert(MVK_buffer_word(0, 0x4000) == 0x10400000000000);
// Sizes are rounded up: 0xff001 comes back as 0x100000.
static_assert(MVK_buffer_word_size(MVK_buffer_word(0, 0xff001)) == 0x100000);
// The address is extended from bit 43, so an address in the upper half of the address space
// survives the packing.
static_assert(MVK_buffer_word_address(0x80000001000) == 0xfffff80000001000);

// The firmware shares its own memory instead of the host's.
class LocalBufferTest : public ConnectedTest {
 protected:
  static MVK_shared_buffer_source ownMemory(std::size_t size) {
    constexpr std::size_t kPage = 4096;
    const std::uint64_t address = host().memory.allocate(size, kPage);
    // Maps the pages at the same number on both sides, so that the address the host knows also
    // works as a pointer here. Sizes must be multiples of 4096, as the division drops a remainder.
    EXPECT_EQ(MVK_mmu_map_pages(address / kPage, address / kPage, size / kPage, MVK_PAGE_DATA), MVK_ST_OK);
    return {true, reinterpret_cast<void*>(address), size};
  }

  void openDevices() override {
    _mvk_syslog.config.memory = ownMemory(0x1000);
    _mvk_crashlog_configuration.memory = ownMemory(0x2000);
    _mvk_quarnreport_memory = ownMemory(0x4000);
    ConnectedTest::openDevices();
    host().log.onRequest = host().crashLog.onRequest =
        host().counters.onRequest = [](std::uint64_t) { ADD_FAILURE() << "the host was asked for memory"; };
  }
};

TEST_F(LocalBufferTest, TheHostReadsTheFirmwaresMemory) {
  run([] {
    MVK_syslog(5, "file", 1, "early");
    connect();
    MVK_syslog(5, "file", 1, "late");
    host().crashLog.snapshot();
    MVK_syslog_control(MVK_SYSLOG_DRAIN, 0);
    ASSERT_EQ(host().log.entries.size(), 2u);
    EXPECT_EQ(host().log.entries[0].text, "early");
    EXPECT_EQ(host().log.entries[1].text, "late");
    EXPECT_EQ(host().log.buffer.address, reinterpret_cast<std::uintptr_t>(_mvk_syslog.config.memory.memory));
    ASSERT_EQ(host().crashLog.records.size(), 1u);
    EXPECT_EQ(host().crashLog.records[0].message(), "Message Log");
    EXPECT_EQ(host().counters.find("MVHPALL").channels.size(), 1u);

    restartSystem();
    // The group is there once again after the restart, not twice, although its memory is the
    // firmware's own.
    EXPECT_EQ(host().counters.find("MVHPALL").channels.size(), 1u);
  });
}

}  // namespace
