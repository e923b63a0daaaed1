#include <gtest/gtest.h>

#include "camfirm/bases/HostMetaSections.h"

TEST(HostMetaData, FindsOnlySectionsThatLieWithinTheBuffer) {
  constexpr std::uint32_t kCapacity = 400;
  const struct {
    std::uint32_t count, offset;
    bool found;
  } cases[] = {{62, 268, true},  {62, 376, true}, {62, 380, false},        {62, 0, false}, {62, 40, false},
               {62, 270, false}, {5, 268, false}, {62, 0xfffffffc, false}, {6, 44, true},  {~0u, 268, true}};
  for (const auto& c : cases) {
    alignas(4) std::uint8_t bytes[kCapacity] = {};
    const HostMetaData record(bytes, sizeof bytes);
    record.Header()->sectionCount = c.count;
    record.Header()->offsets[kHostMetaToneCurve] = c.offset;
    const void* section = record.Get<sCIspMetaDataSharedToneCurve>();
    EXPECT_EQ(section, c.found ? bytes + c.offset : nullptr) << c.count << " " << c.offset;
  }
}

TEST(HostMetaData, ABufferWithoutRoomForTheDirectoryIsEmpty) {
  alignas(4) std::uint8_t bytes[264] = {};
  EXPECT_FALSE(HostMetaData(bytes, sizeof bytes));
  EXPECT_EQ(HostMetaDataOf(nullptr).Get<sCIspMetaDataSharedInput>(), nullptr);
}
