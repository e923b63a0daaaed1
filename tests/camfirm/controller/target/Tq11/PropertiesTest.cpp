/*
 * Writes controller properties and reads them back inside the controller's task, to show that a
 * write may succeed although the value read differs or isn't delivered.
 */
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"
#include "tests/camfirm/controller/target/CameraControllerTest.h"

namespace {

TEST_F(CameraControllerTest, PropertiesReadBackAsTheirOwnersKeepThem) {
  constexpr std::uint32_t kUntouched = 77;
  struct Case {
    std::uint32_t id, written, read;
  };
  inTask([this] {
    // The owner may normalise what it stores: 5 reads back as 1, and 0x12345 saturates to 0xffff.
    // For the last three rows both calls return 0 while the output stays at 77, so success alone
    // doesn't prove that a value was delivered.
    for (const Case& row : {Case{0x8, 5, 1},
                            {0xc03, 0x12345, 0xffff},
                            {QUORLITH_PROPERTY_STORED_FLAG, 1, 1},
                            {QUORLITH_PROPERTY_SYNC_ENABLE, 0, kUntouched},
                            {0x1289, 1, kUntouched},
                            {0x10008, 0, kUntouched}}) {
      std::uint32_t value = kUntouched;
      EXPECT_EQ(controller->PropertyWrite(0, row.id, row.written), 0) << std::hex << row.id;
      EXPECT_EQ(controller->PropertyRead(0, row.id, &value), 0) << std::hex << row.id;
      EXPECT_EQ(value, row.read) << std::hex << row.id;
    }
  });
}

TEST_F(CameraControllerTest, AForcedFlowTypeShowsOnlyOnceItIsInEffect) {
  inTask([this] {
    std::uint32_t type = 0;
    controller->PropertyWrite(0, 0x1, 3);
    controller->PropertyRead(0, 0x1, &type);
    EXPECT_EQ(type, 1u);
    // The written 3 reads as 1 until this call puts it into effect.
    controller->DetermineFlowType(channel(0));
    controller->PropertyRead(0, 0x1, &type);
    EXPECT_EQ(type, 3u);
    EXPECT_EQ(controller->PropertyWrite(4, 0x505, 400000), kFailed);
  });
}

}  // namespace
