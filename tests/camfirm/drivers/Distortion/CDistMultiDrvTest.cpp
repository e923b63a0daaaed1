#include "camfirm/drivers/Distortion/CDistMultiDrv.h"

#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

TEST(CDistMultiDrvTest, FindsTheRearCamerasPairs) {
  CDistMultiDrv all("All", nullptr);
  CDistDrv first("First", &all, LENS_PAIR_TELE_WIDE);
  all.drivers[LENS_PAIR_TELE_WIDE] = &first;
  const auto pairOf = [&](std::uint64_t channel, eDistLens lens, bool requireDriver) {
    return all.GetFirstPairByCamLensType(CDistMultiDrv::ChannelToDistCamIdx(channel), lens, requireDriver);
  };
  constexpr std::uint32_t kNone = CDistMultiDrv::kNoPair;
  EXPECT_EQ(pairOf(0, DIST_LENS_DESTINATION, true), 0u);
  EXPECT_EQ(pairOf(1, DIST_LENS_SOURCE, true), 0u);
  EXPECT_EQ(pairOf(0, DIST_LENS_SOURCE, false), 1u);
  EXPECT_EQ(pairOf(0, DIST_LENS_SOURCE, true), kNone);  // It has no driver.
  EXPECT_EQ(pairOf(4, DIST_LENS_DESTINATION, false), 1u);
  for (const std::uint64_t channel : {2, 3, 5, 6}) EXPECT_EQ(pairOf(channel, DIST_LENS_SOURCE, false), kNone);
}

}  // namespace
