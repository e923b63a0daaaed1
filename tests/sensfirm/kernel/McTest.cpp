/*
 * Tests how memory is shared between the host and the firmware through cookies. Mapping a buffer
 * reserves addresses for it, but unless it is asked to stay mapped, the firmware can reach it just
 * between the beginning and end of an access or after a cache operation. The tests look at the
 * same bytes from both sides and probe whether an address is readable. Others use up cookies,
 * address space or translation tables and check that nothing is lost, and the last one follows
 * transient memory through changes of the host's power state.
 */
#include "sensfirm/kernel/MVK_mc.h"

#include <unistd.h>

#include <cstring>
#include <vector>

#include "sensfirm/kernel/MVK_mc_transient.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

constexpr std::size_t kPage = 4096;

class McTest : public KernelTest {
 protected:
  // Host memory together with its mapping. It has no destructor, so a test releases the cookie
  // itself, and copies made by a growing vector do no harm. The size is declared first because the
  // allocation uses it.
  struct Buffer {
    explicit Buffer(std::uint32_t flags, std::size_t bytes = kPage)
        : size(bytes), physical(host().memory.allocate(size, senshost::HostMemory::kPageBytes)) {
      status = MVK_mc_map(physical, size, &address, &cookie, flags);
    }
    char* text() const { return static_cast<char*>(address); }
    // The same bytes as text(), but by the host's path, which works while the firmware's address
    // is out of reach.
    char* hostText() const { return reinterpret_cast<char*>(host().memory.at(physical, size)); }

    std::size_t size;
    std::uint32_t physical;
    void* address = nullptr;
    MVK_mc_cookie cookie = 0;
    MVK_status status;
  };

  // The processor would fault.
  static bool isOutOfReach(const void* address) {
    int ends[2];
    if (pipe(ends)) return false;
    // Given an unreadable address, write() fails with an error where a direct read would raise a
    // signal. One byte fits into an empty pipe, so the call doesn't block.
    const bool readable = write(ends[1], address, 1) == 1;
    close(ends[0]);
    close(ends[1]);
    return !readable;
  }
};

TEST_F(McTest, ABufferOfTheHostIsInReachWhileItIsUsed) {
  run([] {
    // The unary plus gives the single flags the type of 0u, since a braced list needs one type
    // throughout.
    for (const std::uint32_t flags : {0u, +MVK_MC_CACHED, MVK_MC_CACHED | MVK_MC_TRANSIENT, +MVK_MC_UNCACHED}) {
      const Buffer buffer(flags);
      ASSERT_EQ(buffer.status, MVK_ST_OK);
      EXPECT_TRUE(isOutOfReach(buffer.address));

      std::strcpy(buffer.hostText(), "question");
      EXPECT_EQ(MVK_mc_begin_access(buffer.cookie), MVK_ST_OK);
      EXPECT_STREQ(buffer.text(), "question");
      std::strcpy(buffer.text(), "answer");
      EXPECT_EQ(MVK_mc_end_access(buffer.cookie, true), MVK_ST_OK);
      EXPECT_STREQ(buffer.hostText(), "answer");

      EXPECT_TRUE(isOutOfReach(buffer.address));
      EXPECT_EQ(MVK_mc_release(buffer.cookie), MVK_ST_OK);
      // The first release ended the cookie's life, so the second is refused with a status and no
      // panic.
      EXPECT_EQ(MVK_mc_release(buffer.cookie), MVK_ST_BAD_ARGUMENT);
    }
    const Buffer mapped(MVK_MC_CACHED_MAPPED);
    EXPECT_FALSE(isOutOfReach(mapped.address));
    EXPECT_EQ(MVK_mc_release(mapped.cookie), MVK_ST_OK);
    EXPECT_TRUE(isOutOfReach(mapped.address));
  });
}

