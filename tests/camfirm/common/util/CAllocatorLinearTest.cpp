#include "camfirm/common/util/CAllocatorLinear.h"

#include <gtest/gtest.h>

#include "camfirm/filters/ozul/COzulClient.h"
#include "tests/camfirm/common/util/SharedMemory.h"

namespace {

constexpr std::uint64_t kUntouched = 77;

struct Client : COzulClient {
  Client() { instance = this; }
  ~Client() {
    instance = nullptr;
    inited = false;
  }
  void* GetIpcSharedBuffer(std::uint64_t size, std::uint32_t* handle) override {
    *handle = 5;
    lent = size;
    return memory;
  }
  std::uint32_t ReturnIpcSharedBuffer(void* buffer, std::uint32_t handle) override {
    if (buffer == memory && handle == 5) lent = 0;
    return 0;
  }
  std::uint64_t lent = 0;
  char memory[256];
};

TEST(CAllocatorLinearTest, ServesAllRequestsFromOneBlock) {
  {
    CAllocatorLinear allocator(0, ALLOCATOR_SHARED_MEMORY);
    std::uint64_t a, b, c;
    allocator.request(&a, 10, 64);
    allocator.request(&b, 100, 64);
    allocator.request(&c, 1, 64);
    EXPECT_EQ(allocator.size(), 256u);
    EXPECT_EQ(allocator.allocate(), 1);
    ASSERT_EQ(SharedMemory::blocks.size(), 1u);
    const auto& [address, block] = *SharedMemory::blocks.begin();
    EXPECT_EQ(block.bytes.size(), 256u);
    EXPECT_EQ(block.tag, 0x414C4F43u);
    EXPECT_EQ(a, reinterpret_cast<std::uint64_t>(address));
    EXPECT_EQ(b, a + 64);
    EXPECT_EQ(c, a + 192);
  }
  EXPECT_TRUE(SharedMemory::blocks.empty());
}

TEST(CAllocatorLinearTest, WritesNoAddressWithoutABlock) {
  CAllocatorLinear allocator(0, ALLOCATOR_SHARED_MEMORY);
  std::uint64_t address = kUntouched;
  allocator.request(&address, 10, 1);
  SharedMemory::refuses = true;
  EXPECT_EQ(allocator.allocate(), 0);
  SharedMemory::refuses = false;
  EXPECT_EQ(address, kUntouched);
}

TEST(CAllocatorLinearTest, TakesMemoryOfTheCoprocessorOnceItsClientIsReady) {
  Client client;
  CAllocatorLinear allocator(0, ALLOCATOR_NEURAL_ENGINE);
  std::uint64_t address = kUntouched;
  allocator.request(&address, 200, 8);
  EXPECT_EQ(allocator.allocate(), 0);
  EXPECT_EQ(address, kUntouched);
  COzulClient::inited = true;
  EXPECT_EQ(allocator.allocate(), 1);
  EXPECT_EQ(address, reinterpret_cast<std::uint64_t>(client.memory));
  EXPECT_EQ(client.lent, 200u);
  EXPECT_EQ(allocator.handle(), 5u);
  allocator.deallocate();
  EXPECT_EQ(client.lent, 0u);
  EXPECT_EQ(allocator.size(), 0u);
}

TEST(CAllocatorLinearTest, RefusesMoreThanAThousandRequests) {
  CAllocatorLinear allocator(0, ALLOCATOR_SHARED_MEMORY);
  std::uint64_t address;
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(allocator.request(&address, 1, 1), 1);
  EXPECT_EQ(allocator.request(&address, 1, 1), 0);
  EXPECT_EQ(allocator.size(), 1000u);
}

}  // namespace
