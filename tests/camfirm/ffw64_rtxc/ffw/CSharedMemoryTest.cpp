#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "tests/camfirm/BootedTest.h"

namespace {

constexpr std::uint32_t kMisc = SharedMemoryTag("MISC");

TEST(SharedMemoryTagTest, IsPackedWhereItCanBe) {
  const struct {
    const char* tag;
    std::uint32_t mode;
    int result;
    std::uint32_t word;
  } cases[] = {{"VRAW", 1, 0, 0x801b4837},  {"MISC", 1, 0, 0x8016a663}, {"misc", 14, 0, 0x80e6a663},
               {"", 2, 0, 0x80200000},      {"MI0C", 1, 0, 0x8016a403}, {"MIS1", 1, ~0, 0x4d495331},
               {"MISC", 15, ~0, 0x4d495343}};
  for (const auto& [tag, mode, result, expected] : cases) {
    std::uint32_t word = 0;
    EXPECT_EQ(CSharedMemory::Encode5bPacking(SharedMemoryTag(tag), &word, static_cast<eCacheMode>(mode)), result);
    EXPECT_EQ(word, expected) << tag;
  }
}

class CSharedMemoryTest : public BootedTest {
 protected:
  CSharedMemoryTest() { boot(); }

  static void* allocate(std::uint64_t size, eCacheMode mode = CACHE_MODE_LEGACY, std::uint32_t* word = nullptr) {
    return CSharedMemory::Malloc(size, kMisc, nullptr, word, mode, "", 0);
  }
  camhost::HostChannel& channel() { return *host.channels.find("SHAREDMALLOC"); }
  void expectRequest(std::uint64_t address, std::uint32_t first, std::uint32_t second) {
    const camhost::RingMessage& message = channel().arrivals.back().message;
    EXPECT_EQ(message.address, address);
    EXPECT_EQ(message.first, first);
    EXPECT_EQ(message.second, second);
  }
};

TEST_F(CSharedMemoryTest, AsksTheHostForWholePages) {
  void* memory = nullptr;
  firmware([&] { memory = allocate(5000); });
  expectRequest(0, 16384, 0x4d495343);
  ASSERT_NE(memory, nullptr);
  firmware([&] { CSharedMemory::Free(memory); });
  expectRequest(reinterpret_cast<std::uintptr_t>(memory), 0, 0);

  firmware([&] { memory = allocate(16384, CACHE_MODE_PACKED); });
  expectRequest(0, 16384, 0x8016a663);
  firmware([&] { CSharedMemory::FreeSynchronous(memory); });
  firmware([&] { EXPECT_EQ(allocate(0), nullptr); });
}

TEST_F(CSharedMemoryTest, TakesWhatTheHostAnswers) {
  std::uint32_t word = 0;
  void* memory = nullptr;
  const auto answer = [&](const char* reply) {
    begin([&] { memory = allocate(100, CACHE_MODE_LEGACY, &word); });
    script(std::string("reply SHAREDMALLOC never\nrun 3ms\nreply SHAREDMALLOC 0\nreturn SHAREDMALLOC ") + reply);
    end();
    return reinterpret_cast<std::uintptr_t>(memory);
  };
  EXPECT_EQ(answer("0 16384 5"), 0u);
  EXPECT_EQ(word, 0u);
  EXPECT_EQ(answer("0x2000000 16384 6"), 0x200'0000u);
  EXPECT_EQ(word, 6u);
  EXPECT_EQ(answer("0x200000 16384 7"), 0u);    // the firmware's own memory
  EXPECT_EQ(answer("0x9ffffff0 16384 8"), 0u);  // reaches past the window
  EXPECT_EQ(word, 6u);
}

TEST_F(CSharedMemoryTest, MapsWhatTheHostHoldsAlready) {
  unsigned long size = 0;
  void* memory = nullptr;
  begin([&] { memory = CSharedMemory::Remap(77, &size, nullptr, "", 0); });
  script("reply SHAREDMALLOC never\nrun 3ms\nreply SHAREDMALLOC 0\nreturn SHAREDMALLOC 0x2000000 100 0\n");
  end();
  expectRequest(0, 0, 77);
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(memory), 0x200'0000u);
  EXPECT_EQ(size, 100u);
}

void allocateAndEnd() {
  *static_cast<void**>(KS_inqtask_arg(0)) =
      CSharedMemory::Malloc(64, kMisc, nullptr, nullptr, CACHE_MODE_LEGACY, "", 0);
  CTaskPool::instance->Terminate(0);
}

TEST_F(CSharedMemoryTest, ServesOneTaskAfterTheOther) {
  void* memory[2] = {};
  script("reply SHAREDMALLOC 5ms\n");
  firmware([&] {
    for (void*& place : memory) CTaskPool::instance->Spawn("Allocates", 50, 1024, allocateAndEnd, &place, false);
  });
  EXPECT_EQ(channel().unanswered.size(), 1u);
  script("run 20ms\n");
  EXPECT_NE(memory[0], nullptr);
  EXPECT_NE(memory[1], nullptr);
  EXPECT_NE(memory[0], memory[1]);
}

}  // namespace