TEST_F(McTest, RefusesWhatItCannotMap) {
  run([] {
    constexpr std::uint64_t kBase = 0x4000'0000;
    struct {
      std::uint64_t physical;
      std::size_t size;
      MVK_status status;
    } const cases[] = {
        {0, kPage, MVK_ST_BAD_ALIGNMENT},
        {kBase + 1, kPage, MVK_ST_BAD_ALIGNMENT},
        {kBase, kPage + 1, MVK_ST_BAD_ALIGNMENT},
        {0xffff'ffff'ffff'f000, 2 * kPage, MVK_ST_BAD_ALIGNMENT},
        {kBase, 0, MVK_ST_NO_MEMORY},
        {kBase, 0x1000'0000, MVK_ST_NO_MEMORY},  // more than there are virtual addresses for
    };
    // The cookie is reset for each row, and a refusal must leave the invalid one in it.
    for (const auto& row : cases) {
      void* address;
      MVK_mc_cookie cookie = 0;
      EXPECT_EQ(MVK_mc_map(row.physical, row.size, &address, &cookie, 0), row.status) << row.physical;
      EXPECT_EQ(cookie, MVK_MC_INVALID_COOKIE);
    }

    // 64 buffers can exist at once. The 65th fails for want of a cookie, as 64 pages are little
    // beside the room for addresses. It is dropped before the others are released.
    std::vector<Buffer> buffers;
    while (buffers.empty() || buffers.back().status == MVK_ST_OK) buffers.emplace_back(0u);
    EXPECT_EQ(buffers.size(), 65u);
    EXPECT_EQ(buffers.back().status, MVK_ST_NO_MEMORY);
    buffers.pop_back();
    for (const Buffer& buffer : buffers) MVK_mc_release(buffer.cookie);
    EXPECT_TRUE(MVK_vm_alloc_pages(MVK_VM_HOST_BUFFERS, 0x0900'0000 / kPage, 0)) << "all room is free again";
  });
}

TEST_F(McTest, RefusesABufferThatTakesTooManyTranslationTables) {
  run([] {
    // Mapped while the kernel's own pool is still in use, so the table for the first addresses
    // already exists.
    const Buffer first(MVK_MC_CACHED);
    alignas(kPage) static MVK_mmu_table tables[2];
    // From here on just two new tables can be had.
    MVK_mmu_set_pool(tables, std::size(tables), 0);
    void* address;
    MVK_mc_cookie cookie;
    // A table covers 2 MB. 6 MB that start behind the first buffer reach into three more tables,
    // one too many, while the 4 MB below need exactly two. The physical address is offset
    // differently within 2 MB than the virtual one, so blocks can't replace tables.
    EXPECT_EQ(MVK_mc_map(0x4000'8000, 0x60'0000, &address, &cookie, 0), MVK_ST_NO_MEMORY);
    const Buffer second(MVK_MC_CACHED);
    EXPECT_EQ(second.text(), first.text() + kPage) << "no room is lost";
    EXPECT_EQ(MVK_mc_map(0x4000'8000, 0x40'0000, &address, &cookie, 0), MVK_ST_OK);
    EXPECT_EQ(MVK_mc_map(0x4000'8000, 0x40'0000, &address, &cookie, 0), MVK_ST_NO_MEMORY) << "the one before has them";
  });
}

TEST_F(McTest, PartsOfABuffer) {
  run([] {
    const Buffer buffer(MVK_MC_CACHED);
    EXPECT_EQ(MVK_mc_flush(buffer.cookie, 0, 64), MVK_ST_NOT_READY);
    EXPECT_EQ(MVK_mc_invalidate(buffer.cookie, 4, 64), MVK_ST_BAD_ARGUMENT);
    EXPECT_TRUE(isOutOfReach(buffer.address));
    // Brings the buffer into reach without an access having begun, which is why the flush that was
    // refused before now succeeds.
    EXPECT_EQ(MVK_mc_invalidate(buffer.cookie, 0, 64), MVK_ST_OK);
    EXPECT_FALSE(isOutOfReach(buffer.address));
    EXPECT_EQ(MVK_mc_flush(buffer.cookie, kPage - 64, 64), MVK_ST_OK);

    const Buffer uncached(MVK_MC_UNCACHED);
    EXPECT_EQ(MVK_mc_invalidate(uncached.cookie, 0, 64), MVK_ST_NOT_SUPPORTED);
  });
  runToPanic("ASSERTION FAILED: mc:222\n\t(base + size) <=", [] {
    const Buffer buffer(MVK_MC_CACHED);
    // 64 + 4096 is 64 bytes past the end.
    MVK_mc_invalidate(buffer.cookie, 64, kPage);
  });
  runToPanic("ASSERTION FAILED: mc:90", [] { MVK_mc_begin_access(MVK_MC_INVALID_COOKIE); });
}

TEST_F(McTest, TheFirmwaresOwnMemoryCanBeShared) {
  run([] {
    const std::uint64_t page = host().memory.allocate(2 * kPage, kPage) / kPage;
    // Mapped at its own physical address, so that one pointer serves both the firmware and the
    // host.
    ASSERT_EQ(MVK_mmu_map_pages(page, page, 2, MVK_PAGE_DATA), MVK_ST_OK);
    auto* own = reinterpret_cast<char*>(page * kPage);
    std::strcpy(own, "log");
    MVK_mc_cookie cookie;
    EXPECT_EQ(MVK_mc_create(own + 8, kPage, &cookie, MVK_MC_CACHED), MVK_ST_BAD_ALIGNMENT);
    ASSERT_EQ(MVK_mc_create(own, kPage, &cookie, MVK_MC_CACHED), MVK_ST_OK);
    EXPECT_EQ(MVK_mc_begin_access(cookie), MVK_ST_OK);
    EXPECT_EQ(MVK_mc_end_access(cookie, false), MVK_ST_OK);
    // Cached sharing takes the page away from the firmware between accesses. This is why it asks
    // for whole pages: neighbours on the same page would vanish too.
    EXPECT_TRUE(isOutOfReach(own));
    EXPECT_FALSE(isOutOfReach(own + kPage));
    EXPECT_EQ(MVK_mc_release(cookie), MVK_ST_OK);
    EXPECT_STREQ(own, "log");

    char anywhere[100];
    // Without the flag the page stays mapped, so any address and length will do.
    ASSERT_EQ(MVK_mc_create(anywhere, sizeof anywhere, &cookie, 0), MVK_ST_OK);
    EXPECT_EQ(MVK_mc_begin_access(cookie), MVK_ST_OK);
    EXPECT_EQ(MVK_mc_end_access(cookie, true), MVK_ST_OK);
    EXPECT_EQ(MVK_mc_create(nullptr, 8, &cookie, 0), MVK_ST_BAD_ARGUMENT);
    EXPECT_EQ(MVK_mc_create(reinterpret_cast<void*>(0x7000'0000), 8, &cookie, 0), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(McTest, TransientMemoryIsOrdinaryWhileTheHostIsAwakeOrSomeoneUsesIt) {
  run([] {
    const Buffer buffer(MVK_MC_CACHED_MAPPED | MVK_MC_TRANSIENT);
    const auto isOrdinary = [&] { return MVK_vm_is_normal_memory(reinterpret_cast<std::uintptr_t>(buffer.address)); };
    // A change is reported twice, first with the old and new state and then with the new one as
    // both.
    const auto hostGoes = [](std::uint32_t from, std::uint32_t to) {
      MVK_mc_power_hook(nullptr, from, to);
      MVK_mc_power_hook(nullptr, to, to);
    };
    hostGoes(MVK_POWER_REDUCED, MVK_POWER_ON);
    EXPECT_TRUE(isOrdinary());
    hostGoes(MVK_POWER_ON, MVK_POWER_RETENTION_8);
    EXPECT_FALSE(isOrdinary());
    hostGoes(MVK_POWER_RETENTION_8, MVK_POWER_SLEEP_4);
    MVK_mc_transient_begin();
    EXPECT_TRUE(isOrdinary());
    MVK_mc_transient_end();
    EXPECT_FALSE(isOrdinary());
    // On the way up the first report must suffice, because code that runs before the second may
    // already use the memory.
    MVK_mc_power_hook(nullptr, MVK_POWER_SLEEP_4, MVK_POWER_ON);
    EXPECT_TRUE(isOrdinary()) << "before the host's handlers run";
  });
  runToPanic("Unbalanced transients", [] {
    MVK_mc_transient_end();
    MVK_mc_transient_end();
  });
}

}  // namespace
